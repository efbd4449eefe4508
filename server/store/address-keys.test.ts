/*
 * Makes one key for the outermost bin of a path, then tries it at several times and on several
 * places, with the clock mocked so that no real time passes.
 */
import { expect, test, vi } from 'vitest'
import { binAround, keyOf, isKeyOf } from './address-keys.ts'
import { useTestContent } from './testing/setup.ts'

useTestContent()

test('a key opens its own place, for an hour', () => {
  const now = performance.now()
  const clock = vi.spyOn(performance, 'now').mockReturnValue(now)
  const bin = binAround('spaces/s/projects/_bin/p/_bin/a.jpg')!
  const key = keyOf(bin)
  // Only the end is raised, by 1e9 ms. At 75 minutes it has not passed, so the refusal comes from
  // the signature, which covers the end.
  const later = String(parseInt(key) + 1e9) + key.slice(key.indexOf('.'))
  for (const [minutes, path, given, opens] of [
    [0, 'spaces/s/projects/_bin', key, true],
    [59, 'spaces/s/projects/_bin', key, true],
    [75, 'spaces/s/projects/_bin', key, false],
    [75, 'spaces/s/projects/_bin', later, false],
    [0, 'spaces/s/projects/p/_bin', key, false],
    [0, 'spaces/s', key, false],
    [0, 'spaces/s/projects/_bin/p', key, false],
    [0, 'spaces/s/projects/_bin', undefined, false],
  ] as const) {
    // A key ends 60 to 70 minutes after it is made: 59 and 75 lie on either side.
    clock.mockReturnValue(now + minutes * 60_000)
    expect(isKeyOf(path, given), `${path} after ${minutes} minutes`).toBe(opens)
  }
})
