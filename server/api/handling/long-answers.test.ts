/*
 * Runs the real routes behind lineUp and checks what happens to answers that take long: who has to
 * wait, who is turned away, and what is dropped once nobody waits for it. Making thumbnails is
 * replaced by a promise that never settles, unless a test puts in one that it can end itself. The
 * requests carry no login and come from one address, like a class that shares its connection.
 */
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server } from 'node:http'
import { connect, type AddressInfo, type Socket } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import express from 'express'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { journal } from '../../log/journal.ts'
import { lineUp } from '../../rights/line-up.ts'
import { placeForLong, withLongTexts } from '../../store/disk/long-texts.ts'
import { workFor } from '../../store/disk/queues.ts'
import { importFile } from '../../store/file.ts'
import { createFolder, updateFolder } from '../../store/folder.ts'
import { mediaMaker } from '../../store/media-maker.ts'
import { getPathToUserContent } from '../../store/paths.ts'
import { upload } from '../../store/testing/content.ts'
import { useTestContent } from '../../store/testing/setup.ts'
import { inner } from '../../store/transfer/network.ts'
import { init as initRoutes } from '../routes.ts'

const space = 'spaces/s'

useTestContent(async () => {
  // Everybody is an admin, so the requests need no login even where they change something.
  const data = { requested_slug: 's', $status: 'public', $admins: 'everyone' }
  await createFolder({ path_to_type: 'spaces', data })
  await createFolder({ path_to_type: 'spaces', data: { ...data, requested_slug: 'other' } })
  for (const path_to_folder of [space, 'spaces/other'])
    await importFile({ path_to_folder, req: upload('a.jpg', 'photo') })
})

let server: Server
const open = (path: string, wish?: RequestInit) =>
  fetch(`http://localhost:${(server.address() as AddressInfo).port}/_api2/${path}`, wish)

beforeEach(async () => {
  // A picture that is never done. An answer that comes all the same shows that waiting for
  // pictures has an end.
  vi.spyOn(mediaMaker, 'makeThumbForMedia').mockReturnValue(new Promise(() => {}))
  const app = express().use(lineUp)
  initRoutes(app)
  server = app.listen(0)
  await once(server, 'listening')
})
afterEach(() => void server.close())

test('a class without accounts opens its folders while some of it wait for slow pictures', async () => {
  const slow = Promise.all(
    ['a.jpg.meta.txt', 'a.jpg.meta.txt', '_public', '_public'].map((name) => open(`${space}/${name}`)),
  )
  // Time for the four to begin waiting for their pictures.
  await pause(200)
  // If the slow ones were first, the race would give a list of answers, which has no status, and
  // the test would fail.
  expect(await Promise.race([slow, open(space)])).toMatchObject({ status: 200 })
  expect((await slow).map(({ status }) => status)).toEqual([200, 200, 200, 200])
})

test('whoever is shut out while a list is read gets nothing of it', async () => {
  const projects = `${space}/projects`
  await createFolder({ path_to_type: projects, data: { requested_slug: 'p', $status: 'public' } })
  // With this picture in place, reading the list asks for a folder cover, and that is the moment
  // the test needs.
  await writeFile(getPathToUserContent(projects, 'p/meta_cover.jpeg'), 'picture')
  // Makes the space private in the middle of the reading. It writes synchronously, so the change
  // is on the disk before the cover is handed back. The 401 then shows that rights are asked again
  // after the reading.
  vi.spyOn(mediaMaker, 'makeFolderCover').mockImplementation(async () => {
    writeFileSync(getPathToUserContent(space, 'meta.txt'), '"$status" = "private"')
    return { original: '' }
  })
  expect((await open(projects)).status).toBe(401)
})

test('nothing waits for pictures that nobody waits for', async () => {
  const log = vi.spyOn(journal, 'log')
  const waiting = open(`${space}/a.jpg.meta.txt`)
  // The first request gets a head start of half a second and stays; the other two leave while it
  // goes on.
  await pause(500)
  const leaving = new AbortController()
  const left = ['a.jpg.meta.txt', '_public'].map((name) =>
    open(`${space}/${name}`, { signal: leaving.signal }),
  )
  await pause(1000)
  leaving.abort()
  await Promise.allSettled(left)
  expect((await waiting).status).toBe(200)
  // An exact count, so that anything more logged on behalf of those who left makes the test fail.
  expect(log).toHaveBeenCalledTimes(3)
})

