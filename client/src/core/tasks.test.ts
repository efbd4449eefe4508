/*
 * Plays the server by emitting hub events, and checks what a dialog learns of its task: the state,
 * the progress, the file or the reason of a failure. Each dialog runs in an effect scope, so
 * stopping that scope stands for closing it. The task list is shared by the whole module and
 * emptied before each test, as are the recorded calls that join and leave rooms.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import type { FileRecord } from '#common/records.ts'
import { api } from './api.ts'
import { hub } from './hub.ts'
import { tasks, useTask } from './tasks.ts'

/**
 * A spy records the calls and still lets the real method run.
 */
const join = vi.spyOn(api, 'join')
const leave = vi.spyOn(api, 'leave')
/**
 * A timer fires after the promise callbacks that are pending, so by then `start` has its id and
 * has marked the task as watched.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))
const unwatched = () => tasks.filter(({ is_watched }) => !is_watched).map(({ id }) => id)

beforeEach(() => {
  for (const spy of [join, leave]) spy.mockClear()
  // Emptied in place, because tasks.ts holds this very array. A task 'a' left over would count as
  // known, and its room wouldn't be joined again.
  tasks.length = 0
})

/** A dialog with a task that the server has taken on. */
async function dialog(task_id = 'a') {
  const scope = effectScope()
  const task = scope.run(() => useTask())!
  const made = task.start(async () => {
    // The event comes before the id is returned, so the hub puts the task on the list and `start`
    // then finds it there by its id.
    hub.emit('task.started', { task_id, instructions: { recipe: 'pdf' } })
    return task_id
  })
  await settle()
  // `made` travels inside an object: an async function that returned the promise itself would wait
  // until the task has ended.
  return { ...task, made, close: () => scope.stop() }
}

it('follows a task to the file that it makes, and leaves its room', async () => {
  const { made, state, progress, file } = await dialog()
  hub.emit('task.status', { task_id: 'a', progress: 40 })
  expect([state.value, progress.value, unwatched()]).toEqual(['running', 40, []])
  const book = { $path: 'spaces/s/book.pdf.meta.txt' } as FileRecord
  hub.emit('task.ended', { task_id: 'a', event: 'completed', message: { file: book } })
  expect(await made).toEqual(book)
  expect([state.value, file.value]).toEqual(['completed', book])
  // One join, although both the event and `start` ask to follow the task.
  expect([join, leave].map((spy) => spy.mock.calls)).toEqual([[[{ room: 'task_a' }]], [[{ room: 'task_a' }]]])
})

it.each<[string, () => void, string]>([
  [
    'the server gives up',
    () => hub.emit('task.ended', { task_id: 'a', event: 'failed', message: { info: 'exit code 1' } }),
    'task_has_failed',
  ],
  [
    'the disk is full',
    () =>
      hub.emit('task.ended', {
        ...{ task_id: 'a', event: 'failed' },
        message: { info: 'film.mp4: No space left on device', code: 'ENOSPC' },
      }),
    'disk_is_full',
  ],
  [
    'a book doesn’t fit on its pages',
    () =>
      hub.emit('task.ended', {
        ...{ task_id: 'a', event: 'failed' },
        message: { info: 'Error on chapter 2: shorten it', code: 'pages_incomplete' },
      }),
    'Error on chapter 2: shorten it',
  ],
  ['a restarted server knows it no more', () => hub.emit('room.closed', { room: 'task_a' }), 'task_was_lost'],
])('says so when %s', async (_what, fail, failure) => {
  const task = await dialog()
  fail()
  expect(await task.made).toBeUndefined()
  expect([task.state.value, task.failure.value]).toEqual(['failed', failure])
})

it('says so when the server takes no task, and starts the next one afresh', async () => {
  const { start, state, failure } = effectScope().run(() => useTask())!
  await start(() => Promise.reject({ code: 'not_allowed' }))
  expect([state.value, failure.value]).toEqual(['failed', 'action_not_allowed'])
  // Not awaited, because the old refusal has to be gone at once, before the server answers.
  start(async () => 'b')
  expect([state.value, failure.value]).toEqual(['running', undefined])
})

it('leaves a task to the panel of the page when its dialog is closed, and what was told to nobody', async () => {
  const [first, second] = [await dialog('a'), await dialog('b')]
  // Task b has ended when its dialog closes, so it is put away; a still runs and stays on the
  // list, unwatched.
  hub.emit('task.ended', { task_id: 'b', event: 'failed', message: { info: '' } })
  first.close()
  second.close()
  expect(unwatched()).toEqual(['a'])
})
