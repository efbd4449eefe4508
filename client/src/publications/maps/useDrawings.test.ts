/*
 * Runs `useDrawings` together with the real queue behind it, while `api.changeList` is replaced in
 * each test. Queues are kept per path and outlive the scope that asked for them, so each test
 * draws at a path of its own. `change` returns no promise to wait for; the tests call `settle`
 * before they look at what was sent. Moves, logins and lost connections are played by emitting on
 * `hub` or by setting `token_path`.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { changedList } from '#common/list-changes.ts'
import type { Drawing, SectionRecord } from '#common/publications.ts'
import { api } from '@/core/api.ts'
import { hub } from '@/core/hub.ts'
import { storeWork } from '@/core/page/late.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { settle } from '@/kit/test-page.ts'
import { useDrawings } from './useDrawings.ts'

const line = (id: string): Drawing => ({ id, type: 'LineString', coords: [] })

test('a drawing that can’t be stored stays, and goes along with the next one', async () => {
  // A shallow ref notices only a new record, so changes from elsewhere are played by replacing the
  // whole value.
  const view = shallowRef<SectionRecord>({ $path: 'map/view', map_geom_features: [line('old')] })
  const { drawings, has_failed, change } = effectScope().run(() => useDrawings(() => view.value))!
  const ids = () => drawings.value.map(({ id }) => id)
  // Only the first sending is refused. This code is the exception among final ones: the queue
  // keeps its changes instead of dropping them.
  const changeList = vi.spyOn(api, 'changeList').mockRejectedValueOnce({ code: 'record_too_long' })

  change([['mine', line('mine')]])
  await settle()
  expect([ids(), has_failed.value]).toEqual([['old', 'mine'], true])

  // Somebody else draws meanwhile.
  view.value = { ...view.value, map_geom_features: [line('old'), line('theirs')] }
  // What waits is laid over the stored list anew, so a drawing that arrives from somebody else
  // comes before the unsent one.
  expect(ids()).toEqual(['old', 'theirs', 'mine'])
  // Plays the server: the changes are put into the stored list, which the view then shows.
  changeList.mockImplementation(async ({ changes }) => {
    const map_geom_features = changedList<Drawing>(view.value.map_geom_features, changes)
    view.value = { ...view.value, map_geom_features }
  })
  change([['next', line('next')]])
  await settle()
  expect([ids(), has_failed.value]).toEqual([['old', 'theirs', 'mine', 'next'], false])
  // The queue sends all that waits in one call, oldest first, so the refused drawing goes ahead of
  // the new one.
  expect(changeList.mock.lastCall?.[0].changes.map(([id]) => id)).toEqual(['mine', 'next'])
})

test('a drawing that was made while its project moved goes on there', async () => {
  const [path, moved_to] = ['class/projects/zoo', 'school/projects/zoo']
  const changeList = vi.spyOn(api, 'changeList').mockClear()
  // The move is heard while the request is under way, and then the request fails, so the change is
  // still waiting when the address is already another.
  changeList.mockImplementationOnce(async () => {
    hub.emit('folder.removed', { path, moved_to })
    throw { code: 'ENOSPC' }
  })
  const { change } = effectScope().run(() => useDrawings(() => ({ $path: `${path}/publications/map/view` })))!
  change([['mine', line('mine')]])
  await settle()
  // Nothing was drawn in this scope; it reports a failure because the new address leads to the
  // queue that moved along.
  const moved = effectScope().run(() => useDrawings(() => ({ $path: `${moved_to}/publications/map/view` })))!
  expect(moved.has_failed.value).toBe(true)
  moved.retry()
  await settle()
  expect(changeList.mock.lastCall?.[0].path).toBe(`${moved_to}/publications/map/view`)
})

test('what is drawn in a project goes with it, and what is drawn in the next one at its address stays there', async () => {
  const [path, moved_to] = ['class/projects/pond', 'school/projects/pond'].map(
    (pond) => `${pond}/publications/map/view`,
  )
  const open = () => effectScope().run(() => useDrawings(() => ({ $path: path })))!
  const findPlace = vi.spyOn(api, 'findPlace').mockResolvedValue(moved_to!)
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  // The first sending hangs until `answer` is called, which leaves time for the project to go;
  // later ones succeed at once.
  const changeList = vi.spyOn(api, 'changeList').mockReset().mockReturnValueOnce(answered).mockResolvedValue()
  const { change } = open()
  change([['early', line('early')]])
  await settle()
  // Drawn while `early` is on its way, so it has to wait for the next round and is still unsent
  // when the project leaves.
  change([['late', line('late')]])
  const known = { path: 'class/projects/pond', heard: 3 }
  hub.emit('folder.left', known)
  // Opening the same address after the project has left gives a fresh queue. It doesn't wait for
  // the hanging one, so `next` is sent before `late`.
  open().change([['next', line('next')]])
  await settle()
  answer()
  await settle()
  const sent = changeList.mock.calls.map(([{ path, changes }]) => [path, changes.map(([id]) => id).join()])
  expect(sent).toEqual([
    [path, 'early'],
    [path, 'next'],
    [moved_to, 'late'],
  ])
  // Only `late` needs its project looked up: `early` had gone before the move, and `next` belongs
  // to whoever has the address now.
  expect(findPlace.mock.calls).toEqual([[{ path, known }]])
})

test('whoever logs out waits for the drawings that are on their way', async () => {
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  vi.spyOn(api, 'changeList').mockReset().mockReturnValueOnce(answered)
  const { change } = effectScope().run(() => useDrawings(() => ({ $path: 'class/projects/bell/view' })))!
  change([['last', line('last')]])
  const leave = vi.fn()
  // Not awaited, because it can't end before `answer` is called further down.
  storeWork().then(leave)
  await settle()
  expect(leave).not.toHaveBeenCalled()
  answer()
  await settle()
  expect(leave).toHaveBeenCalled()
})

test('what somebody has drawn waits for their next login, and whoever is there meanwhile reads nothing of it', async () => {
  toasts.length = 0
  const changeList = vi.spyOn(api, 'changeList').mockReset().mockRejectedValue({ code: 'not_allowed' })
  const { drawings, change } = effectScope().run(() => useDrawings(() => ({ $path: 'shared/view' })))!
  // Has to be set before the change: the queue notes who draws at the moment its first change is
  // added.
  api.tokenpath.token_path = 'authors/ana'
  change([['mine', line('mine')]])
  // Somebody else is logged in by the time the refusal arrives, so the drawing is neither dropped
  // nor reported.
  api.tokenpath.token_path = 'authors/ben'
  await settle()
  expect([drawings.value.length, toasts.length]).toEqual([1, 0])
  api.tokenpath.token_path = 'authors/ana'
  changeList.mockResolvedValue()
  hub.emit('socketio.connect', {})
  await settle()
  expect(drawings.value).toEqual([])
  // The login is shared by the whole file, so it is put back for the next test.
  api.tokenpath.token_path = ''
})

test('a drawing that is refused for good is given up with one message', async () => {
  toasts.length = 0
  // The same refusal as in the test before, but whoever drew is still the one logged in, so it
  // counts as final and empties the queue.
  const changeList = vi.spyOn(api, 'changeList').mockClear().mockRejectedValue({ code: 'not_allowed' })
  const { drawings, has_failed, change } = effectScope().run(() => useDrawings(() => ({ $path: 'a/view' })))!
  change([['mine', line('mine')]])
  await settle()
  // With nothing left in the queue, a new connection sends nothing, which is why one call is
  // expected in all.
  hub.emit('socketio.connect', {})
  await settle()
  expect([drawings.value, has_failed.value, toasts.length]).toEqual([[], false, 1])
  expect(changeList).toHaveBeenCalledTimes(1)
})
