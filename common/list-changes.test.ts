/*
 * Checks that entries get the same ids wherever they are counted, and that changes of a list can
 * be applied repeatedly and in great number.
 */
import { expect, test } from 'vitest'
import { changedList, withOwnIds, type EntryChange } from './list-changes.ts'

const line = (id?: string) => ({ type: 'LineString', id })

test('every entry has an id of its own, the same everywhere', () => {
  const stored = [line('a'), line('a'), line(), line('a-2'), line(), line('a')]
  const ids = withOwnIds(stored).map(({ id }) => id)
  // The second `a` can't become `a-2`, which a later entry brought along, so it gets `a-3`; the
  // last one counts on to `a-4`.
  expect(ids).toEqual(['a', 'a-3', 'LineString', 'a-2', 'LineString-2', 'a-4'])
  expect(withOwnIds(withOwnIds(stored))).toEqual(withOwnIds(stored))
})

test('what several people change at once all lasts, also when it arrives twice', () => {
  const stored = [{ ...line('a'), color: 'red' }, line('b'), line('from another')]
  const changes: EntryChange<{ id?: string; type?: string; width?: number }>[] = [
    ['new', line('new')],
    ['a', { width: 9 }],
    ['gone', { width: 9 }],
    ['b', null],
    ['gone', null],
  ]
  const now = changedList(stored, changes)
  expect(now).toEqual([{ ...stored[0], width: 9 }, stored[2], line('new')])
  expect(changedList(now, changes)).toEqual(now)
  const changed_since = [{ ...line('new'), width: 5 }]
  // An entry that exists already isn't added again, so the width set since then stays.
  expect(changedList(changed_since, changes.slice(0, 1))).toEqual(changed_since)
})

test('thousands of changes of one long entry keep nobody waiting', () => {
  const long = Object.fromEntries(Array.from({ length: 20_000 }, (_, place) => [`field ${place}`, place]))
  // All name the same entry, which is copied for the first change only.
  const changes = Array.from({ length: 10_000 }, (_, x): EntryChange => ['a', { x } as object])
  const began = performance.now()
  const [entry] = changedList([{ ...long, id: 'a' }], changes)
  expect(performance.now() - began).toBeLessThan(5000)
  expect(entry).toEqual({ ...long, id: 'a', x: 9999 })
})
