import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { lookAfterLines } from './lines.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('of thousands of lines on which nobody waits, the oldest end', () => {
  const clients: EventEmitter[] = []
  const engine = Object.assign(new EventEmitter(), { clients })
  lookAfterLines(engine as never)
  function open(is_waited_on: boolean) {
    const transport = { name: 'polling', writable: is_waited_on, send: () => {} }
    const line = Object.assign(new EventEmitter(), { transport, has_ended: false })
    clients.push(Object.assign(line, { close: () => (line.has_ended = line.emit('close')) }))
    engine.emit('connection', line)
    return line
  }
  const lines = [open(true), open(false)]
  vi.advanceTimersByTime(1000)
  for (let n = 0; n < 10_000; n++) lines.push(open(false))
  expect(lines.map(({ has_ended }) => has_ended).slice(0, 3)).toEqual([false, true, false])
})
