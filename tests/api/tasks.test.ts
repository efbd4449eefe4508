/*
 * Runs export tasks on a real server and checks what becomes of them: the files they leave, the
 * notices sent over the socket, the refusals and the contents of an archive. Most tests go through
 * `run`, which posts a request, gathers notices until the task is over and sorts them by name. One
 * server, project and publication serve the whole suite, so order matters: files and rights left
 * by one test are still there in the next, and the archive test expects the picture that the
 * contributor's test made.
 */
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { fromBufferPromise } from 'yauzl'
import { buffer } from 'node:stream/consumers'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { Fields } from '../../common/records.ts'
import { listener, login, signUp, type Visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
let admin: Visitor
const project = 'spaces/espace-de-test/projects/le-ciel-par-la-fenetre'
/**
 * Known only once `beforeAll` has run, since the server answers with the slug. Read it inside a
 * test, not while the tests are being declared.
 */
let publication: string

/**
 * One flat colour per picture, so that a file can be recognised by its pixels after it has been
 * renamed.
 */
const picture = (background: string) =>
  sharp({ create: { width: 60, height: 40, channels: 3, background } })
    .png()
    .toBuffer()

beforeAll(async () => {
  server = await startTestServer()
  admin = await login(server.url)
  const { body } = await admin.post(`${project}/publications/_create`, {
    title: 'Our book',
    requested_slug: 'book',
  })
  publication = `${project}/publications/${body.new_folder_slug}`
  await admin.upload(`${project}/_upload`, 'mask.png', await picture('red'))
  await admin.upload(`${project}/_upload`, 'map.png', await picture('green'))
  await admin.upload(`${publication}/_upload`, 'own.png', await picture('blue'))
})
afterAll(() => server.stop())

/** Starts a task and gives what its followers heard until its end, or until the `last` notice that follows it. */
async function run(visitor: Visitor, address: string, instructions: Fields, last = 'taskEnded') {
  // Opened before the request, so that early notices about the two folders are heard. It listens
  // as the admin even when a guest starts the task.
  const followers = await listener(server.url, [project, publication], admin.credentials)
  const { status, body } = await visitor.post(address, instructions)
  expect(status).toBe(200)
  // The room's name contains the id of the task, so it can be joined only after the answer.
  followers.socket.emit('joinRoom', { room: `task_${body.task_id}` })
  const isOver = () => {
    const names = followers.heard.map(({ name }) => name)
    // With `last` as 'folderUpdated', [folderUpdated, taskEnded] is not over yet (0 >= 1 fails),
    // but one more folderUpdated makes it 2 >= 1. Without the first condition an empty list would
    // pass, as -1 >= -1.
    return names.includes('taskEnded') && names.lastIndexOf(last) >= names.indexOf('taskEnded')
  }
  await vi.waitUntil(isOver, { timeout: 60_000 })
  const heard = await followers.next()
  followers.close()
  const find = (wanted: string) => heard.filter(({ name }) => name === wanted).map(({ notice }) => notice)
  return { ended: find('taskEnded'), created: find('fileCreated'), updated: find('folderUpdated') }
}

const optimized = { recipe: 'optimize_media', base_media_path: `/${project}/mask.png` }

it('a result arrives in its folder, for those who follow the task and for everybody who shows the folder', async () => {
  const { ended, created, updated } = await run(
    admin,
    `${project}/mask.png.meta.txt/_optimize`,
    optimized,
    'folderUpdated',
  )
  // The result is named after the recipe, not after mask.png.
  const $path = `${project}/optimize_media.jpeg.meta.txt`
  expect(ended).toEqual([
    expect.objectContaining({ event: 'completed', message: { file: expect.objectContaining({ $path }) } }),
  ])
  expect(created).toEqual([{ path_to_folder: project, meta: expect.objectContaining({ $path }) }])
  expect(updated.at(-1)).toMatchObject({
    path_to_folder: project,
    changed_data: { $files_count: expect.any(Number) },
  })

  const journal = path.join(server.content, 'journal')
  const log = await readFile(path.join(journal, (await readdir(journal))[0]!), 'utf8')
  const lines = log.split('\n').filter((line) => line.includes('"export"'))
  // Holds because no earlier test exports anything; one placed before this could add outcomes to
  // the same journal.
  expect(lines.map((line) => JSON.parse(line).details.outcome)).toEqual(['started', 'success'])
})

it('a task that fails says so once', async () => {
  // An unknown recipe is still accepted with 200, which `run` insists on, and fails only as a
  // task.
  const { ended, created } = await run(admin, `${publication}/_export`, { recipe: 'what' })
  expect(ended).toEqual([
    expect.objectContaining({ event: 'failed', message: { info: 'recipe_handling_missing' } }),
  ])
  expect(created).toEqual([])
})

it('nobody has millions of pages printed, which would hold up everybody while they are counted', async () => {
  // A list of 1,000,001 page numbers in 2,000,001 characters. The request itself is refused, so
  // there is no task to follow and `run` is not used.
  const wish = { recipe: 'pdf', page: '1,'.repeat(1_000_000) + '1' }
  expect(await admin.post(`${publication}/_export`, wish)).toMatchObject({ status: 413 })
})

it('contributors have media optimised and nothing else, where they may contribute', async () => {
  const guest = await signUp(server.url, 'guest')
  await admin.patch(project, { $admins: ['authors/admin'], $contributors: ['authors/admin'] })
  // The guest may contribute to the publication but not to the project around it, which is why a
  // result meant for the parent folder is refused below.
  await admin.patch(publication, { $admins: ['authors/admin'], $contributors: ['authors/guest'] })
  const address = `${publication}/own.png.meta.txt/_optimize`
  const elsewhere = { ...optimized, export_to_parent_folder: true }
  expect(await guest.post(address, elsewhere)).toMatchObject({ status: 403 })
  expect(await guest.post(`${publication}/_export`, optimized)).toMatchObject({ status: 403 })
  // The recipe asked for is 'webpage', yet the result is an optimised picture: this address does
  // not let the request choose another recipe.
  const { ended } = await run(guest, address, { ...optimized, recipe: 'webpage' })
  expect(ended[0].message.file.$path).toBe(`${publication}/optimize_media.jpeg.meta.txt`)
})

it('a publication becomes an archive that holds all it shows, each under a name of its own', async () => {
  // Yellow, under the same name as the red picture in the project, so that the two collide in the
  // archive.
  await admin.upload(`${publication}/_upload`, 'mask.png', await picture('yellow'))
  // The module points to pictures of the project. The second source, gone.png, was never uploaded
  // and must not keep the archive from being made.
  await admin.post(`${publication}/_upload`, {
    ...{ requested_slug: 'module', module_type: 'mosaic', map_base_media_filename: 'map.png.meta.txt' },
    source_medias: [
      { meta_filename_in_project: 'mask.png.meta.txt' },
      { meta_filename_in_project: 'gone.png.meta.txt' },
    ],
  })
  const wish = { recipe: 'webpage', export_to_parent_folder: true, suggested_file_name: 'Our book' }
  const { ended } = await run(admin, `${publication}/_export`, wish)
  expect(ended[0].message).toMatchObject({ file: { $path: `${project}/our-book.zip.meta.txt` } })

  const archive = await fromBufferPromise(await readFile(path.join(server.content, project, 'our-book.zip')))
  const found = new Map<string, Buffer>()
  for await (const entry of archive.eachEntry())
    found.set(entry.fileName, await buffer(await archive.openReadStreamPromise(entry)))
  const names = [...found.keys()]
  // Folder entries end in a slash and are left out. One of the two mask.png files has to become
  // mask-1.png; sorting keeps the order within the archive out of the comparison.
  expect(names.filter((name) => name.startsWith('medias/') && !name.endsWith('/')).sort()).toEqual([
    ...['map.png', 'mask-1.png', 'mask.png', 'optimize_media.jpeg', 'own.png'].map(
      (name) => `medias/${name}`,
    ),
  ])

  const page = found.get('index.html')!.toString()
  // The dot stops at the end of the line, so the page must hold the data as JSON on a single line
  // with nothing after it.
  const { $files } = JSON.parse(/folder_data = (.*)/.exec(page)![1]!)
  const module = $files.find(({ module_type }: Fields) => module_type)
  const own = $files.find(({ $path }: Fields) => $path === `${publication}/mask.png.meta.txt`)
  // Either mask may be the renamed one. What counts is that the name given in the page's data
  // leads to the right pixels.
  const colours = [module.source_medias[0]._media, own].map(async ({ $media_filename, $thumbs }) => {
    // The address of a thumbnail may carry a query, which the name of an entry in the archive does
    // not.
    expect(names).toContain(`thumbs/${$thumbs[220].split('?')[0]}`)
    const { dominant } = await sharp(found.get(`medias/${$media_filename}`)).stats()
    // Red has next to no green and yellow has nearly the full 255, so 128 tells them apart.
    return dominant.g > 128 ? 'yellow' : 'red'
  })
  expect(await Promise.all(colours)).toEqual(['red', 'yellow'])
  expect(page).toContain('"page_is_standalone_html":true')
  expect(page).not.toMatch(/superadmintoken=|<script[^>]+src=/)
})

it('a preview becomes the cover of its folder', async () => {
  const page = {
    recipe: 'png',
    page: 1,
    page_width: 400,
    page_height: 300,
    layout_mode: 'screen',
    make_preview: true,
  }
  const { ended, created, updated } = await run(
    admin,
    `${publication}/_generatePreview`,
    page,
    'folderUpdated',
  )
  expect(ended[0]).toMatchObject({ event: 'completed' })
  // The preview replaces the cover and is not added to the folder as a file.
  expect(created).toEqual([])
  expect(updated.at(-1).changed_data.$cover).toHaveProperty('640')
  const cover = await sharp(path.join(server.content, publication, 'meta_cover.jpeg')).metadata()
  // Twice the 400 by 300 asked for.
  expect([cover.width, cover.height]).toEqual([800, 600])
})
