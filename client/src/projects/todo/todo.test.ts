/*
 * Tests the order of the tabs and what `useTasks` does when its list is out of date. `stored`
 * plays the list on the server, which the mocked `api` reads and writes, while `open` gives the
 * screen an older list. An action therefore has to end up with the right order although the screen
 * started from the wrong one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import type { Fields, FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { settle } from '@/kit/test-page.ts'
import { inTabOrder } from './tab-order.ts'
import { useTasks } from './useTasks.ts'

const list = (slug: string, title?: string) => ({ $path: `p/notes_todo/${slug}`, title }) as FolderRecord

// A slug without a list is skipped and a repeated one counts once; `b`, which the order lacks,
// follows. Without any order the titles decide: Été, eve, zoo, with accents and case ignored.
test.each([
  [[], 'a b c'],
  [['c', 'gone', 'c', 'a'], 'c a b'],
])('with the order %j the tabs are %s', (order, shown) => {
  const lists = [list('c', 'zoo'), list('a', 'Été'), list('b', 'eve')]
  expect(
    inTabOrder(lists, order)
      .map(({ $path }) => $path.at(-1))
      .join(' '),
  ).toBe(shown)
})

const stored: Fields = {}
const task = (name: string, fields: Fields = {}) => ({
  $path: `l/${name}`,
  $type: 'text' as const,
  state: 'todo',
  ...fields,
})
const entries = (names: string) => [...names].map((meta_filename) => ({ meta_filename }))
const namesIn = (list: unknown) =>
  (list as { meta_filename: string }[]).map((entry) => entry.meta_filename).join('')

beforeEach(() => {
  vi.spyOn(api, 'updateMeta').mockImplementation(async ({ path, new_meta, known }) => {
    // A save of the order is refused unless the sender knew the order now stored, as happens when
    // somebody else saved in between.
    if (path === 'l' && JSON.stringify(known!.notes_list) !== JSON.stringify(stored.notes_list))
      throw { code: 'changed_meanwhile' }
    if (path === 'l') Object.assign(stored, new_meta)
    return { status: 'ok', changed_data: new_meta }
  })
  vi.spyOn(api, 'getFolder').mockImplementation(async () => ({ ...stored }) as FolderRecord)
})

/** A list whose screen hasn't heard yet that somebody else added the task `x` at its head. */
function open(on_screen: string, files: FolderRecord['$files']) {
  stored.notes_list = entries(`x${on_screen}`)
  const folder = shallowRef({ $path: 'l', notes_list: entries(on_screen), $files: files } as FolderRecord)
  return effectScope().run(() => useTasks(() => folder.value))!
}

// The screen shows `abc` while `xabc` is stored. Each step has to be applied to the stored order,
// or `x` would be lost: moving `a` by one place gives `xbac`, by two `xbca`.
test.each([
  [
    'ticking takes it out of the order',
    'xac',
    (t: ReturnType<typeof open>) => t.tick(t.undone.value[1]!, true),
  ],
  ['a task moves past its neighbour', 'xbac', (t: ReturnType<typeof open>) => t.move(0, 1)],
  ['an unnamed task gets its place when others move', 'xbca', (t: ReturnType<typeof open>) => t.move(0, 2)],
])('%s, and keeps what others added', async (_what, order, act) => {
  const tasks = open(
    'abc',
    ['a', 'b', 'c'].map((name) => task(name)),
  )
  expect(await act(tasks)).toBe(true)
  expect(namesIn(stored.notes_list)).toBe(order)
})

test('tasks that the list does not name show first, done ones by their day', async () => {
  const tasks = open('a', [
    task('a'),
    task('new'),
    task('old', { state: 'done', done_date: '2026-01-01' }),
    task('undated', { state: 'done' }),
    task('late', { state: 'done', done_date: '2026-02-01' }),
  ])
  await settle()
  const names = (shown: { $path: string }[]) => shown.map(({ $path }) => $path.slice(2)).join(' ')
  // `new` has no place in the order, so it comes before `a`; `undated` counts as older than any
  // day.
  expect([names(tasks.undone.value), names(tasks.done.value)]).toEqual(['new a', 'late old undated'])
})

test('a task that could not be sent is given back while the line is still away', async () => {
  // Requests through `fetch` fail at once here, and `add` has to answer false instead of throwing
  // or waiting for the network.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  expect(await open('', []).add('Water the beans')).toBe(false)
  vi.unstubAllGlobals()
})
