/*
 * Checks that whoever removed a text themselves isn't told of it, even after its editor left the
 * page, while a removal of another file leaves the message in place.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { hub } from '@/core/hub.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { useRemoval } from './useRemoval.ts'

beforeEach(() => {
  vi.useFakeTimers()
  toasts.length = 0
})
afterEach(() => vi.useRealTimers())

test.each([
  ['somebody else', 'other.txt', 1],
  ['the writer, whose editor left the page first', 'words.txt', 0],
])('a text removed by %s', (_who, removed_here, told) => {
  const scope = effectScope()
  const { note } = scope.run(() => useRemoval(() => 'spaces/s/words.txt'))!
  scope.stop()
  note()
  hub.emit('hooks.deleteItems', { path: 'spaces/s', success: [removed_here], failed: [] })
  // Beyond the 500 ms that `note` waits before it looks.
  vi.advanceTimersByTime(600)
  expect(toasts).toHaveLength(told)
})
