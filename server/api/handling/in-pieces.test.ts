import { expect, test } from 'vitest'
import { inPieces } from './in-pieces.ts'

test('however many ask for a long list, few answers are half written at a time', async () => {
  let [open, most] = [0, 0]
  const records = Array.from({ length: 4 }, () => ({ text: 'x'.repeat(300_000) }))
  records.entries = () => {
    most = Math.max(most, ++open)
    return Array.prototype.entries.call(records)
  }
  const ask = async () => {
    const answer = await inPieces('[', records, ']')
    open--
    return JSON.parse(answer.toString())
  }
  for (const answer of await Promise.all(Array.from({ length: 30 }, ask))) expect(answer).toHaveLength(4)
  expect(most).toBeLessThan(5)
})
