/*
 * Sends requests that overstep a right, a format or a limit to one running server, and checks the
 * status or code that comes back, in several tests along with the files on disk. The tests share
 * `server`, `admin`, who is logged in, and `stranger`, who sends no credentials. They depend on
 * the order in which they stand: the project that one test makes private and the instance password
 * that another sets stay that way for those after it. A test that needs the interface without that
 * password therefore has to stand before the one that sets it.
 */
import { once } from 'node:events'
import { readdir, readFile } from 'node:fs/promises'
import { get } from 'node:http'
import { createConnection } from 'node:net'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { ZipArchive } from 'archiver'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { mark_header } from '../../common/request-marks.ts'
import { fresh, login, signUp, visitor, type Visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
let admin: Visitor
let stranger: Visitor
const space = 'spaces/espace-de-test'
const project = `${space}/projects/le-ciel-par-la-fenetre`

beforeAll(async () => {
  server = await startTestServer()
  admin = await login(server.url)
  stranger = visitor(server.url)
})
afterAll(() => server.stop())

/** Every file below the content folder, except those that the server writes by itself. */
async function everything() {
  const files = await readdir(server.content, { recursive: true })
  // Just the first alternative is tied to the start: a path that begins with `journal`, `thumbs`
  // or `tokens` is dropped, while `.aside` and `meta_archive` drop a path wherever they occur in
  // it. Sorting lets two snapshots be compared with `toEqual`, whatever order the walk through the
  // folders gave.
  return files.filter((file) => !/^(journal|thumbs|tokens)|\.aside|meta_archive/.test(file)).sort()
}

describe('a name that leads elsewhere', () => {
  it('in a list refuses the list and touches nothing', async () => {
    // Comes before the snapshot, and is taken back after the comparison, because later tests share
    // this instance.
    await admin.patch('', { remove_permanently: true })
    // The snapshot holds paths and no contents, so it shows files that appear, vanish or change
    // their name.
    const before = await everything()
    const bad = ['', '.', '..', '_bin', '.hidden', 'a/b', 'a\\b', 1, null, ['x'], '../../authors']
    for (const name of bad) {
      // The bad name stands behind an ordinary one, so a check of the first entry alone would not
      // be enough to pass.
      const slugs = { folder_slugs: ['nothing', name] }
      expect(await admin.post('spaces/_removefolders', slugs)).toMatchObject({
        status: 400,
        body: { code: 'invalid_folder_slugs' },
      })
      // Reading a list follows the same rule as removing one, and the stranger too gets 400 for
      // the form of the list, not a refusal for lack of rights.
      expect((await stranger.post('spaces/_getfolders', slugs)).status).toBe(400)
    }
    // Files have a narrower rule than folders: `photo.jpg` has no separator and no leading dot,
    // and is refused all the same, as are the folder's own `meta.txt` and `tokens.json`.
    for (const name of [...bad, 'meta.txt', '../meta.txt', 'tokens.json', 'photo.jpg'])
      expect(await admin.post(`${project}/_removefiles`, { meta_filenames: [name] })).toMatchObject({
        status: 400,
        body: { code: 'invalid_meta_filenames' },
      })
    // These are 101 well-formed names, `0.meta.txt` to `100.meta.txt`, so their number is what the
    // refusal is about.
    const many = Array.from({ length: 101 }, (_, n) => `${n}.meta.txt`)
    expect((await admin.post(`${project}/_removefiles`, { meta_filenames: many })).body.code).toBe(
      'batch_too_large',
    )
    expect(await everything()).toEqual(before)
    await admin.patch('', { remove_permanently: false })
  })

  it('in an address, a field or a destination is refused', async () => {
    // Has to be there before the snapshot is taken, since several of the requests below are
    // addressed to its record.
    await admin.upload(`${project}/_upload`, 'note.txt', 'hello')
    const note = `${project}/note.txt.meta.txt`
    // 40,000 letters with 39,999 slashes between them make a path of 79,999 characters.
    const endless = Array(40_000).fill('a').join('/')
    // Each entry holds a function instead of a promise, so nothing is sent until the loop below
    // runs, after the snapshot. The label is the message of a failed expectation.
    const requests: [string, () => Promise<{ status: number }>][] = [
      ['address', () => admin.get('spaces/..%2f..%2fauthors')],
      ['slash in an address', () => admin.get(`${space}%2fprojects/le-ciel-par-la-fenetre`)],
      ['deletion of a folder’s own fields', () => admin.delete(`${project}/meta.txt`)],
      ['reading of passwords', () => stranger.get('authors/admin/meta.txt')],
      ['media of a file', () => admin.patch(note, { $media_filename: '../meta.txt' })],
      ['fields of the folder as media', () => admin.patch(note, { $media_filename: 'meta.txt' })],
      ['cover', () => admin.patch(`${project}?cover`, { path_to_meta: '../../tokens.json' })],
      ['destination of a copy', () => admin.post(`${project}/_copy`, { path_to_destination_type: '../..' })],
      [
        'bin as a destination',
        () => admin.post(`${project}/_copy`, { path_to_destination_type: 'spaces/_bin' }),
      ],
      ['destination of a file', () => admin.post(`${note}/_copy`, { path_to_destination_folder: '../x' })],
      // it would be looked for in forty thousand folders, one in the other
      ['endless destination', () => stranger.post(`${note}/_copy`, { path_to_destination_folder: endless })],
      ['log', () => admin.get('_logs/..%2Fx.jsonl')],
      ['folder for a cover', () => stranger.post('authors/admin/meta_cover.jpeg/_create', { name: 'x' })],
    ]
    const before = await everything()
    // Either status counts as a refusal, which is why the list of the two is the value under test
    // and the status is what it must contain. The requests go out one after the other.
    for (const [what, send] of requests) expect([400, 403], what).toContain((await send()).status)
    expect(await everything()).toEqual(before)
  })

  it('beside a drawing leaves the map that it names alone', async () => {
    const maps = `${project}/publications`
    const { body } = await admin.post(`${maps}/_create`, { title: fresh('Map'), template: 'cartography' })
    // A function, because each call adds another view to the same map; the two calls below give
    // `own` and `other`.
    const upload = () => admin.post(`${maps}/${body.new_folder_slug}/_upload`, { module_type: 'view' })
    const [own, other] = [
      (await upload()).body.uploaded_meta.$path,
      (await upload()).body.uploaded_meta.$path,
    ]
    // A change is a pair of a key and the feature to be kept under it, here `a` and a point with
    // the same id.
    const drawing = { field: 'map_geom_features', changes: [['a', { id: 'a', type: 'Point' }]] }
    // The address says `own` while the body names `other`. The change has to land in the file of
    // the address, as the next two lines check: one feature there, none in the other.
    await admin.patch(own, { changed_list: { ...drawing, path_to_meta: other } })
    expect((await admin.get(own)).body.map_geom_features).toHaveLength(1)
    expect((await admin.get(other)).body.map_geom_features).toBeUndefined()
  })
})

it('pages of other sites read what a visitor may, and change nothing', async () => {
  const origin = 'https://other.example'
  // A browser asks this before it sends a request with special headers to another site. Of the
  // three names asked for, `authorization` alone is granted, so a browser won't let a foreign page
  // send `mark_header`, which the last request of this test shows to open the way for a POST.
  const preflight = await fetch(`${server.url}/_api2/spaces`, {
    method: 'OPTIONS',
    headers: { origin, 'access-control-request-headers': `*,authorization,${mark_header}` },
  })
  expect(preflight.status).toBe(204)
  expect(preflight.headers.get('access-control-allow-origin')).toBe(origin)
  expect(preflight.headers.get('access-control-allow-headers')).toBe('authorization')

  const ask = (method: string, path: string, origin: string, mark: object = {}) =>
    fetch(`${server.url}/_api2/${path}`, { method, headers: { origin, ...mark } })
  // `null` is what browsers send as the origin of a page that has none of its own, such as a
  // sandboxed frame. It has to count as foreign too.
  for (const foreign of [origin, 'null']) {
    expect((await ask('GET', 'spaces', foreign)).status).toBe(200)
    expect((await ask('POST', 'authors/_create', foreign)).status).toBe(403)
  }
  // the last words of a page that was open before an update, and ours behind a server that calls this one by another name
  expect((await ask('POST', 'authors/_create', server.url)).status).not.toBe(403)
  expect((await ask('POST', 'authors/_create', origin, { [mark_header]: 'a' })).status).not.toBe(403)
})

describe('an authorisation header', () => {
  it('that makes no sense is that of a stranger', async () => {
    // Some of these are no JSON, some are JSON but no object, and the last is an object whose
    // values have the wrong types: an object as token, a list as path.
    for (const header of [
      '',
      'Basic eDp5',
      'null',
      '[]',
      '"x"',
      '{"token":{"a":1},"token_path":["authors/admin"]}',
    ]) {
      // A string is passed on as the header itself, whereas other tests hand over an object with
      // credentials.
      const person = visitor(server.url, header)
      // Reading works and writing is `not_allowed`, so a header that can't be understood ends
      // neither in an error of the server nor in any right.
      expect((await person.get('spaces')).status, header).toBe(200)
      expect((await person.patch(space, { description: 'x' })).body.code, header).toBe('not_allowed')
    }
  })

  it('claims nothing without the right token', async () => {
    const token_path = 'authors/admin'
    // The path names a real administrator, so the token alone decides. `constructor` is a property
    // that plain JavaScript objects inherit, so a bare lookup by token would find something under
    // it. The token in capitals shows that case counts.
    for (const token of [undefined, '', 'x', 'constructor', admin.credentials.token!.toUpperCase()])
      expect((await visitor(server.url, { token, token_path }).get('_logs')).body.code).toBe(
        'token_not_allowed_must_admin',
      )
  })
})

it('a private folder opens by its public link only for what is published', async () => {
  // The private status and the empty list of contributors leave the stranger no other way in, so
  // what opens below opens by the public link.
  await admin.patch(project, { $status: 'private', $public: false, $contributors: [] })
  const title = fresh('Story')
  const { body } = await admin.post(`${project}/publications/_create`, { title })
  const publication = `${project}/publications/${body.new_folder_slug}`
  expect((await stranger.get(`${project}/_public`)).body.code).toBe('folder_not_public')
  expect((await stranger.get(`${project}/_public?superadmintoken=`)).status).toBe(500)
  expect((await admin.get(`${project}/_public`)).status).toBe(200)
  // The publication was made with nothing but a title, and its link opens it although the project
  // around it is private.
  expect((await stranger.get(`${publication}/_public`)).body).toMatchObject({ title, $files: [] })
  // This folder says of itself that it is public in both fields, yet neither its plain address nor
  // its link opens it to the stranger: the private project around it prevails.
  const list = await admin.post(`${project}/notes_todo/_create`, { title, $status: 'public', $public: true })
  const to_do = `${project}/notes_todo/${list.body.new_folder_slug}`
  expect((await stranger.get(to_do)).body.code).toBe('folder_private')
  expect((await stranger.get(`${to_do}/_public`)).body.code).toBe('folder_not_public')
  // Shows that the folder exists, so the two refusals above are not about a missing one.
  expect((await admin.get(to_do)).body.title).toBe(title)
  // Even with `$public` set, a project has no public link of its own, and the same holds for the
  // chat below.
  await admin.patch(project, { $public: true })
  expect((await stranger.get(`${project}/_public`)).body.code).toBe('folder_not_public')
  const topic = await admin.post('chats/_create', { title: fresh('Staff'), $public: true, $contributors: [] })
  expect((await stranger.get(`chats/${topic.body.new_folder_slug}/_public`)).body.code).toBe(
    'folder_not_public',
  )
})

it('a chat message is its author’s', async () => {
  const [ana, ben] = [await signUp(server.url, 'ana'), await signUp(server.url, 'ben')]
  const { body } = await ana.post('chats/_create', {
    title: fresh('Class'),
    $contributors: 'everyone',
    $admins: ['authors/ana'],
  })
  const chat = `chats/${body.new_folder_slug}`
  // Ben claims Ana's name in four ways: with an uploaded file, with a message that has no file, in
  // a later change and in a copy.
  const forged = { $authors: ['authors/ana'] }
  const posted = await ben.upload(`${chat}/_upload`, 'message-1.txt', 'I did it', forged)
  const note = await ben.post(`${chat}/_upload`, { ...forged, $type: 'text' })
  await ana.upload(`${chat}/_upload`, 'message-2.txt', 'hello')
  // Ben's path comes from the answer to his upload, Ana's from the rule that the record of
  // `message-2.txt` is `message-2.txt.meta.txt`.
  const [bens, anas] = [`${chat}/${posted.body.meta_filename}`, `${chat}/message-2.txt.meta.txt`]
  // Also tries to point Ben's record at Ana's file, besides claiming her as author.
  await ben.patch(bens, { ...forged, $media_filename: 'message-2.txt', $content: 'changed' })
  const copied = await ben.post(`${anas}/_copy`, { new_meta: forged })
  for (const file of [bens, `${chat}/${note.body.meta_filename}`, `${chat}/${copied.body.meta_filename}`])
    expect((await ana.get(file)).body.$authors, file).toEqual(['authors/ben'])
  // hashing a password takes a moment, in which everybody sees the copy
  const late = ben.post(`${anas}/_copy`, { new_meta: { $password: 'x' } })
  const list = async () => (await ana.get(chat)).body.$files as { $authors?: string[] }[]
  // Five is the sum of Ben's upload, his message without a file, Ana's upload, the finished copy
  // and the one under way. The short interval is there to catch the last one early.
  await expect.poll(async () => (await list()).length, { interval: 1 }).toBe(5)
  // Ana's own message is the one that may bear her name. A copy that showed its source's author
  // even for a moment would make it two.
  expect((await list()).filter(({ $authors }) => $authors?.includes('authors/ana'))).toHaveLength(1)
  await late

  expect((await ben.upload('chats/_import', 'topic.zip', 'PK')).status).toBe(403)
  expect((await ben.patch(anas, { $content: 'changed' })).status).toBe(403)
  expect((await ben.delete(anas)).status).toBe(403)
  // A removal from a list doesn't fail as a whole when a right is missing: the answer tells which
  // files went, and here that is none.
  expect(
    (await ben.post(`${chat}/_removefiles`, { meta_filenames: ['message-2.txt.meta.txt'] })).body.success,
  ).toEqual([])
  expect((await ana.get(anas)).body.$content).toBe('hello')
  // The rule has one exception: Ana is an admin of the chat and may replace the text of Ben's
  // message.
  expect((await ana.patch(bens, { $content: 'message_removed' })).status).toBe(200)
})

it('passwords stay on the server, also in archives and logs', async () => {
  const eva = await signUp(server.url, fresh('eva'))
  const account = eva.credentials.token_path!
  await eva.patch(account, { $password: 'very secret' })
  // The path of an account serves both as its address in the interface and as its folder below the
  // content folder.
  const fields = await readFile(path.join(server.content, account, 'meta.txt'), 'utf8')
  // Takes the word characters that follow the opening quote, up to the first other character. That
  // is the password as it is kept on disk, which must not leave the server any more than the one
  // Eva typed.
  const stored = /"\$password" = "(\w+)/.exec(fields)![1]!
  // Gathers what Eva gets of her own account, as archive, record and history, and what the
  // administrator gets as an archive of all accounts. Archives arrive as buffers, and `latin1`
  // turns each byte into one character, so none is lost in decoding.
  const seen = [
    ...(await Promise.all([`${account}.zip`, account, `${account}/_history`].map(eva.get))),
    await admin.get('authors.zip'),
  ].map(({ body }) => (Buffer.isBuffer(body) ? body.toString('latin1') : JSON.stringify(body)))
  const journal = path.join(server.content, 'journal')
  for (const file of await readdir(journal)) seen.push(await readFile(path.join(journal, file), 'utf8'))
  for (const text of [...seen, server.log()]) {
    // A text that is empty or nearly so would contain no secret either, and would pass without
    // proving anything.
    expect(text.length).toBeGreaterThan(100)
    for (const secret of [stored, 'very secret', eva.credentials.token]) expect(text).not.toContain(secret)
  }
})

it('no stray connection ends the server', async () => {
  const upgrade = 'Connection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n'
  const key = 'Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n'
  // These go over a bare socket, since a URL parser would resolve the `..` in the second address
  // and reject the third.
  for (const address of [
    '/socket.io/isSharedb?path_to_meta=a&EIO=4&transport=websocket',
    '/socket.io/../isSharedb?path_to_meta=a&EIO=4&transport=websocket',
    '//[/isSharedb',
    '/isSharedb?path_to_meta=%',
    '/socket.io/?EIO=4&transport=websocket',
    '/x',
  ]) {
    // The listener does nothing, but without it a connection that the server breaks off would
    // raise an uncaught error in the test itself.
    const stream = createConnection(Number(new URL(server.url).port)).on('error', () => {})
    // More characters follow right behind the empty line that ends the headers, so data that are
    // no proper message are there as soon as the connection is upgraded.
    stream.write(`GET ${address} HTTP/1.1\r\nHost: x\r\n${upgrade}${key}\r\n\xff\xff\xff\xff`)
    // Leaves the server time to take up the connection before it is broken off with a reset
    // instead of an orderly end.
    await wait(100)
    stream.resetAndDestroy()
  }
  await wait(100)
  // An ordinary request at the end shows that the process is still there.
  expect((await stranger.get('spaces')).status).toBe(200)
})

it('a request for a protocol that nobody speaks here is answered like any other', async () => {
  for (const address of ['/', '/_api2/spaces', '/isSharedb/requests/?EIO=4']) {
    const headers = { connection: 'Upgrade', upgrade: 'websocket' }
    // `once` gives a list of the event's arguments, of which the response is the first. If no
    // response came but an error, it would reject.
    const [answer] = await once(get(server.url + address, { headers }), 'response')
    // `resume` throws the body away so that the connection is freed. The address that ends in `4`
    // is the one with `EIO=4`, for which 400 is expected.
    expect(answer.resume().statusCode, address).toBe(address.endsWith('4') ? 400 : 200)
  }
})

// The first text has 4,000,000 characters, two million brackets each way; the second holds
// 1,000,001 numbers. The third has 10,000 characters and differs by the charset it declares.
it.each([
  ['a list in a list in a list', '['.repeat(2_000_000) + ']'.repeat(2_000_000), 'application/json'],
  ['a million fields', `{"a":[${'1,'.repeat(1_000_000)}1]}`, 'application/json'],
  ['signs that hide them', '+AFsAWwBb-'.repeat(1000), 'application/json; charset=utf-7'],
])('%s is not even read', async (_what, body, type) => {
  // Sent with the administrator's credentials, so that a missing right can't be what turns the
  // request down.
  const answer = await fetch(`${server.url}/_api2/`, {
    method: 'PATCH',
    headers: { 'content-type': type, authorization: JSON.stringify(admin.credentials) },
    body,
  })
  expect(answer.status).toBe(400)
})

it('whoever makes hundreds of accounts keeps nobody else from making one', async () => {
  let made = 0
  // The forwarded header decides from which address the request seems to come. `made` grows with
  // each answer, whatever its status.
  const signUpFrom = async (address: string) => {
    const { status } = await fetch(`${server.url}/_api2/authors/_create`, {
      method: 'POST',
      headers: { 'x-forwarded-for': address, 'content-type': 'application/json' },
      body: JSON.stringify({ name: `${Math.random()}`, $password: 'x' }),
    })
    made++
    return status
  }
  // A hundred addresses that differ in their last group alone, all sent at once and not awaited
  // yet.
  const many = Array.from({ length: 100 }, (_, n) => signUpFrom(`2001:db8:1:2::${n}`))
  // Once one of them is answered, the server is at work on the crowd, and the next request has to
  // get past those that wait.
  await expect.poll(() => made).toBeGreaterThan(0)
  expect(await signUpFrom('2001:db8:1:102::1')).toBe(200)
  // The request from elsewhere was answered before half of the crowd. Its own answer is among
  // those counted.
  expect(made).toBeLessThan(50)
  await Promise.all(many)
})

it('whoever removes a hundred projects keeps nobody else from removing one', async () => {
  const tim = await signUp(server.url, 'tim')
  // `by` becomes the admin of the new project, who may then remove it.
  const make = async (by: string) =>
    (await admin.post(`${space}/projects/_create`, { title: `${Math.random()}`, $admins: [by] })).body
      .new_folder_slug as string
  // `n` is 0 for the first project, which goes to the administrator; the other hundred belong to
  // Tim.
  const [own, ...others] = await Promise.all(
    Array.from({ length: 101 }, (_, n) => make(n ? 'authors/tim' : 'authors/admin')),
  )
  let removed = 0
  // All hundred removals start together, and each one counts itself when it is done.
  const many = others.map((slug) => tim.delete(`${space}/projects/${slug}`).then(() => removed++))
  // With the usual, longer interval of `poll`, many more could be done before the administrator's
  // turn comes.
  await expect.poll(() => removed, { interval: 1 }).toBeGreaterThan(0)
  expect((await admin.delete(`${space}/projects/${own}`)).status).toBe(200)
  expect(removed).toBeLessThan(50)
  await Promise.all(many)
})

it('an account from an archive takes no more room than a profile', async () => {
  // Packs a `meta.txt` with a name, then the given files, all with the same text. With `store` the
  // entries are packed uncompressed.
  const archiveOf = async (names: string[], text = 'x', store = true) => {
    const archive = new ZipArchive({ store })
    archive.append('name = "Trap"\n', { name: 'meta.txt' })
    for (const name of names) archive.append(text, { name })
    // Not awaited, because `buffer` has to read the archive while it is being written; waiting
    // first could stall once the stream is full.
    void archive.finalize()
    return buffer(archive) as Promise<Buffer<ArrayBuffer>>
  }
  // The path of the first entry is 1,900 folders deep and 3,801 characters long.
  const deep = await archiveOf([`${'a/'.repeat(1900)}b`, 'portrait.txt'])
  expect((await stranger.upload('authors/_import', 'deep.zip', deep)).status).toBe(200)
  const files = await everything()
  // The import succeeds, but the deep path is left out while the file directly in the folder
  // arrives once.
  expect(files.filter((file) => file.includes('a/a/'))).toEqual([])
  expect(files.filter((file) => file.endsWith('/portrait.txt'))).toHaveLength(1)

  // Three ways of being too much: 6,000 files, two records of about 150,000 characters each, and
  // one file of 10,000,000 spaces that is compressed, so the upload itself stays small.
  const many = await archiveOf(Array.from({ length: 6000 }, (_, n) => `${n}`))
  const records = await archiveOf(['a.meta.txt', 'b.meta.txt'], `caption = "${'a'.repeat(150_000)}"`)
  const empty = await archiveOf(['portrait.jpeg'], ' '.repeat(10_000_000), false)
  for (const archive of [many, records, empty])
    expect((await stranger.upload('authors/_import', 'many.zip', archive)).body.code).toBe(
      'imported_folder_not_valid',
    )
})

/**
 * Cheap to send and costly to draw: about 200,000 characters of rectangles, each 4,000 units wide
 * and high and blurred on its own. The filter reaches one width and height beyond each side, which
 * makes its area nine times that of the rectangle.
 */
function endlessDrawing() {
  const blur =
    '<filter id="b" x="-1" y="-1" width="3" height="3"><feGaussianBlur stdDeviation="300"/></filter>'
  const shapes = '<rect width="4000" height="4000" filter="url(#b)"/>'.repeat(4000)
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4000 4000">${blur}${shapes}</svg>`
}

it('a drawing that never ends hides no list and keeps no project', async () => {
  const title = fresh('Drawing')
  const { body } = await admin.post(`${space}/projects/_create`, { title, $status: 'public' })
  const drawing = `${space}/projects/${body.new_folder_slug}`
  // Not awaited, since the answer waits for the picture. The next line sees the file listed long
  // before that.
  const upload = admin.upload(`${drawing}/_upload`, 'endless.svg', endlessDrawing())
  await expect.poll(async () => (await admin.get(drawing)).body.$files.length).toBe(1)
  await admin.patch(drawing, { $preview: 'endless.svg.meta.txt' })
  // The list of projects has to win the race. If the upload came first, `first` would hold its
  // answer and the expectation on the list would fail.
  const first = await Promise.race([admin.get(`${space}/projects`), upload])
  expect(first.body).toContainEqual(expect.objectContaining({ title }))
  // it ends with its project, and so does the upload that waits for it
  expect((await admin.delete(drawing)).body).toEqual({ status: 'ok' })
  await upload
})

it('whoever still waits for a picture does not hear that its project went where they may not look', async () => {
  const make = async (type: string, fields: object) => {
    const { body } = await admin.post(`${type}/_create`, { title: fresh('Walk'), ...fields })
    return `${type}/${body.new_folder_slug}`
  }
  // Everybody may contribute, which is what lets the stranger upload here.
  const walk = await make(`${space}/projects`, { $status: 'public', $contributors: 'everyone' })
  const hidden = await make('spaces', { $status: 'private' })
  const upload = stranger.upload(`${walk}/_upload`, 'endless.svg', endlessDrawing())
  await expect.poll(async () => (await admin.get(walk)).body.$files.length).toBe(1)
  const move = { path_to_destination_type: `${hidden}/projects`, remove_source: true }
  const moved = await admin.post(`${walk}/_copy`, move)
  // The answer keeps the old path, although the file has moved by now: the new one would give away
  // a private space.
  expect((await upload).body.uploaded_meta.$path).toBe(`${walk}/endless.svg.meta.txt`)
  await admin.delete(moved.body.copy_folder_path)
})

it('no file that somebody adds to the place takes the address of a page', async () => {
  const read = async (address: string) => (await fetch(`${server.url}/${address}`)).text()
  for (const address of ['reset-password', 'robots.txt']) {
    const { body } = await admin.upload('_upload', address, 'a trap')
    // Proves that the file was stored under the very name of the address and not under another
    // one, so the name is really taken twice.
    expect(body.uploaded_meta.$media_filename).toBe(address)
    expect(await read(address)).not.toContain('a trap')
  }
})

it('with an instance password nothing opens without it', async () => {
  await admin.patch('', { general_password: 'sésame' })
  const ask = async (credentials: Parameters<typeof visitor>[1], path = '_authCheck') =>
    (await visitor(server.url, credentials).get(path)).body.code
  expect(await ask(undefined)).toBe('no_headers_with_general_password_submitted')
  expect(await ask('nonsense')).toBe('invalid_authorization_header')
  expect(await ask({ general_password: '' })).toBe('no_general_password_submitted')
  expect(await ask({ general_password: 'guess' })).toBe('submitted_general_password_is_wrong')
  // The password is written with a JSON escape, which keeps the header plain ASCII and becomes `é`
  // when it is parsed.
  expect(await ask('{"general_password":"s\\u00e9same"}')).toBe('success')

  // the login comes before the password, and doesn't stand in for it
  expect(await ask(admin.credentials, '_tokenCheck')).toBe('success')
  // The answer is the same for known addresses and for one that leads nowhere, even to a logged-in
  // administrator, so it doesn't tell which of them exist.
  for (const route of ['', 'spaces', '_logs', '_storagePath', '_users', 'a/b/c/d/e/f/g'])
    expect(await ask(admin.credentials, route), route).toBe('no_general_password_submitted')
  // A public link gets as far as its own check without the password: the answer is about the
  // folder.
  expect(await ask(undefined, `${space}/_public`)).toBe('folder_not_public')
})

it('a place whose password somebody guesses stays open for everybody else', async () => {
  const forwarded = (address: string, credentials: object) =>
    fetch(`${server.url}/_api2/_authCheck`, {
      headers: { 'x-forwarded-for': address, authorization: JSON.stringify(credentials) },
    }).then(async (answer) => ((await answer.json()) as { code: string }).code)
  const general_password = 'sésame'
  // Both addresses begin with the same 56 bits: three equal groups, then `0002` and `00ff`, whose
  // upper bytes are both zero. `0102` further down differs in that byte and so belongs to another
  // network.
  const [home, neighbour] = ['2001:db8:1:2::a', '2001:db8:1:ff:ffff::b']
  // Has to come before the guesses: this session is known from then on as one that had the right
  // password.
  expect(await forwarded(home, { general_password, sessionID: 'a tablet' })).toBe('success')

  const guesses = Array.from({ length: 300 }, (_, pin) => forwarded(home, { general_password: `${pin}` }))
  // More than 200 of the 300 guesses are turned away as too many, so fewer than 100 can have been
  // compared at all.
  expect((await Promise.all(guesses)).filter((code) => code === 'too_many_guesses').length).toBeGreaterThan(
    200,
  )
  // The right password doesn't help the neighbour, who shares the limit with `home`. Another
  // network, the session known from before and a logged-in account get through.
  expect(await forwarded(neighbour, { general_password })).toBe('too_many_guesses')
  expect(await forwarded('2001:db8:1:102::a', { general_password })).toBe('success')
  expect(await forwarded(home, { general_password, sessionID: 'a tablet' })).toBe('success')
  expect(await forwarded(home, { general_password, ...admin.credentials })).toBe('success')
  // The limit wears off by itself; the right password is tried again until it does, for 20 seconds
  // at most.
  await expect.poll(() => forwarded(home, { general_password }), { timeout: 20_000 }).toBe('success')
})

it('an unknown address shows the page, any other request a code', async () => {
  const open = visitor(server.url, { general_password: 'x' })
  expect((await fetch(`${server.url}/_api2/a/b/c/d.e/f`)).status).toBe(401)
  // The password given here isn't the one of the instance, and the answer is still `not_found`.
  expect((await open.post('a/b/c/d/e/f/g')).body).toEqual({ code: 'not_found' })
  // Looks for four numbers with dots between them, the form of an IPv4 address.
  expect(await (await fetch(`${server.url}/_perf`)).text()).not.toMatch(/\d+\.\d+\.\d+\.\d+/)
})

it('hundreds of headers are refused, since each window keeps its own', async () => {
  const ask = async (count: number) => {
    const headers = Object.fromEntries(Array.from({ length: count }, (_, n) => [`x-${n}`, '1']))
    return (await fetch(server.url, { headers })).status
  }
  // 431 is the HTTP status for header fields that are too large. The limit lies somewhere between
  // the two counts, so an ordinary request stays well below it.
  expect([await ask(60), await ask(300)]).toEqual([200, 431])
})
