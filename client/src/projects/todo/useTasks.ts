/*
 * Splits the text files of a list into tasks to do and tasks done, and offers the actions on them.
 * The state of a task is in its own record, but the order is a list of filenames in the folder's
 * `notes_list`, so an action such as `add` or `remove` first changes the file and then the order.
 * Order changes go to `change` as steps, functions from the stored entries to the new ones, so
 * that they also fit a list that others changed meanwhile.
 */
import { computed, reactive } from 'vue'
import { lastSegment } from '#common/paths.ts'
import type { ContentPath, Fields, FileRecord, FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import type { MessageKey } from '@/core/i18n/index.ts'
import { tellFailure } from '@/core/telling/tell-failure.ts'
import { stepsBy } from '@/kit/lists/order.ts'
import { listField, useStepSave } from '@/kit/saving/useStepSave.ts'

interface Entry {
  meta_filename: string
}
type Entries = readonly Entry[]

const nameOf = ({ $path }: FileRecord) => lastSegment($path)
const by_name = stepsBy((entry: Entry) => entry.meta_filename)

/** The tasks of a list and what people do with them. The list keeps the order of those that are still to do. */
export function useTasks(list: () => FolderRecord) {
  const path = () => list().$path
  const { value: order, change } = useStepSave<Entries>({
    path,
    ...listField<Entry>(
      () => 'notes_list',
      () => (Array.isArray(list().notes_list) ? list().notes_list : []),
    ),
  })

  /** A tick shows before it is stored. */
  const ticks = reactive(new Map<ContentPath, Fields>())
  const tasks = computed(() =>
    (list().$files ?? [])
      .filter(({ $type }) => $type === 'text')
      .map((task) => (ticks.has(task.$path) ? { ...task, ...ticks.get(task.$path) } : task)),
  )
  /** A task that the list doesn't name yet was added a moment ago, or its naming failed: it shows first. */
  const undone = computed(() => {
    const places = new Map(order.value.map(({ meta_filename }, place) => [meta_filename, place]))
    // Tasks without a place share -1 and keep the order of `$files` among themselves, as sorting
    // is stable.
    const placeOf = (task: FileRecord) => places.get(nameOf(task)) ?? -1
    return tasks.value
      .filter(({ state }) => state !== 'done' && state !== 'canceled')
      .sort((a, b) => placeOf(a) - placeOf(b))
  })
  // The newest come first and a task without a date goes last. Canceled tasks are in neither of
  // the two lists.
  const done = computed(() =>
    tasks.value
      .filter(({ state }) => state === 'done')
      .sort((a, b) => String(b.done_date ?? '').localeCompare(String(a.done_date ?? ''))),
  )

  /** Names those that show without a name first, so that a place among them holds. */
  function changeOrder(step: (entries: Entries) => Entries | undefined) {
    const shown = undone.value.map((task) => ({ meta_filename: nameOf(task) }))
    return change((stored) => {
      // `shown` is fixed at the time of the call, while `stored` may be newer, so what is missing
      // is worked out anew for the entries that the step gets.
      const missing = shown.filter((entry) => !stored.some((other) => isSame(other, entry)))
      return step([...missing, ...stored])
    })
  }

  /** Answers whether it worked; otherwise people have been told. */
  async function attempt(act: () => Promise<unknown>, failure?: MessageKey) {
    try {
      await act()
      return true
    } catch (error) {
      tellFailure(error, failure)
      return false
    }
  }

  const add = (title: string) =>
    attempt(async () => {
      const additional_meta = { title, state: 'todo' }
      const { meta_filename } = await api.uploadText({
        path: path(),
        filename: `${title}.txt`,
        additional_meta,
      })
      // The file exists by now. If naming it fails, `add` answers false, but the task still shows
      // first once the list has it.
      await change((stored) => by_name.insertBefore({ meta_filename }, stored[0]?.meta_filename)(stored))
    })

  const tick = (task: FileRecord, is_done: boolean) =>
    attempt(async () => {
      const new_meta = is_done
        ? { state: 'done', done_date: new Date().toISOString() }
        : { state: 'todo', done_date: null }
      ticks.set(task.$path, new_meta)
      // The tick goes away whether or not the save worked, so after a failure the task returns to
      // the state that its record holds.
      await api.updateMeta({ path: task.$path, new_meta }).finally(() => ticks.delete(task.$path))
      const meta_filename = nameOf(task)
      await change(is_done ? by_name.without(meta_filename) : by_name.insertBefore({ meta_filename }))
    })

  function move(from: number, to: number) {
    const names = undone.value.map(nameOf)
    // The target counts without the moved task. With `a b c`, `move(0, 1)` takes out `a` and finds
    // `c` at place 1, so `a` goes before `c`: `b a c`. For the last place nothing is found, and
    // `a` goes to the end.
    const [moved, next] = [names[from]!, names.toSpliced(from, 1)[to]]
    return changeOrder(by_name.moveBefore(moved, next))
  }

  const duplicate = (task: FileRecord) =>
    attempt(async () => {
      const names = undone.value.map(nameOf)
      // Read before copying, since the copy may show in `undone` afterwards and shift the places.
      const next = names[names.indexOf(nameOf(task)) + 1]
      const meta_filename = await api.copyFile({ path: task.$path })
      if (task.state !== 'done') await changeOrder(by_name.insertBefore({ meta_filename }, next))
    })

  const remove = (task: FileRecord) =>
    attempt(async () => {
      await api.deleteItem({ path: task.$path })
      // This comes second, because a failed deletion must leave the order as it is. A name whose
      // file is gone shows nothing.
      await change(by_name.without(nameOf(task)))
    }, 'couldnt_remove')

  return { undone, done, add, tick, move, duplicate, remove }
}

const isSame = (one: Entry, other: Entry) => one.meta_filename === other.meta_filename
