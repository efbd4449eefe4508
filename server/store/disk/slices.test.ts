/*
 * Checks that `giveWay` shares the one thread fairly, and that `readSmallText` finds the encoding
 * of a text. Loops that spin on the clock stand for heavy work: they block the thread, as an
 * awaited timer would not. Counters and elapsed time then show who got through in between.
 */
import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextRound } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { takeTurns, workFor } from './queues.ts'
import { giveWay, readSmallText } from './slices.ts'

test('requests get through between the pieces of many long jobs', async () => {
  const order: string[] = []
  const work = async () => {
    await giveWay()
    // 25 ms is more than a slice of 20, so each piece uses up its slice and a round of the event
    // loop follows.
    for (const end = performance.now() + 25; performance.now() < end;);
    order.push('piece')
  }
  let is_over = false
  const jobs = Promise.all([work(), work(), work(), work()]).then(() => (is_over = true))
  while (!is_over) {
    await nextRound()
    order.push('request')
  }
  await jobs
  expect(order.filter((what) => what === 'piece')).toHaveLength(4)
  expect(order.join()).not.toContain('piece,piece')
})

test('whoever always has another piece ready holds up nobody', async () => {
  let is_over = false
  let pieces = 0
  const greedy = async () => {
    // The cap lets the loops end even if the `giveWay` below is never let through before them.
    for (; !is_over && pieces < 50; pieces++) {
      await giveWay()
      for (const end = performance.now() + 25; performance.now() < end;);
    }
  }
  const jobs = [greedy(), greedy()]
  await nextRound()
  const before = pieces
  await giveWay()
  is_over = true
  expect(pieces - before).toBeLessThan(4)
  await Promise.all(jobs)
})

test('who takes a hundred small steps waits for no piece of work before each', async () => {
  let is_over = false
  const greedy = async () => {
    while (!is_over) {
      await giveWay()
      for (const end = performance.now() + 25; performance.now() < end;);
    }
  }
  const jobs = [greedy(), greedy()]
  const before = performance.now()
  for (let n = 0; n < 100; n++) await stat(import.meta.filename)
  // With a piece of 25 ms before each step, a hundred steps would take 2.5 seconds.
  expect(performance.now() - before).toBeLessThan(1000)
  is_over = true
  await Promise.all(jobs)
})

test('who has the turn for which others wait does that before all else that they have begun', async () => {
  let is_over = false
  let pieces = 0
  const greedy = async () => {
    for (; !is_over && pieces < 1000; pieces++) {
      await giveWay()
      for (const end = performance.now() + 2; performance.now() < end;);
    }
  }
  const jobs = Array.from({ length: 200 }, () => workFor(['mia'], greedy))
  // `takeTurns` puts this `giveWay` into mia's urgent part, which comes before her 200 pieces.
  // Otherwise ben would wait for about 400 ms of them.
  const change = workFor(['mia'], () => takeTurns('a topic', giveWay))
  await workFor(['ben'], () => takeTurns('a topic', async () => {}))
  is_over = true
  expect(pieces).toBeLessThan(20)
  await Promise.all([...jobs, change])
})

// Without a byte order mark, invalid UTF-8 counts as Windows text only if replacement characters
// outnumber the other non-ASCII ones. In the tale, the bytes of « é, no-break space, » » form one
// valid character against two broken ones; the lost byte leaves one against one, so UTF-8 stays.
test.each([
  ['a spreadsheet on Windows', Buffer.from('Zoé;Jürgen', 'latin1'), 'Zoé;Jürgen'],
  ['a spreadsheet saved as "Unicode text"', Buffer.from('\ufeffZoé;Jürgen', 'utf16le'), 'Zoé;Jürgen'],
  ['the same of an old Mac', Buffer.from('\ufeffZoé;Jürgen', 'utf16le').swap16(), 'Zoé;Jürgen'],
  ['a tale on Windows', Buffer.from('« Un café\u00a0» dit Zoé', 'latin1'), '« Un café\u00a0» dit Zoé'],
  ['a disk that lost a byte', Buffer.concat([Buffer.from('Zoé'), Buffer.from([0xc3, 0x3b])]), 'Zoé\ufffd;'],
  ['a page that had lost one before', Buffer.from('Zo\ufffd'), 'Zo\ufffd'],
])('accents come through %s', async (_what, bytes, expected) => {
  const folder = await mkdtemp(join(tmpdir(), 'tresk-test-'))
  await writeFile(join(folder, 'names.csv'), bytes)
  expect(await readSmallText(join(folder, 'names.csv'))).toBe(expected)
  await rm(folder, { recursive: true })
})
