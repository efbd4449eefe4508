/*
 * Builds private folders full of marked text on a running server, then checks that outsiders can
 * neither read nor alter them, and that lists, notices, archives and remixes do not give them
 * away. The first test reads the table of routes from the server's source, turns its patterns into
 * real addresses and asks each of them as a visitor and as a signed-up member. Two words carry the
 * proof: SECRET must not come out in an answer, and MINE must not get into a stored text. The
 * other tests follow one leak each, through lists and their live notices, through links from a
 * project to its remixes, and through what a remix brings along. They share one server, so each
 * makes folders under names of its own.
 */
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { listener, login, signUp, visitor, type Visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
// Vitest runs a function returned from beforeAll as a teardown, so void keeps the hook from
// returning anything.
beforeAll(async () => void (server = await startTestServer()))
afterAll(() => server.stop())

const project = 'spaces/s/projects/p'

/** What each part of a pattern in the table of routes may stand for. */
const places: Record<string, string[]> = {
  FIRST_FOLDER: ['spaces/s', 'chats/t', 'authors/admin'],
  FOLDER: ['spaces/s', project, `${project}/notes_todo/n`, 'chats/t'],
  TYPE: ['spaces/s/projects', `${project}/notes_todo`],
  FILE: ['secret.txt.meta.txt'],
  BINNED: ['gone'],
  NAME: ['x'],
}

/** Whatever a route may take. */
const body = {
  ...{ title: 'MINE', caption: 'MINE', $content: 'MINE', $password: 'MINE', $admins: 'everyone' },
  ...{ folder_slugs: ['p', 'n'], meta_filenames: ['secret.txt.meta.txt'], recipe: 'webpage' },
  ...{ path_to_destination_folder: 'spaces/mine', remove_source: true },
}

/**
 * The methods are named as on a Visitor, because the first test looks them up there by this name.
 */
interface Route {
  method: 'get' | 'post' | 'patch' | 'delete'
  address: string
}

/**
 * Works on the source text of the table, so it depends on its layout: a route counts only if its
 * line starts with exactly two spaces and its pattern is in single quotes on that same line.
 */
async function routes(): Promise<Route[]> {
  const table = await readFile(path.resolve(import.meta.dirname, '../../server/api/routes.ts'), 'utf8')
  return [...table.matchAll(/^ {2}(get|post|patch|remove)\('(.*?)'/gm)].flatMap(([, kind, pattern]) => {
    // Starts with the pattern alone and multiplies it for each part it contains: one with FOLDER
    // and NAME ends as 4 × 1 = 4 addresses. FIRST_FOLDER has to stand before FOLDER in the places,
    // because replace takes the first match even inside a longer word; the word boundaries only
    // keep FOLDER from being found in FIRST_FOLDER.
    let addresses = [pattern!]
    for (const [part, names] of Object.entries(places))
      addresses = addresses.flatMap((address) =>
        new RegExp(`\\b${part}\\b`).test(address)
          ? names.map((name) => address.replace(part, name))
          : address,
      )
    // The table says remove where a Visitor has delete.
    const method = (kind === 'remove' ? 'delete' : kind) as Route['method']
    return addresses.map((address) => ({ method, address }))
  })
}

/** All files but those in which the server notes by itself what has happened. */
async function stored() {
  // Sorted because readdir promises no order, and two of these lists are compared as they are.
  const names = (await readdir(server.content, { recursive: true })).sort()
  // The caret binds only the first group: journal, tokens and thumbs count at the start of a path,
  // meta_archive anywhere in it.
  return names.filter((name) => !/^(journal|tokens|thumbs)|meta_archive/.test(name))
}

it('no route shows or changes what is private to those whom it shuts out', async () => {
  const admin = await login(server.url)
  const member = await signUp(server.url, 'mia')
  const $admins = [member.credentials.token_path]
  // The fields come last, so they can override the public status.
  const make = (type: string, requested_slug: string, fields = {}) =>
    admin.post(`${type}/_create`, { title: requested_slug, requested_slug, $status: 'public', ...fields })
  // The body sent to each route names this space as destination. As the member administers it, the
  // destination gives no reason to refuse them.
  await make('spaces', 'mine', { $admins })
  await make('spaces', 's', { $status: 'private' })
  // Public and open to remixes by itself, so only the private space around it shuts people out.
  // The same holds for the note made below.
  await make('spaces/s/projects', 'p', { $can_be_remixed: true })
  await make('chats', 't', { $status: 'private' })
  await make(`${project}/notes_todo`, 'n')
  // Gives every folder the file that FILE stands for and one that goes to the bin, where BINNED
  // finds it.
  for (const folder of places.FOLDER!)
    for (const name of ['gone', 'secret']) await admin.upload(`${folder}/_upload`, `${name}.txt`, 'SECRET')
  for (const folder of places.FOLDER!) await admin.delete(`${folder}/gone.txt.meta.txt`)
  // Bins a folder of each type too, so that the bins of types also hold something to give away.
  for (const type of places.TYPE!) {
    await make(type, 'gone', { description: 'SECRET' })
    await admin.delete(`${type}/gone`)
  }
  // The empty address is the instance itself, so its settings are covered as well.
  await admin.patch('', { signup_password: 'SECRET' })

  // Must follow all the preparations, or their own files would look like changes made by the
  // routes.
  const before = await stored()
  const asked = await routes()
  // Without this, a new layout of the table could leave nothing to ask and the test would still
  // pass.
  expect(asked.length).toBeGreaterThan(100)
  const ask = async (person: Visitor, { method, address }: Route) => {
    // The method is called apart from its person, so it cannot rely on this.
    const send: Visitor['post'] = person[method]
    const { status, body: answer } = await send(address, body)
    // Archives arrive as buffers. Their entries are not compressed, so SECRET would be legible in
    // them.
    const told = Buffer.isBuffer(answer) ? answer.toString() : JSON.stringify(answer)
    // medias open by their address, and so do texts, but no messages
    const is_open = method === 'get' && /^spaces.*\/secret/.test(address)
    // The status only serves the message: a route may answer as it likes, as long as it tells
    // nothing.
    expect(told.includes('SECRET') && !is_open, `${status} ${method} ${address}`).toBe(false)
  }
  for (const person of [visitor(server.url), member])
    await Promise.all(asked.map((route) => ask(person, route)))
  expect(await stored()).toEqual(before)
  // The names were just found unchanged, so the earlier list still covers every text there is.
  for (const name of before.filter((name) => name.endsWith('.txt')))
    expect(await readFile(path.join(server.content, name), 'utf8'), name).not.toContain('MINE')
})

it('tells nobody in a list what is in a private folder', async () => {
  const admin = await login(server.url)
  const make = (type: string, requested_slug: string, fields = {}) =>
    admin.post(`${type}/_create`, { title: requested_slug, requested_slug, ...fields })
  await make('spaces', 'open', { $status: 'public' })
  // The word sought at the end is put into a field here, and below into a file name and two more
  // fields.
  await make('spaces/open/projects', 'diary', { $status: 'private', publications_pinned: ['secret'] })
  const lists = ['spaces', 'spaces/open/projects']
  // Opened before the changes, since it is their notices that are examined.
  const window = await listener(server.url, lists)
  await admin.upload('spaces/open/projects/diary/_upload', 'secret.txt', 'Words')
  const $preview = 'secret.txt.meta.txt'
  await admin.patch('spaces/open/projects/diary', { downloadable_files: [$preview], $preview })
  await admin.post('spaces/open/projects/diary/_copy', { new_meta: { title: 'Copy' } })
  const heard = await window.next(3)
  window.close()
  expect(heard.map(({ name }) => name)).toContain('folderCreated')
  const read = await Promise.all(lists.map(async (list) => (await visitor(server.url).get(list)).body))
  // The private folder and its copy are still listed; only what they hold is kept back.
  expect(read[1]).toHaveLength(2)
  expect(JSON.stringify([heard, read])).not.toContain('secret')
})

it('leads nobody from a project to its remix in a place that has closed since', async () => {
  const [admin, mia] = [await login(server.url), await signUp(server.url, 'mia')]
  const made = { $status: 'public', $can_be_remixed: true }
  for (const space of ['kits', 'class'])
    await admin.post('spaces/_create', { title: space, requested_slug: space, ...made })
  // Everyone administers the kit, which lets mia change it below and still not learn of the closed
  // space.
  const for_all = { title: 'Kit', requested_slug: 'kit', $admins: 'everyone', ...made }
  await admin.post('spaces/kits/projects/_create', for_all)
  const kit = 'spaces/kits/projects/kit'
  const to = { path_to_destination_type: 'spaces/class/projects', new_meta: { title: 'Ours' } }
  const { remix_folder_path } = (await admin.post(`${kit}/_remix`, to)).body
  // Polled, as the source may get its link only after the remix has been answered.
  await expect.poll(async () => (await admin.get(kit)).body.$list_of_remixes).toEqual([remix_folder_path])
  expect((await admin.get(remix_folder_path)).body.$is_remix_of).toBe(kit)
  await admin.patch('spaces/class', { $status: 'private' })
  expect((await mia.patch(kit, { $contributors: [mia.credentials.token_path] })).status).toBe(200)
  for (const address of [kit, `${kit}/_public`, 'spaces/kits/projects'])
    for (const person of [visitor(server.url), mia])
      expect(JSON.stringify((await person.get(address)).body), address).not.toContain('spaces/class')
  const archive = String((await mia.get(`${kit}.zip`)).body)
  // Shows that the archive can be read as text, without which the next check would prove nothing.
  expect(archive).toContain('title = "Kit"')
  expect(archive).not.toContain('spaces/class')
  const window = await listener(server.url, [kit, 'spaces/kits/projects'])
  const { body } = await admin.post(`${kit}/_remix`)
  // The brackets matter: the list sent out holds the new remix alone, without the earlier one in
  // the closed space.
  await expect
    .poll(() => JSON.stringify(window.heard))
    .toContain(`"$list_of_remixes":["${body.remix_folder_path}"]`)
  window.close()
})

it('brings into a remix what its maker finds in the source, which may be one whose address they were given', async () => {
  const [admin, mia] = [await login(server.url), await signUp(server.url, 'mia')]
  const make = (type: string, requested_slug: string, fields = {}) =>
    admin.post(`${type}/_create`, { title: requested_slug, requested_slug, $status: 'public', ...fields })
  await make('spaces', 'kit')
  await make('spaces', 'hers', { $contributors: [mia.credentials.token_path] })
  // Mia has no role in the source, and its being invisible does not stop her from remixing it by
  // its address.
  await make('spaces/kit/projects', 'source', { $can_be_remixed: true, $status: 'invisible' })
  // private ones were called invisible in former years
  for (const $status of ['public', 'invisible', 'private'])
    await make('spaces/kit/projects/source/publications', $status, { $status })
  const to = { path_to_destination_type: 'spaces/hers/projects' }
  const { body } = await mia.post('spaces/kit/projects/source/_remix', to)
  // Read as admin, so that publications wrongly brought along would show up. Each has its status
  // for a title.
  const found = (await admin.get(`${body.remix_folder_path}/publications`)).body
  expect(found.map(({ title }: { title: string }) => title)).toEqual(['public'])
})
