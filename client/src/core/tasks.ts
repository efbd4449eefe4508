import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue'
import { codeOf, type ErrorRecord } from '#common/errors.ts'
import type { MetaFilename } from '#common/publications.ts'
import type { FileRecord } from '#common/records.ts'
import { api } from './api.ts'
import { explain } from './telling/explain.ts'
import { hub } from './hub.ts'
import { t } from './i18n/index.ts'

/** Long work on the server that this page has started. */
export interface Task {
  id: string
  /** The kind of work. */
  recipe?: string
  state: 'running' | 'completed' | 'failed' | 'aborted'
  /** Percent. */
  progress: number
  /** Others are made first. */
  is_waiting?: boolean
  /** What it made. */
  file?: FileRecord
  /** Why there is nothing, in words for people. */
  failure?: string
  /** Of a book: where it has to be mended. */
  failed_chapter?: MetaFilename
  /** A dialog tells how it goes, so that nobody else needs to. */
  is_watched: boolean
}

/** Every task that runs, and those that ended and were not put away yet; the newest last. */
export const tasks = reactive<Task[]>([])

const roomOf = (id: string) => `task_${id}`
const running = (id: string) => tasks.find((task) => task.id === id && task.state === 'running')

function follow(id: string, recipe?: string): Task {
  const known = tasks.find((task) => task.id === id)
  if (known) return known
  tasks.push({ id, recipe, state: 'running', progress: 0, is_watched: false })
  api.join({ room: roomOf(id) })
  return tasks.at(-1)!
}

function end(id: string, how: Pick<Task, 'state' | 'file' | 'failure' | 'failed_chapter'>) {
  const task = running(id)
  if (!task) return
  Object.assign(task, how, { progress: 100, is_waiting: false })
  api.leave({ room: roomOf(id) })
}

/** Takes a task off the list; it goes on, and nobody hears of it. */
export function putAway(task: Task) {
  const place = tasks.indexOf(task)
  if (place === -1) return
  if (task.state === 'running') api.leave({ room: roomOf(task.id) })
  tasks.splice(place, 1)
}

/** A book that can't be printed says itself what is wrong, what helps, and in which chapter. */
function reasonOf({ code, info, err_infos }: { info: string } & ErrorRecord) {
  if (code !== 'pages_incomplete') return { failure: explain(code ?? info) }
  return { failure: info, failed_chapter: (err_infos as { chapter?: MetaFilename } | undefined)?.chapter }
}

hub.on('task.started', ({ task_id, instructions }) => {
  const { recipe } = instructions
  follow(task_id, typeof recipe === 'string' ? recipe : undefined)
})
hub.on('task.status', ({ task_id, progress, is_waiting }) => {
  const task = running(task_id)
  if (task) Object.assign(task, { progress, is_waiting })
})
hub.on('task.ended', (ended) => {
  const { task_id, event: state } = ended
  if (ended.event === 'completed') end(task_id, { state, file: ended.message.file })
  else end(task_id, { state, ...reasonOf(ended.message) })
})
// After a lost connection the room is asked for again. A server that was restarted doesn't know it.
hub.on('room.closed', ({ room }) => {
  for (const { id } of [...tasks])
    if (room === roomOf(id)) end(id, { state: 'failed', failure: t('task_was_lost') })
})

async function fileOf(task: Task): Promise<FileRecord | undefined> {
  if (task.state === 'running')
    await new Promise((resolve) => watch(() => task.state, resolve, { once: true, flush: 'sync' }))
  return task.file
}

/** What a task makes, for screens that leave the telling to the panel in the corner; nothing when it fails. */
export const madeBy = (id: string) => fileOf(follow(id))

/**
 * Starts a task and follows it to its end, also through a lost connection:
 *
 *     const { start, state, is_waiting, progress, file, failure } = useTask()
 *     const made = await start(() => api.exportFolder({ path, instructions }))
 *
 * `start` gives the file that was made, or nothing; `failure` then says why, in words to show. Whoever leaves the
 * dialog meanwhile learns the end from the panel in the corner of the page.
 */
export function useTask() {
  const task = shallowRef<Task>()
  const has_begun = ref(false)
  const refusal = ref<string>()
  let is_gone = false

  const state = computed(() => {
    if (refusal.value) return 'failed'
    return task.value?.state ?? (has_begun.value ? 'running' : 'waiting')
  })

  async function start(begin: () => Promise<string>): Promise<FileRecord | undefined> {
    reset()
    has_begun.value = true
    try {
      const started = follow(await begin())
      started.is_watched = !is_gone
      if (!is_gone) task.value = started
      return await fileOf(started)
    } catch (error) {
      refusal.value = explain(codeOf(error))
    }
  }

  /** Forgets the last task, for instance before other choices are shown. */
  function reset() {
    refusal.value = undefined
    has_begun.value = false
    if (!task.value) return
    if (task.value.state === 'running') task.value.is_watched = false
    else putAway(task.value)
    task.value = undefined
  }

  onScopeDispose(() => {
    is_gone = true
    reset()
  })

  return {
    start,
    reset,
    /** `waiting` until a task is started. */
    state,
    /** Percent, for `AnimatedCounter`. */
    progress: computed(() => task.value?.progress ?? 0),
    /** It hasn't begun: others are made first. `AnimatedCounter` says so. */
    is_waiting: computed(() => task.value?.is_waiting === true),
    file: computed(() => task.value?.file),
    failure: computed(() => refusal.value ?? task.value?.failure),
    failed_chapter: computed(() => task.value?.failed_chapter),
  }
}
