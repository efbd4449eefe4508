/*
 * Sends real requests over the loopback interface to see how uploads are received, how addresses
 * are fetched and saved, and how a folder is packed. Each test starts with an empty `received`
 * folder in fresh test content. Where it needs a server, its listener either hands requests to
 * handleForm or plays the foreign site that downloadFileFromUrl and askOutside go to. `server` and
 * `folder` are shared: a test keeps to one server at a time, because afterEach closes only the
 * last one. Outcomes come back as JSON, codes or rejections, and listing the folder then shows
 * what was left on the disk.
 */
import { once } from 'node:events'
import type { StatsFs } from 'node:fs'
import disk, { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { createServer, request, type RequestListener, type Server } from 'node:http'
import https from 'node:https'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { json } from 'node:stream/consumers'
import { setImmediate as nextRound, setTimeout as pause } from 'node:timers/promises'
import { setDefaultCACertificates, type TLSSocket } from 'node:tls'
import { gzipSync } from 'node:zlib'
import { generate } from 'selfsigned'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { codeOf } from '#common/errors.ts'
import { runtime } from '../../runtime.ts'
import { makeTestContent } from '../testing/content.ts'
import { downloadFileFromUrl } from './download.ts'
import { inner } from './network.ts'
import { askOutside } from './outside.ts'
import { handleForm } from './upload-form.ts'
import { createZIPFromFolder, getZipFolderFilename, getZipFolderTypeFilename } from './zip.ts'

let clear: () => Promise<void>
let folder: string
let server: Server
beforeEach(async () => {
  clear = await makeTestContent()
  folder = path.join(runtime.pathToCache, 'received')
  await mkdir(folder)
})
afterEach(async () => {
  vi.restoreAllMocks()
  // Some tests leave requests open that are never answered, and close() alone would wait for them.
  // The test of the archive starts no server, hence the question marks.
  server?.closeAllConnections()
  server?.close()
  await clear()
})

async function serve(listener: RequestListener): Promise<string> {
  // Idle connections stay open for a minute, so that a client could take one again: the last step
  // of the test about the server's own addresses depends on it.
  server = createServer({ keepAliveTimeout: 60_000 }, listener)
  // Port 0 lets the system choose a free one, which address() knows only once the server listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** Answers each upload with its outcome. */
const receive: RequestListener = async (req, res) => {
  try {
    // The path stays out of the answer, which the first test compares as a whole with toEqual.
    const { path_to_temp_file, ...form } = await handleForm({
      destination_full_folder_path: folder,
      req,
      upload_max_file_size_in_mo: 1,
    })
    // The length is that of the file on the disk, not what the form claims.
    const { length } = await readFile(path_to_temp_file)
    res.end(JSON.stringify({ ...form, length }))
  } catch (error) {
    // Failures are answered with status 200 too, so the tests must look at the code or the
    // message.
    res.end(JSON.stringify({ code: codeOf(error), message: (error as Error).message }))
  }
}

test('an upload arrives with its name and fields, up to the limit exactly', async () => {
  const url = await serve(receive)
  const send = async (size: number | undefined, field?: string) => {
    const body = new FormData()
    if (field) body.append('Été "1".jpg', field)
    // FormData writes a quote in a name as %22, so a name that comes back unchanged has been
    // decoded as well.
    if (size !== undefined) body.append('file', new Blob([Buffer.alloc(size)]), 'Été "1".jpg')
    return (await fetch(url, { method: 'POST', body })).json()
  }
  const full = { originalFilename: 'Été "1".jpg', user_additional_meta: { caption: 'é' }, length: 1_048_576 }
  expect(await send(1_048_576, '{"caption":"é"}')).toEqual(full)
  expect(await send(0)).toMatchObject({ length: 0, user_additional_meta: {} })
  await Promise.all((await readdir(folder)).map((name) => writeFile(path.join(folder, name), 'kept')))

  // One megabyte is 1,048,576 bytes here: exactly that many passed above, and a single one more is
  // too much.
  expect(await send(1_048_577)).toMatchObject({ code: 'file_size_limit_exceeded' })
  // The limit is passed while most of the body is still to come, and the client must get its
  // answer nevertheless, not a broken line.
  expect(await send(30_000_000)).toMatchObject({ code: 'file_size_limit_exceeded' })
  // Two thousand pairs of braces, 1999 commas and two brackets are only 6001 characters, yet they
  // are refused as too long.
  const things = JSON.stringify(Array.from({ length: 2000 }, () => ({})))
  expect(await send(3, things)).toMatchObject({ code: 'record_too_long' })
  expect(await send(3, 'not json')).toMatchObject({ message: expect.stringContaining('JSON') })
  expect(await send(undefined, '{}')).toMatchObject({ message: 'No file to parse' })
  const other = await fetch(url, {
    method: 'POST',
    body: '{}',
    headers: { 'content-type': 'application/json' },
  })
  expect(await other.json()).toMatchObject({ message: expect.stringContaining('Content-Type') })
  // These are the two files that arrived at the beginning: whatever was refused since has neither
  // left one nor taken one away.
  expect(await readdir(folder)).toHaveLength(2)
})

test('an upload that would take the last room of the disk is refused, but a new note is not', async () => {
  const url = await serve(receive)
  const send = async (bytes: number) => {
    const body = new FormData()
    body.append('file', new Blob([Buffer.alloc(bytes)]), 'any.bin')
    return (await fetch(url, { method: 'POST', body })).json()
  }
  // There are 400 of 500 blocks free, until `little` overrides it: first 100 of 500 blocks, then
  // 20,000 of a million places for files.
  const room = { blocks: 500, bavail: 400, bsize: 1_048_576, files: 1_000_000 }
  for (const little of [{ bavail: 100 }, { ffree: 20_000 }]) {
    vi.spyOn(disk, 'statfs').mockResolvedValue({ ...room, ...little } as StatsFs)
    // A hundred thousand bytes would easily fit into the 100 blocks of a megabyte each that are
    // left, so it is a reserve that refuses them, not a full disk.
    expect(await send(100_000)).toMatchObject({ code: 'ENOSPC' })
    expect(await readdir(folder)).toEqual([])
  }
  // The disk of the last round is still in place: what it refuses to the larger upload, it grants
  // to 5000 bytes.
  expect(await send(5000)).toMatchObject({ length: 5000 })
})

test('an upload arrives on disks that say nothing of their room, or have places for few files', async () => {
  const url = await serve(receive)
  const send = async () => {
    const body = new FormData()
    body.append('file', new Blob([Buffer.alloc(20_000)]), 'film.mp4')
    return (await fetch(url, { method: 'POST', body })).json()
  }
  // With no blocks at all, the free share would be zero divided by zero, which must not count as a
  // full disk.
  const statfs = vi.spyOn(disk, 'statfs').mockResolvedValue({ blocks: 0, bavail: 0, bsize: 4096 } as StatsFs)
  expect(await send()).toMatchObject({ originalFilename: 'film.mp4' })
  const room = { blocks: 500, bavail: 400, bsize: 1_048_576 }
  // The second disk has hardly more places free than the 20,000 that were too few above, but only
  // 11 of its 23,040 are taken.
  for (const places of [
    { files: 1, ffree: 0 },
    { files: 23_040, ffree: 23_029 },
  ]) {
    statfs.mockResolvedValue({ ...room, ...places } as StatsFs)
    expect(await send()).toMatchObject({ originalFilename: 'film.mp4' })
  }
  // A disk that cannot be asked at all must not stop uploads either.
  statfs.mockRejectedValue(Object.assign(new Error(), { code: 'ENOSYS' }))
  expect(await send()).toMatchObject({ originalFilename: 'film.mp4' })
})

test('only the first fields of an upload are read, or thousands of long ones would hold up everybody', async () => {
  const body = new FormData()
  // If the second field were parsed, the upload would fail, and if the third were, the caption
  // would be b.
  for (const fields of ['{"caption":"a"}', 'not json', '{"caption":"b"}']) body.append('a.jpg', fields)
  body.append('file', new Blob(['x']), 'a.jpg')
  const answer = await fetch(await serve(receive), { method: 'POST', body })
  expect(await answer.json()).toMatchObject({ length: 1, user_additional_meta: { caption: 'a' } })
  // The same form had four parts when it passed; now it has 24.
  for (let part = 0; part < 20; part++) body.append('b', '')
  // Another call of serve would replace `server`, and afterEach would never close the first one.
  const refused = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, {
    method: 'POST',
    body,
  })
  expect(await refused.json()).toMatchObject({ message: 'Too many parts' })
})

test('the longest name of a file arrives, and endless ones fill no memory while the rest is on its way', async () => {
  const url = await serve(receive)
  const arrived = async (name: string) => {
    const body = new FormData()
    body.append(name, '{}')
    body.append('file', new Blob(['x']), name)
    const answer = await fetch(url, { method: 'POST', body })
    return ((await answer.json()) as { originalFilename: string }).originalFilename
  }
  // These are 255 characters, but 765 bytes in UTF-8: a limit that counted bytes would cut the
  // name.
  const longest = '語'.repeat(255)
  expect(await arrived(longest)).toBe(longest)
  // A name beyond all measure does not make the upload fail, but comes back shortened.
  expect((await arrived('x'.repeat(70_000))).length).toBeLessThan(10_000)
})

test('the parts of an upload are counted however it is cut into pieces', async () => {
  const headers = { 'content-type': 'multipart/form-data; boundary=xyz' }
  const upload = request(await serve(receive), { method: 'POST', headers })
  // Each write is a chunk of its own, so the boundary never lies whole in one of them, and a
  // search through single pieces would count nothing. The three line breaks end the boundary's
  // line, end the empty headers, and begin the next boundary.
  for (let part = 0; part < 20; part++) for (const piece of ['--x', 'y', 'z\r\n\r\n\r\n']) upload.write(piece)
  upload.end('--xyz--')
  const [answer] = await once(upload, 'response')
  expect(await json(answer)).toMatchObject({ message: 'Too many parts' })
})

test('an upload that is cut off leaves nothing behind', async () => {
  let outcome: unknown
  const url = await serve(async (req) => {
    outcome = await handleForm({ destination_full_folder_path: folder, req }).catch(codeOf)
  })
  // A million bytes are promised and few are sent, so the server still waits for the rest when the
  // line breaks.
  const headers = { 'content-type': 'multipart/form-data; boundary=b', 'content-length': 1e6 }
  const upload = request(url, { method: 'POST', headers }).on('error', () => {})
  upload.write('--b\r\ncontent-disposition: form-data; name="file"; filename="a.jpg"\r\n\r\nabc')
  // Hanging up before the file exists would not show that it is removed.
  while ((await readdir(folder)).length === 0) await pause(5)
  upload.destroy()
  // The outcome is there only once handleForm has settled, so the folder is not looked at while it
  // may still be tidying up.
  while (!outcome) await pause(5)
  expect(outcome).toBe('upload_aborted')
  expect(await readdir(folder)).toEqual([])
})

test('a thousand who hang up at the same moment keep nobody waiting', async () => {
  let ended = 0
  const url = await serve(async (req) => {
    await handleForm({ destination_full_folder_path: folder, req }).catch(() => ended++)
  })
  const headers = { 'content-type': 'multipart/form-data; boundary=b', 'content-length': 1e6 }
  const uploads = Array.from({ length: 1000 }, () => request(url, { method: 'POST', headers }))
  for (const upload of uploads) {
    upload.on('error', () => {})
    upload.write('--b\r\ncontent-disposition: form-data; name="file"; filename="a.jpg"\r\n\r\nabc')
  }
  // All thousand files must be there first, or the removals would not fall together.
  while ((await readdir(folder)).length < uploads.length) await pause(20)
  for (const upload of uploads) upload.destroy()
  // in milliseconds of work, however busy the machine is
  let longest = 0
  while (ended < uploads.length) {
    // One pass is about one round of the event loop, in which anybody else would have to wait. The
    // usage comes in microseconds, so 40,000 of them count as 40 milliseconds.
    const before = process.threadCpuUsage()
    await nextRound()
    longest = Math.max(longest, process.threadCpuUsage(before).user / 1000)
  }
  expect(longest).toBeLessThan(350)
})

test('who sends no form, and hangs up at once, ends nothing but that', async () => {
  let outcome: unknown
  const url = await serve(async (req) => {
    // Two things are wrong at once, the missing content type and the closed request. Only one
    // error can reach the caller, and the other must not turn into an unhandled rejection.
    req.destroy()
    outcome = await handleForm({ destination_full_folder_path: folder, req }).catch(String)
  })
  const unhandled = vi.fn()
  process.once('unhandledRejection', unhandled)
  const upload = request(url, { method: 'POST', headers: { 'content-length': 1e6 } })
  upload.on('error', () => {}).write('x')
  await vi.waitUntil(() => outcome)
  // A rejection that nobody handles is reported a little later, so the listener stays on for a
  // moment after the outcome.
  await pause(20)
  process.off('unhandledRejection', unhandled)
  expect(outcome).toContain('not that of a form')
  expect(unhandled).not.toHaveBeenCalled()
})

test('whoever leaves before their whole form was read keeps nobody waiting who sends it again', async () => {
  let outcome: unknown
  const url = await serve(async (req) => {
    // `complete` tells that the whole message was received, though nobody has read its body.
    // Nothing is missing on the line then, but the form can no longer be read, and handleForm must
    // reject instead of waiting for an end.
    await vi.waitUntil(() => req.complete)
    req.destroy()
    outcome = await handleForm({ destination_full_folder_path: folder, req }).catch(codeOf)
  })
  const form = new FormData()
  form.append('file', new Blob(['x']), 'a.txt')
  await fetch(url, { method: 'POST', body: form }).catch(() => {})
  await vi.waitUntil(() => outcome)
  expect(outcome).toBe('upload_aborted')
})

/**
 * The server offers nothing but DHE, which askOutside excludes from its own ciphers, so the two
 * have none in common.
 */
const long_keys = { ciphers: 'DHE-RSA-AES128-GCM-SHA256', dhparam: 'auto' }

test.each([
  { what: 'as browsers know it', end: 'answered' },
  { what: 'with long keys of its own', options: long_keys, end: 'handshake failure' },
  { what: 'and greets anew', greets_anew: true, end: 'handshake failure' },
])('a site that encrypts $what: $end', async ({ options, greets_anew, end }) => {
  vi.spyOn(inner, 'check').mockReturnValue(false)
  const { private: key, cert } = await generate([{ name: 'commonName', value: 'localhost' }])
  // Without this, all three cases would fail at the self-signed certificate. It holds for the
  // tests below as well, but they use plain HTTP.
  setDefaultCACertificates([cert])
  // TLS 1.3 knows no renegotiation and has ciphers of its own, so with it the two bad cases would
  // be answered.
  server = https.createServer({ key, cert, maxVersion: 'TLSv1.2', ...options }, ({ socket }, res) => {
    // The answer waits for the second greeting, so a client that declines it gets none.
    if (greets_anew) (socket as TLSSocket).renegotiate({}, () => res.end())
    else res.end()
  })
  await once(server.listen(0), 'listening')
  const address = `https://localhost:${(server.address() as AddressInfo).port}`
  const asked = askOutside(address, { signal: AbortSignal.timeout(60_000), for_network: true })
  expect(await asked.then(() => 'answered', String)).toContain(end)
})

test('a download is named by its address and stops at its limits', async () => {
  const url = await serve(async (req, res) => {
    if (req.url === '/missing') return res.writeHead(404, 'Not Found').end()
    if (req.url === '/silent') return
    // A change of protocol brings neither a response nor an error to the one who asked: only the
    // closing of the connection tells.
    if (req.url === '/other')
      return res.writeHead(101, { connection: 'upgrade', upgrade: 'x' }).flushHeaders()
    if (req.url === '/moved') return res.writeHead(302, { location: '/a.png' }).end()
    if (req.url?.startsWith('/about')) res.setHeader('content-type', 'text/html; charset=utf-8')
    if (req.url === '/broken') {
      // Twelve bytes are the ten of the gzip header and two more, so unpacking has begun when the
      // line breaks.
      res.writeHead(404, { 'content-encoding': 'gzip' }).write(gzipSync('x').subarray(0, 12))
      return setTimeout(() => res.destroy(), 50)
    }
    // The announced length alone is above the limit; the body that follows is short.
    if (req.url === '/announced') res.setHeader('content-length', 2_000_000)
    // Nothing is announced here, so the bytes must be counted as they come: sixteen pieces make
    // exactly a megabyte, and the seventeenth is too much. The loop ends when the client hangs up.
    if (req.url === '/endless')
      while (!res.destroyed) {
        res.write(Buffer.alloc(65_536))
        await pause(1)
      }
    res.end(req.headers['user-agent'])
  })
  // The server of the test is on the loopback interface, which is refused otherwise.
  vi.spyOn(inner, 'check').mockReturnValue(false)
  const destination_path = path.join(folder, 'made', 'file')
  const get = (address: string, options = {}) =>
    downloadFileFromUrl({ url: address, destination_path, max_file_size_in_mo: 1, ...options })

  const agent = 'Mozilla/5.0 (compatible; TreskBot/1.0)'
  expect(await get(`${url}/x/a%20b.png?c=d#e`)).toEqual({
    filename: 'a%20b.png',
    size: agent.length,
    path: destination_path,
  })
  expect(await readFile(destination_path, 'utf8')).toBe(agent)
  expect((await get(url.slice('http://'.length))).filename).toBe('downloaded-file')
  expect((await get(`${url}/pictures/`)).filename).toBe('pictures')
  expect((await get('/img/x.jpg', { base_url: `${url}/page/one` })).filename).toBe('x.jpg')
  expect((await get(`${url}/moved`)).size).toBe(agent.length)

  // A page may be saved where its address does not promise anything else, but not as the picture
  // that `about:cat.jpg` seems to be.
  expect((await get(`${url}/about/us`)).filename).toBe('us')
  expect((await get(`${url}/about.HTML`)).filename).toBe('about.HTML')

  await expect(get(`${url}/about:cat.jpg`)).rejects.toThrow('There is a page')
  await expect(get(`${url}/missing`)).rejects.toThrow('HTTP 404: Not Found')
  // an error that nobody hears would fail this file
  await expect(get(`${url}/broken`)).rejects.toThrow('HTTP 404: Not Found')
  await expect(get(`${url}/announced`)).rejects.toThrow('File size limit exceeded')
  await expect(get(`${url}/endless`)).rejects.toThrow('File size limit exceeded')
  await expect(get(`${url}/silent`, { timeout_ms: 50 })).rejects.toThrow('No answer')
  await expect(get(`${url}/other`)).rejects.toThrow('No answer')
  // Neither the downloads that broke off nor those that succeeded leave anything beside the file
  // itself.
  expect(await readdir(path.dirname(destination_path))).toEqual(['file'])
})

test('a download from the server itself is refused, by whatever name and after a redirection too', async () => {
  const url = await serve((req, res) => {
    if (req.url === '/moved') res.writeHead(302, { location: '/secret' })
    res.end('secret')
  })
  const get = (address: string) =>
    downloadFileFromUrl({ url: address, destination_path: path.join(folder, 'file') })
  const { port } = new URL(url)
  // Parsing the URL turns 127.1 and 2130706433, which is 127 × 2^24 + 1, into 127.0.0.1. Numeric
  // hosts are judged before connecting, but localhost only when its name is looked up.
  for (const host of [
    '127.0.0.1',
    '127.1',
    '2130706433',
    'localhost',
    '[::1]',
    '[::ffff:127.0.0.1]',
    '0.0.0.0',
  ])
    await expect(get(`http://${host}:${port}/`), host).rejects.toThrow('address of the server itself')

  // Only the first address is let through, so the refusal must come from judging the second one,
  // after the redirection.
  vi.spyOn(inner, 'check').mockReturnValueOnce(false)
  await expect(get(`${url}/moved`)).rejects.toThrow('address of the server itself')
  expect(await readdir(folder)).toEqual([])

  // the connection of somebody who may see it stays open for a while
  const look = () => get(`http://localhost:${port}/`)
  // A name is judged while it is looked up, and a connection used again needs no lookup. The
  // second look is refused only because askOutside opens a new connection for each request.
  vi.spyOn(inner, 'check').mockReturnValue(false)
  await look()
  vi.restoreAllMocks()
  await expect(look()).rejects.toThrow('address of the server itself')
})

test('a folder is packed beside itself', async () => {
  await mkdir(path.join(folder, 'sub'))
  await writeFile(path.join(folder, 'sub', 'a.txt'), 'plain text')
  const zip = await createZIPFromFolder({ full_path_to_folder: folder })
  expect(zip).toBe(`${folder}.zip`)
  // Latin-1 makes one character of each byte, so the archive can be searched as text. Finding the
  // content as it was written shows that it is stored, not compressed.
  const bytes = await readFile(zip, 'latin1')
  expect(bytes).toContain('sub/a.txt')
  expect(bytes).toContain('plain text')

  // Of 13.0.38, only the 13 goes into the names.
  runtime.appInfos = { ...runtime.appInfos, name: 'tresk', version: '13.0.38' }
  const path_to_type = 'spaces/my-space/projects'
  expect(getZipFolderFilename({ path_to_type, path_to_folder: `${path_to_type}/p` })).toBe(
    'tresk_v13_projects_p.zip',
  )
  expect(getZipFolderTypeFilename({ path_to_type })).toBe('tresk_v13_type_spaces_my-space_projects.zip')
})
