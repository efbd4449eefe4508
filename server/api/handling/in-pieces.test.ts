/*
 * Checks how long lists are written out while others want something too: few at a time, by turns
 * between people, not for those who have left, and never ahead of short lists. No server is
 * needed, since inPieces reads nothing of a call but whether its socket is destroyed.
 */
import { expect, test } from 'vitest'
import { workFor } from '../../store/disk/queues.ts'
import { giveWay } from '../../store/disk/slices.ts'
import { inPieces } from './in-pieces.ts'
import type { Call } from './router.ts'

const from = (socket = { destroyed: false }) => ({ request: { socket } }) as Call

/**
 * 1.2 million letters, well over the 500000 from which a list has to wait for its turn.
 */
const longList = () => Array.from({ length: 4 }, () => ({ text: 'x'.repeat(300_000) }))

test('however many ask for a long list, few answers are half written at a time', async () => {
  let [open, most] = [0, 0]
  const records = longList()
  // write asks for the entries once, as it begins, so this counts the answers that have been
  // started and not finished.
  records.entries = () => {
    most = Math.max(most, ++open)
    return Array.prototype.entries.call(records)
  }
  const ask = async () => {
    const answer = await inPieces(from(), '[', records, ']')
    open--
    return JSON.parse(answer.toString())
  }
  for (const answer of await Promise.all(Array.from({ length: 30 }, ask))) expect(answer).toHaveLength(4)
  expect(most).toBeLessThan(5)
})

test('nobody waits for the long lists of somebody who wants much else', async () => {
  let left = 200
  const work = async () => {
    await giveWay()
    // Blocks the thread for 5 ms, so Eve's 200 pieces of work take a second at least. Ben has to
    // be done before half of it is over.
    for (const end = performance.now() + 5; performance.now() < end;);
    left--
  }
  const [all] = workFor(['eve'], () => [
    Promise.all(Array.from({ length: left }, work)),
    ...Array.from({ length: 4 }, () => inPieces(from(), '[', longList(), ']')),
  ])
  await workFor(['ben'], () => inPieces(from(), '[', longList(), ']'))
  expect(left).toBeGreaterThan(100)
  await all
})

test('nothing is written out for somebody who has left before their turn', async () => {
  const socket = { destroyed: false }
  // The first has its turn before the socket is marked as destroyed and is finished; the second
  // asks about the sender only when its turn comes.
  const [first, second] = [longList(), longList()].map((list) => inPieces(from(socket), '[', list, ']'))
  socket.destroyed = true
  await expect(second).rejects.toThrow()
  await first
})

test('whoever opens a page waits for nobody who reads long texts', async () => {
  const written: string[] = []
  const write = async (name: string, records: object[]) => {
    await inPieces(from(), '[', records, ']')
    written.push(name)
  }
  // The short list is asked for last and still has to be the first one done.
  await Promise.all([write('a book', longList()), write('a second', longList()), write('a space', [{}])])
  expect(written).toEqual(['a space', 'a book', 'a second'])
})
