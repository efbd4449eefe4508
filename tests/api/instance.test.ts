/*
 * Checks what a running instance tells of itself: the windows that are open, the page with its
 * name and icon, and the place of its content. The tests share `server` and `admin`, and the
 * settings that the second one changes stay in force afterwards.
 */
import { writeFile } from 'node:fs/promises'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { listener, login, visitor, type Visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
let admin: Visitor

beforeAll(async () => {
  server = await startTestServer()
  admin = await login(server.url)
})
afterAll(() => server.stop())

const read = async (path: string) => (await fetch(server.url + path)).text()

it('a window tells others which page it shows, and speaks for itself alone', async () => {
  const [window, other] = [await listener(server.url, []), await listener(server.url, [])]
  // Awaited until the server confirms it, because a notice sent before that would be missed.
  await other.socket.emitWithAck('trackUsers')
  // The address is always that of `window`; the session in the credentials decides whether the
  // change is allowed.
  const tell = (credentials: object) =>
    visitor(server.url, credentials).patch(`_users/${window.userID}`, { path: '/+s' })
  expect((await tell({ sessionID: window.sessionID })).body).toEqual({
    id: window.userID,
    meta: { path: '/+s' },
  })
  expect(await other.next(1)).toEqual([
    { name: 'userUpdated', notice: { id: window.userID, changed_data: { path: '/+s' } } },
  ])
  // A valid session isn't enough, it has to belong to the window that is changed.
  expect((await tell({ sessionID: other.sessionID })).body.code).toBe('not_allowed')
  expect((await tell({ sessionID: '_users/0123456789abcdef' })).body.code).toBe('session_not_found')
  expect((await tell({})).body.code).toBe('no_session_id_submitted')
  expect((await admin.get('_users')).body).toHaveLength(2)
  // everybody hears it, and it stays in the memory
  const long = { path: `/${'x'.repeat(90_000)}` }
  const told = await visitor(server.url, { sessionID: window.sessionID }).patch(
    `_users/${window.userID}`,
    long,
  )
  // The path of 90,001 characters is accepted but cut short instead of refused.
  expect(told.body.meta.path.length).toBeLessThan(2000)
  window.close()
  other.close()
})

it('the page wears the name and the images of the instance', async () => {
  expect(await read('/robots.txt')).toBe('User-agent: *\nDisallow: /')
  expect(await read('/any/address')).toContain('content="noindex"')

  const image = await sharp({ create: { width: 700, height: 700, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  const { body } = await admin.upload('_upload', 'icon.png', image as Buffer<ArrayBuffer>)
  await admin.patch('', {
    name_of_instance: 'École & co',
    enable_indexing: true,
    favicon_image_name: body.meta_filename,
    hero_image_name: 'gone.png.meta.txt',
  })
  expect(JSON.parse(await read('/site.webmanifest'))).toMatchObject({
    name: 'École & co',
    display: 'standalone',
  })
  expect(await read('/robots.txt')).toBe('User-agent: *\nDisallow: ')
  const page = await read('/')
  expect(page).not.toContain('noindex')
  expect(page).toContain('<title>École &amp; co</title>')
  // The pattern leaves out the dot before the path, so the rest can be appended to the server's
  // address.
  const icon = /rel="shortcut icon" href="\.(\/thumbs\/.+?)"/.exec(page)![1]!
  expect((await fetch(server.url + icon)).headers.get('content-type')).toMatch(/^image/)

  // whatever else somebody adds to the place
  const meta = `"$credits" = "${'x'.repeat(190_000)}"`
  // About 19 MB of records, written past the interface. The icon must still be found among them.
  for (let n = 0; n < 100; n++) await writeFile(`${server.content}/a${n}.meta.txt`, meta)
  expect(await read('/')).toContain(icon)
})

it('outside the desktop program nothing moves the content folder', async () => {
  expect((await admin.get('_storagePath')).body).toEqual({ pathToUserContent: server.content })
  expect((await admin.patch('_storagePath', { new_path: '/tmp' })).status).toBe(500)
  // Answers `ok`, yet the next line shows that the folder is the same as before.
  expect((await admin.post('_restartApp')).body).toEqual({ status: 'ok' })
  expect((await admin.get('_storagePath')).body).toEqual({ pathToUserContent: server.content })
})