test.each([
  ['leaves behind', '\r\n', true],
  ['has waiting', 'Content-Type: application/json\r\nContent-Length: 2\r\n\r\n{}', false],
])('whatever a visitor %s in one place, others there use other places', async (_what, rest, leaves) => {
  // All thumbnails wait for this one promise, so a single call of end finishes them together.
  const { promise: made, resolve: end } = Promise.withResolvers<false>()
  const making = vi.mocked(mediaMaker.makeThumbForMedia).mockReturnValue(made)
  const { port } = server.address() as AddressInfo
  const all: Socket[] = []
  const all_over: Promise<unknown>[] = []
  // Ten rounds of 500, each sent only after every request of the round before has begun its
  // thumbnails. That makes 5000 pieces of work under way in one space.
  for (let sent = 500; sent <= 5000; sent += 500) {
    const lines = Array.from({ length: 500 }, () => connect(port, 'localhost').on('error', () => {}))
    for (const line of lines)
      line.write(`PATCH /_api2/${space}/a.jpg.meta.txt/_regenerateThumbs HTTP/1.1\r\nHost: x\r\n${rest}`)
    await expect.poll(() => making.mock.calls.length).toBe(sent)
    // Hanging up doesn't stop the making, so what was left behind still counts for the place.
    if (leaves) for (const line of lines) line.destroy()
    all.push(...lines)
  }
  const change = (path: string) => open(path, { method: 'PATCH' }).then(({ status }) => status)
  // The crowded space takes no more changes, but it can still be read, and the other space can
  // still be changed.
  await expect.poll(() => change(space)).toBe(503)
  expect((await open(space)).status).toBe(200)
  expect(await change('spaces/other')).toBe(200)
  // somebody may have a thousand such places, or accounts
  const wish = { method: 'PATCH', headers: { 'content-type': 'application/json' }, body: '{}' }
  const addOne = () => open('spaces/other/a.jpg.meta.txt/_regenerateThumbs', wish)
  // Six more are let in elsewhere, one after the other, each seen to begin before the next is
  // sent; the seventh gets a 503.
  for (let few = 6, sent = making.mock.calls.length; few > 0; few--) {
    all_over.push(addOne())
    await expect.poll(() => making.mock.calls.length).toBe(++sent)
  }
  expect((await addOne()).status).toBe(503)
  // Has to come before the waiting for all_over, whose answers depend on this promise.
  end(false)
  await Promise.all(all_over)
  for (const line of all) line.destroy()
  // Once the work is over its places are free again, also those of visitors who had left long
  // before.
  await expect.poll(() => change(space)).toBe(200)
})

test('hundreds of bodies that wait fill no memory, and a class may ask for all its folders at once', async () => {
  const { promise: made, resolve: end } = Promise.withResolvers<false>()
  const making = vi.mocked(mediaMaker.makeThumbForMedia).mockReturnValue(made)
  const send = (method: string, path: string, body: object) =>
    open(path, { method, headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) })
  let turned_away = 0
  // Just short enough to be taken into memory at once and not by way of the disk; 300 of them
  // would hold 27 MB.
  const long = { description: 'x'.repeat(90_000) }
  const all = Array.from({ length: 300 }, () =>
    send('PATCH', `${space}/a.jpg.meta.txt/_regenerateThumbs`, long).then(
      ({ status }) => status === 503 && turned_away++,
    ),
  )
  // Each one has either been refused or reached the thumbnails, so the sum tells when all 300 are
  // decided. With fewer than 100 let in, more than 200 were turned away.
  await expect.poll(() => turned_away + making.mock.calls.length).toBe(300)
  expect(making.mock.calls.length).toBeLessThan(100)
  end(false)
  await Promise.all(all)
  // About 14 kB of names in each list. Being many must not get these requests refused as the large
  // bodies were.
  const folder_slugs = Array.from({ length: 500 }, (_, n) => `the-story-of-our-class-${n}`)
  const lists = Array.from({ length: 60 }, () =>
    send('POST', `${space}/projects/_getfolders`, { folder_slugs }),
  )
  for (const { status } of await Promise.all(lists)) expect(status).toBe(200)
})

