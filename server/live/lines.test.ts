import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { lookAfterLines } from './lines.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('of thousands of lines on which nobody waits, the oldest end of whoever has most', () => {
  const clients: EventEmitter[] = []
  const engine = Object.assign(new EventEmitter(), { clients })
  lookAfterLines(engine as never)
  function open(remoteAddress: string, is_waited_on = false) {
    const transport = { name: 'polling', writable: is_waited_on, send: () => {} }
    const request = { headers: {}, socket: { remoteAddress } }
    const line = Object.assign(new EventEmitter(), { transport, request, has_ended: false })
    clients.push(Object.assign(line, { close: () => (line.has_ended = line.emit('close')) }))
    engine.emit('connection', line)
    return line
  }
  const lines = [open('203.0.113.1'), open('203.0.113.2', true), open('203.0.113.2')]
  vi.advanceTimersByTime(1000)
  for (let n = 0; n < 10_000; n++) lines.push(open('203.0.113.2'))
  expect(lines.map(({ has_ended }) => has_ended).slice(0, 4)).toEqual([false, false, true, true])
  expect(lines.at(-1)!.has_ended).toBe(false)
})
