/*
 * Calls the listeners of `init` by hand: `process.on` only records them by event name, and
 * `process.exit` does nothing, so the test survives it.
 */
import { expect, test, vi } from 'vitest'
import { init, beforeExit } from './exit-handler.ts'

test('one Ctrl+C, which comes as a request and as a signal, lets the clean-up end; a second one does not', async () => {
  const heard: Record<string, () => void> = {}
  vi.spyOn(process, 'on').mockImplementation((event, listener) => {
    heard[event as string] = listener as () => void
    return process
  })
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never)
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const cleaned = Promise.withResolvers<void>()
  beforeExit('a slow step', () => cleaned.promise)

  init()
  heard.message!()
  // The first signal only sets the flag, since the request has already begun the stop.
  heard.SIGINT!()
  expect(exit).not.toHaveBeenCalled()
  heard.SIGINT!()
  expect(exit).toHaveBeenCalledOnce()
  cleaned.resolve()
  // The second exit is the regular one, after the clean-up has ended.
  await expect.poll(() => exit.mock.calls.length).toBe(2)
  vi.restoreAllMocks()
})