test('a file from elsewhere is fetched only while somebody waits for it', async () => {
  // Lets the local address below pass as one from elsewhere.
  vi.spyOn(inner, 'check').mockReturnValue(false)
  // Accepts the request and never answers, so the fetch can end only by being given up.
  const silent = createServer().listen(0)
  const leaving = new AbortController()
  const url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}/a.jpg`
  const wish = open(`${space}/_upload`, {
    ...{ method: 'POST', signal: leaving.signal, body: JSON.stringify({ url }) },
    headers: { 'content-type': 'application/json' },
  })
  // Leaving makes sense only once the fetch has begun. The socket seen here has to close
  // afterwards, or the test runs out of time.
  const [{ socket }] = (await once(silent, 'request')) as [IncomingMessage]
  leaving.abort()
  await Promise.allSettled([wish])
  await once(socket, 'close')
  silent.close()
})

test('nobody waits behind their own wishes for what is said after they were thrown out', async () => {
  const topic = 'chats/t'
  await createFolder({ path_to_type: 'chats', data: { requested_slug: 't', $status: 'public' } })
  await importFile({ path_to_folder: topic, req: upload('a.jpg', 'photo') })
  const wishes = Array.from({ length: 3 }, () => open(`${topic}/a.jpg.meta.txt`))
  // The three requests are let in while the topic is public and wait for a picture when it becomes
  // private. All of them have to end with 401, whatever they had read by then.
  await pause(200)
  await updateFolder({ path_to_folder: topic, data: { $status: 'private' } })
  expect((await Promise.all(wishes)).map(({ status }) => status).sort()).toEqual([401, 401, 401])
})

test('a long batch of folders waits for its place in memory, and a short one for nobody', async () => {
  // 120 folders with 19000 letters each make a batch of more than 2.2 million letters.
  const description = 'x'.repeat(19_000)
  const folder_slugs = Array.from({ length: 120 }, (_, n) => `p${n}`)
  for (const requested_slug of folder_slugs)
    await createFolder({
      path_to_type: `${space}/projects`,
      data: { requested_slug, $status: 'public', description },
    })
  const { promise: over, resolve: leave } = Promise.withResolvers<void>()
  // Ana and Ben hold their places for long texts until leave is called, so the batches have to
  // wait.
  const others = ['ana', 'ben'].map((name) =>
    workFor([name], () => withLongTexts(() => placeForLong(3_000_000).then(() => over))),
  )
  let are_there = 0
  const ask = async () => {
    const answer = await open(`${space}/projects/_getfolders`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ folder_slugs, no_files: true }),
    })
    are_there++
    return answer.json()
  }
  const long = Array.from({ length: 5 }, ask)
  await pause(300)
  // nor does anybody else in a class without accounts, which has one address
  expect((await open(space)).status).toBe(200)
  // None of the five was answered in 300 ms, although a single folder opened at once in the
  // meantime.
  expect(are_there).toBe(0)
  leave()
  // Waiting must not shorten the answer: each batch still holds all 120 folders.
  for (const answer of long) expect(await answer).toMatchObject({ folders: { length: 120 } })
  await Promise.all(others)
})

test('no long text is read for somebody who has left before its turn came', async () => {
  // Pictures are done at once here, so the place for long texts is all there is to wait for.
  vi.mocked(mediaMaker.makeThumbForMedia).mockResolvedValue(false)
  await importFile({ path_to_folder: space, req: upload('a.txt', 'x'.repeat(3_000_000)) })
  const text = `${space}/a.txt.meta.txt`
  const { promise: over, resolve: end } = Promise.withResolvers<void>()
  const others = ['ana', 'ben'].map((name) =>
    workFor([name], () => withLongTexts(() => placeForLong(3_000_000).then(() => over))),
  )
  const log = vi.spyOn(journal, 'log')
  const leaving = new AbortController()
  // Three that will leave stand in line before the one that stays.
  const left = Array.from({ length: 3 }, () => open(text, { signal: leaving.signal }))
  const waiting = open(text)
  await pause(500)
  leaving.abort()
  await Promise.allSettled(left)
  // Time for the server to notice the closed connections before places become free; otherwise a
  // text might still be read for somebody who has gone.
  await pause(100)
  end()
  expect((await (await waiting).text()).length).toBeGreaterThan(3_000_000)
  await Promise.all(others)
  // with nobody before it
  expect((await open(text)).status).toBe(200)
  // Two requests got the text, the one that stayed and the one just made, and the count allows
  // nothing beyond two.
  expect(log).toHaveBeenCalledTimes(2)
})

test.each([
  ['POST', `${space}/_upload`, { url: 'http://localhost/slow.jpg' }],
  ['PATCH', `${space}/a.jpg.meta.txt`, { $media_filename: 'a.jpg' }],
  ['PATCH', `${space}?cover`, { path_to_meta: `${space}/a.jpg.meta.txt` }],
  // others' windows store what is written before their right ends
  ['PATCH', space, { $status: 'public' }],
])('who waits for others keeps no long text in memory (%s %s)', async (method, path, wish) => {
  // More than 200000 bytes where 100000 count as short. Each row wishes for something that waits
  // for another server, a picture or other people's windows, so the long description has to be
  // refused with 413 before that waiting begins.
  const body = JSON.stringify({ ...wish, description: 'x'.repeat(200_000) })
  const answer = await open(path, { method, body, headers: { 'content-type': 'application/json' } })
  expect(answer.status).toBe(413)
})
