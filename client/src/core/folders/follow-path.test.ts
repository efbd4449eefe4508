/*
 * Checks that followed paths tell two folders apart when each takes the other's address.
 */
import { expect, it } from 'vitest'
import { hub } from '../hub.ts'
import { followPath } from './follow-path.ts'

it('stays with each of two projects that have changed places', () => {
  const [red, blue] = ['spaces/r/projects/p', 'spaces/b/projects/p'] as const
  const pathsNow = [red, blue].map((path) => followPath(path))
  const moved = { until: 0, since: 3 }
  // Blue arrives at red with since 3; as 3 is above until 0, the next departure leaves it there.
  hub.emit('folder.removed', { path: blue, moved_to: red, ...moved })
  hub.emit('folder.removed', { path: red, moved_to: blue, ...moved })
  expect(pathsNow.map((pathNow) => pathNow())).toEqual([blue, red])
})
