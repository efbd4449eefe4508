/*
 * Checks that a request sent again under the same mark gets the answer of the first time instead
 * of being carried out twice. marked builds a request with a fixed mark and returns a function
 * that sends it, so a test can repeat it at once, later or as somebody else and compare the
 * answers. Two tests write the header by hand, because they need a connection that breaks off or
 * an answer left unread. One server and one admin login serve the whole run, so what a test
 * creates is still there for the next.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import http from 'node:http'
import { setTimeout } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { mark_header } from '../../common/request-marks.ts'
import type { Fields } from '../../common/records.ts'
import { login, signUp, type Visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
let admin: Visitor
/**
 * Grows with each call of marked, so two different requests do not share a mark. The marks written
 * by hand below, "network" and "download", cannot clash with "mark 1" and its successors.
 */
let marks = 0

beforeAll(async () => {
  server = await startTestServer()
  admin = await login(server.url)
  await admin.post('spaces/_create', { title: 'Class', requested_slug: 'class', $admins: 'everyone' })
})
afterAll(() => server.stop())

const project = { title: 'Robots', $admins: 'everyone' }

/** A request that can be sent again and again. */
function marked(method: string, path: string, body: object | undefined, who: Visitor = admin) {
  // Taken outside the returned function: each call of that function repeats this mark. Inside it,
  // a repeat would look like a new request.
  const mark = `mark ${++marks}`
  return async (by = who) => {
    // A form goes to fetch as it is and gets no content type above, since fetch has to add the one
    // with its boundary. Without a body, JSON.stringify gives undefined and the request goes out
    // empty.
    const content = body instanceof FormData ? body : JSON.stringify(body)
    const response = await fetch(`${server.url}/_api2/${path}`, {
      method,
      headers: {
        authorization: JSON.stringify(by.credentials),
        [mark_header]: mark,
        ...(body && !(body instanceof FormData) && { 'content-type': 'application/json' }),
      },
      body: content,
    })
    return { status: response.status, body: (await response.json()) as Fields }
  }
}

const countIn = async (type: string) => (await admin.get(type)).body.length

test('a request that comes again gets the answer of the first time, also while that is under way', async () => {
  const type = 'spaces/class/projects'
  const create = marked('POST', `${type}/_create`, project)
  // Neither call waits for the other, so the second can arrive while the first is still being
  // worked on. The third, below, comes when both are done.
  const [first, second] = await Promise.all([create(), create()])
  expect(first.status).toBe(200)
  expect([second, await create()]).toEqual([first, first])
  expect(await countIn(type)).toBe(1)

  const form = new FormData()
  // Three million bytes keep the upload busy for a while. fetch encodes the form anew for each
  // call, with another boundary, so the two bodies are not the same byte for byte.
  form.append('file', new Blob(['x'.repeat(3_000_000)]), 'plan.txt')
  const path = `${type}/${first.body.new_folder_slug}`
  const upload = marked('POST', `${path}/_upload`, form)
  expect(await upload()).toEqual(await upload())
  expect((await admin.get(path)).body.$files).toHaveLength(1)

  const remove = marked('DELETE', path, undefined)
  const removed = await remove()
  expect(removed.status).toBe(200)
  // The folder is gone by now, so a deletion carried out anew would meet another state than the
  // first did.
  expect(await remove()).toEqual(removed)
})

test('an upload that comes again does not wait for the connection that broke off', async () => {
  const type = 'spaces/class/projects'
  const { new_folder_slug } = (await admin.post(`${type}/_create`, { ...project, title: 'Bees' })).body
  const path = `${type}/${new_folder_slug}`
  const form = new FormData()
  form.append('file', new Blob(['honey '.repeat(1000)]), 'plan.txt')
  // Encodes the form once, so that both requests send the same bytes under the same boundary and
  // the length is known beforehand.
  const whole = new Response(form)
  const content = Buffer.from(await whole.arrayBuffer())
  const { hostname, port } = new URL(server.url)
  const headers = {
    authorization: JSON.stringify(admin.credentials),
    [mark_header]: 'network',
    'content-type': whole.headers.get('content-type')!,
    'content-length': content.length,
  }
  const send = () => http.request({ hostname, port, path: `/_api2/${path}/_upload`, method: 'POST', headers })
  const first = send()
  // Listens before anything is sent: an error event that nobody listens for would be thrown and
  // end the run.
  const has_ended = once(first, 'error')
  // Sends 1000 bytes of more than 6000 and does not end the request, so the server is left waiting
  // for the rest.
  await new Promise<void>((resolve) => first.write(content.subarray(0, 1000), () => resolve()))
  await setTimeout(300)

  // The same mark, now with the whole content. If the server held this one until the first was
  // complete, no response would come and the test would time out.
  const [answer] = (await once(send().end(content), 'response')) as [http.IncomingMessage]
  expect(answer.statusCode).toBe(200)
  await has_ended
  // "honey " has 6 characters, and 1000 times that is 6000 bytes. The single entry shows that the
  // part sent first left no file behind.
  expect((await admin.get(path)).body.$files).toMatchObject([{ $infos: { size: 6000 } }])
})

test('nor does a download', async () => {
  const path = 'spaces/class/projects/sea'
  await admin.post('spaces/class/projects/_create', { title: 'Sea', requested_slug: 'sea' })
  // Random bytes hardly shrink when packed, so the answer stays larger than what the connection
  // buffers, and one that is not read remains under way.
  const { body } = await admin.upload(`${path}/_upload`, 'waves.bin', randomBytes(20_000_000))
  const headers = {
    authorization: JSON.stringify(admin.credentials),
    [mark_header]: 'download',
    'content-type': 'application/json',
  }
  const ask = () =>
    fetch(`${server.url}/_api2/${path}/_downloadSources`, {
      method: 'POST',
      headers,
      body: JSON.stringify({ meta_filenames: [body.meta_filename] }),
    })
  // fetch resolves with the headers, so the body is still pending when the same request is sent
  // again. The second answer must come whole, and the first must then break off.
  const never_read = await ask()
  expect((await (await ask()).arrayBuffer()).byteLength).toBeGreaterThan(20_000_000)
  await expect(never_read.arrayBuffer()).rejects.toThrow()
})

test('what failed is tried anew', async () => {
  const late = { ...project, requested_slug: 'late' }
  const copy = marked('POST', 'spaces/class/projects/late/_copy', {})
  // There is no project "late" yet, so the copy fails. Once it exists, the same mark has to lead
  // to a new attempt, not to the stored 500.
  expect((await copy()).status).toBe(500)
  await admin.post('spaces/class/projects/_create', late)
  expect((await copy()).status).toBe(200)
})

test('nobody gets the answer to somebody else, and logins are answered anew', async () => {
  const ana = await signUp(server.url, 'ana')
  const copy = marked('POST', 'spaces/class/_copy', {})
  const first = await copy()
  expect(first.status).toBe(200)
  // Same mark, path and body, but the credentials of ana: the answer must not be the one the admin
  // got.
  expect((await copy(ana)).body).not.toEqual(first.body)

  const enter = marked('POST', 'authors/ana/_login', { $password: 'secret' })
  // The first login is complete before the second is sent. Both carry one mark, so equal tokens
  // would mean that the answer was repeated.
  expect((await enter()).body.token).not.toBe((await enter()).body.token)
})
