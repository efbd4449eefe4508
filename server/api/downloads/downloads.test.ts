/*
 * Measures how archive downloads behave under load: how much memory unread ones hold, whether
 * other work gets its turn, and what ends when a reader hangs up or loses a right. Files are
 * written to a test content folder, and PassThrough streams with a few stubbed methods stand in
 * for Express responses. Fairness is checked by counting turns of the event loop or of a work line
 * while the load runs, so a load that blocks shows as a low count. Some tests change shared state
 * such as `allowed`, `unread` and the spied `journal`.
 */
import { writeFileSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { PassThrough } from 'node:stream'
import { setImmediate as nextRound, setTimeout as pause } from 'node:timers/promises'
import { ZipArchive } from 'archiver'
import type { Response } from 'express'
import { expect, test, vi } from 'vitest'
import { journal } from '../../log/journal.ts'
import { notices } from '../../notices.ts'
import { workFor } from '../../store/disk/queues.ts'
import { giveWay } from '../../store/disk/slices.ts'
import { getPathToUserContent } from '../../store/paths.ts'
import { useTestContent } from '../../store/testing/setup.ts'
import { allowed, dropExcess, forgetUnread, unread } from '../../store/transfer/unread.ts'
import type { Call } from '../handling/router.ts'
import { sendArchive, type Entry } from './archive.ts'
import { downloadFolder, downloadSources, filesIn } from './downloads.ts'
import { readableBy } from './readable.ts'

useTestContent()

/**
 * Nine entries are one more than the eight that `readAhead` keeps back, so the first is handed on
 * once the ninth has been queued.
 */
async function* many(full_path: string): AsyncGenerator<Entry> {
  for (let n = 0; n < 9; n++) yield { name: String(n), full_path }
}

test('of an archive that nobody reads, one long text is in memory', async () => {
  const full_path = getPathToUserContent('a.meta.txt')
  // It has to be longer than a quarter of LARGE_PIECE: shorter texts are edited ahead, and `edit`
  // would be called for all nine although nobody reads.
  await writeFile(full_path, 'x'.repeat(1_000_000))
  const edit = vi.fn(async () => Buffer.alloc(1_000_000))
  const response = Object.assign(new PassThrough(), { flushHeaders() {} })
  // Destroying the response below rejects the pipeline, and the catch is attached at once so that
  // this never counts as an unhandled rejection.
  const sent = sendArchive(many(full_path), response as unknown as Response, edit).catch(() => {})
  await pause(300)
  expect(edit.mock.calls.length).toBeLessThan(4)
  response.destroy()
  await sent
})

test('of hundreds of archives that nobody reads, little is in memory', async () => {
  const full_path = getPathToUserContent('film.mp4')
  await writeFile(full_path, Buffer.alloc(3_000_000))
  const before = process.memoryUsage().arrayBuffers
  // With a high-water mark of 0 the responses hold back as little as possible themselves, so what
  // is measured is mainly what the archives keep.
  const responses = Array.from({ length: 100 }, () =>
    Object.assign(new PassThrough({ highWaterMark: 0 }), { flushHeaders() {} }),
  )
  const all = responses.map((one) =>
    sendArchive(many(full_path), one as unknown as Response, async () => undefined),
  )
  await pause(1000)
  // Taken before the responses are destroyed, since their buffers could be freed after that.
  // `arrayBuffers` counts the memory behind Buffers, which lies outside the JavaScript heap.
  const each = (process.memoryUsage().arrayBuffers - before) / responses.length
  for (const one of responses) one.destroy()
  await Promise.allSettled(all)
  expect(each).toBeLessThan(1_400_000)
})

test('an archive whose reader hangs up just before its end is over', async () => {
  const full_path = getPathToUserContent('photo.jpg')
  await writeFile(full_path, Buffer.alloc(90_000))
  const finalize = vi.spyOn(ZipArchive.prototype, 'finalize')
  const response = Object.assign(new PassThrough(), { flushHeaders() {} })
  const sent = sendArchive(many(full_path), response as unknown as Response, async () => undefined)
  // `finalize` is called only after all nine photos were added. Nobody reads, so their 810,000
  // bytes have to fit into the buffers on the way, or this would never come.
  await expect.poll(() => finalize.mock.calls.length).toBe(1)
  response.destroy()
  // The message is the one Node.js gives when a pipeline's stream closes early. It arrives because
  // `finalize` and `sent` are awaited together; `finalize` alone could wait for ever.
  await expect(sent).rejects.toThrow('Premature close')
})

test('others have their turn between the long records of archives', async () => {
  const full_path = getPathToUserContent('a.meta.txt')
  // Each array item takes 11 characters, so the record has about 440,000, enough to make its
  // parsing felt.
  await writeFile(full_path, `email = "x"\na = [${'{ a = 1 }, '.repeat(40_000)}]`)
  let is_over = false
  const edit = readableBy({})
  const archives = Promise.all(Array.from({ length: 12 }, () => edit(full_path))).finally(
    () => (is_over = true),
  )
  let turns = 0
  for (; !is_over; turns++) await nextRound()
  expect(String((await archives)[0])).not.toContain('email')
  // More than one round of the event loop for each of the twelve records; handled in one go, they
  // would leave hardly any.
  expect(turns).toBeGreaterThan(12)
})

test('nobody waits for a long record of each of many accounts at their address', async () => {
  const full_path = getPathToUserContent('a.meta.txt')
  await writeFile(full_path, `email = "x"\na = [${'{ a = 1 }, '.repeat(10_000)}]`)
  const edit = readableBy({})
  let done = 0
  const download = async () => {
    await edit(full_path)
    done++
  }
  // The accounts differ but share the first part of their line with ben, so twenty accounts must
  // not count as twenty claims ahead of him.
  const all = Array.from({ length: 20 }, (_, account) => workFor(['school', `eve ${account}`], download))
  await pause(20)
  for (let steps = 0; steps < 3; steps++) await workFor(['school', 'ben'], giveWay)
  // Ben has had three turns by now, while fewer than half of the twenty downloads are through.
  expect(done).toBeLessThan(10)
  await Promise.all(all)
})

/** Begins to download a folder of so many files. */
async function downloadsOf(files: number) {
  const folder = getPathToUserContent('many')
  await mkdir(folder)
  for (let n = 0; n < files; n++) writeFileSync(path.join(folder, String(n)), '')
  return () => {
    const response = new PassThrough()
    const request = { socket: { remoteAddress: '192.0.2.1' }, headers: {} }
    const call = { request, response } as unknown as Call
    forgetUnread(call.request, call.response, () => {})
    // A generator does nothing before its first `next()`, so each test decides when the listing
    // begins.
    return { response, names: filesIn(call, folder) }
  }
}

test('others have their turn while somebody begins to download the same photos hundreds of times', async () => {
  vi.spyOn(journal, 'log').mockReturnValue(undefined)
  const folder = getPathToUserContent('spaces/s')
  await mkdir(folder, { recursive: true })
  // of photos that are gone, nothing is sent
  writeFileSync(path.join(folder, 'photo.jpg.meta.txt'), '"$media_filename" = "photo.jpg"\n')
  // A thousand downloads of a hundred names make 100,000 reads of the record, and `mediasOf` gives
  // way before each.
  const body = { meta_filenames: Array(100).fill('photo.jpg.meta.txt') }
  let is_over = false
  const downloads = Array.from({ length: 1000 }, () => {
    const response = new PassThrough().resume()
    Object.assign(response, { flushHeaders() {}, type: () => response, set: () => response })
    const request = { socket: { remoteAddress: '192.0.2.1' }, headers: {} }
    const place = { path_to_folder: 'spaces/s', path_to_type: 'spaces' }
    return downloadSources({ request, response, place, body, caller: {} } as unknown as Call)
  })
  const all = Promise.all(downloads).finally(() => (is_over = true))
  let turns = 0
  for (; !is_over; turns++) await nextRound()
  await all
  expect(turns).toBeGreaterThan(5)
})

test('others have their turn while somebody begins to download thousands of files', async () => {
  const download = await downloadsOf(10_000)
  const { response, names } = download()
  let is_over = false
  // The first `next()` covers the whole listing: `filesIn` reads the folder and adds up the room
  // of all names before it yields one.
  const begun = workFor(['school', 'eve'], () => names.next()).finally(() => (is_over = true))
  let turns = 0
  for (; !is_over; turns++) await workFor(['school', 'ben'], giveWay)
  expect((await begun).done).toBe(false)
  expect(turns).toBeGreaterThan(4)
  response.destroy()
  // Ends the generator early, so that its `finally` gives back the room held for the names.
  await names.return(undefined)

  const left = download()
  // Gone before the first turn: `filesIn` looks at `destroyed` after giving way and returns
  // without reading the folder.
  left.response.destroy()
  expect((await left.names.next()).done).toBe(true)
})

test('of downloads that nobody reads, those with thousands of names end first', async () => {
  const download = await downloadsOf(300)
  const { unread: most } = allowed
  // The names 0 to 299 have 790 letters, and with 50 bytes for each name a download holds 15,790.
  // Two hold 31,580, still above the limit, so two of the three must end.
  allowed.unread = 30_000
  const [read, left, late] = [download(), download(), download()]
  for (const { names } of [read, left, late]) await names.next()
  // Marks this download as one whose reader is taking something, which is why it is the one
  // spared.
  read.response.emit('drain')
  dropExcess()
  // Put back before the expectations, so that a failing one doesn't leave the low limit to later
  // tests.
  allowed.unread = most
  expect([read, left, late].map(({ response }) => response.destroyed)).toEqual([false, true, true])
  await read.names.return(undefined)
  expect([...unread].map(({ length }) => length())).toEqual([0])
})

test('others have their turn while a hundred downloads end with a right', async () => {
  vi.spyOn(journal, 'log').mockReturnValue(undefined)
  const space = 'spaces/s'
  const folder = getPathToUserContent(space)
  await mkdir(folder, { recursive: true })
  const write = (people: string) =>
    writeFile(path.join(folder, 'meta.txt'), `"$admins" = ${people}\na = [${'{ a = 1 }, '.repeat(4000)}]`)
  await write('"everyone"')
  await writeFile(path.join(folder, 'film.mp4'), Buffer.alloc(1_000_000))
  const download = () => {
    const response = new PassThrough()
    // With `headersSent` true, a failure destroys the response instead of answering with JSON.
    const answer = { headersSent: true, flushHeaders() {}, type: () => answer, set: () => answer }
    Object.assign(response, answer)
    const request = { socket: { remoteAddress: '192.0.2.1' }, headers: {} }
    const place = { path_to_folder: space, path_to_type: 'spaces' }
    void downloadFolder({ request, response, place, caller: {} } as unknown as Call)
    return response
  }
  const downloads = Array.from({ length: 100 }, download)
  // Once bytes have arrived, a download is past its checks and listed in `under_way`, where
  // `judge` finds it.
  await expect.poll(() => downloads.every(({ readableLength }) => readableLength > 0)).toBe(true)

  // With no admins left, the `demand` of each download is refused, and `judge` destroys its
  // response.
  await write('[]')
  notices.emit('rightsEnded', space)
  let turns = 0
  for (; downloads.some(({ destroyed }) => !destroyed); turns++) await nextRound()
  expect(turns).toBeGreaterThan(5)
})

test('others have their turn while hundreds begin to download a film', async () => {
  const full_path = getPathToUserContent('film.mp4')
  await writeFile(full_path, Buffer.alloc(1_000_000))
  async function* film() {
    yield { name: 'film.mp4', full_path }
  }
  const lengths = Array.from({ length: 300 }, async () => {
    const response = Object.assign(new PassThrough(), { flushHeaders() {} })
    const sent = sendArchive(film(), response as unknown as Response, async () => undefined)
    let length = 0
    for await (const piece of response) length += piece.length
    await sent
    return length
  })
  let is_over = false
  const all = Promise.all(lengths).finally(() => (is_over = true))
  // in milliseconds of work, however busy the machine is
  let longest = 0
  while (!is_over) {
    const before = process.threadCpuUsage()
    await nextRound()
    // `threadCpuUsage` gives microseconds of this thread alone, hence the division by 1000.
    longest = Math.max(longest, process.threadCpuUsage(before).user / 1000)
  }
  // Even the shortest archive is longer than the film, since it is stored uncompressed and the
  // archive adds its own headers.
  expect(Math.min(...(await all))).toBeGreaterThan(1_000_000)
  expect(longest).toBeLessThan(250)
})
