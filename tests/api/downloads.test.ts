/*
 * Downloads folders, types and chosen files as archives, unpacks them in memory and compares names
 * and contents, also after an import and while others are changing the folder. It works on a
 * project that the test server has from its start, to which a password and some telling files are
 * added. The tests depend on their order: the second renames the folder that the first imported,
 * and the last takes rights away from everyone but the admin.
 */
import { fromBufferPromise } from 'yauzl'
import { rename } from 'node:fs/promises'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { login, visitor, type Visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
let admin: Visitor
const space = 'spaces/espace-de-test'
const project = `${space}/projects/le-ciel-par-la-fenetre`

beforeAll(async () => {
  server = await startTestServer()
  admin = await login(server.url)
  // Set so that its absence from the archive can be checked.
  await admin.patch(project, { $password: 'x' })
  await admin.upload(`${project}/_upload`, 'a.txt', 'hello')
  // Names that resemble that of a record, holding a line that is left out of real records. These
  // are ordinary files and have to come through untouched.
  for (const name of ['playmeta.txt', 'Meta (company).txt'])
    await admin.upload(`${project}/_upload`, name, '$password = sesame')
  // No file is sent along, which makes an item without media for the last test.
  await admin.post(`${project}/_upload`, { requested_slug: 'item' })
})
afterAll(() => server.stop())

/** From the names in an archive to what they hold. */
async function unpack({ body }: { body: Buffer }) {
  const files: Record<string, string> = {}
  const archive = await fromBufferPromise(body)
  for await (const entry of archive.eachEntry()) {
    // Method 0 means stored without compression.
    expect(entry.compressionMethod).toBe(0)
    files[entry.fileName] = await text(await archive.openReadStreamPromise(entry))
  }
  return files
}

it('a folder comes with everything in it, and can be imported', async () => {
  const answer = await admin.get(`${project}.zip`)
  expect(answer.headers.get('content-disposition')).toBe(
    'attachment; filename="tresk_v13_projects_le-ciel-par-la-fenetre.zip"',
  )
  const files = await unpack(answer)
  // Only a part is compared, since the project has files of its own besides these.
  expect(files).toMatchObject({
    'le-ciel-par-la-fenetre/a.txt': 'hello',
    'le-ciel-par-la-fenetre/playmeta.txt': '$password = sesame',
    'le-ciel-par-la-fenetre/meta-company.txt': '$password = sesame',
  })
  expect(files['le-ciel-par-la-fenetre/meta.txt']).toMatch(/^title = "Le ciel par la fenêtre"/)
  expect(files['le-ciel-par-la-fenetre/meta.txt']).not.toContain('$password')

  const { body } = await admin.upload(`${space}/projects/_import`, 'x.zip', answer.body)
  // The original is still there, so the import gets a numbered slug and a title that tells them
  // apart.
  expect(body.new_folder_meta).toMatchObject({
    $path: `${project}-1`,
    title: 'Import – Le ciel par la fenêtre',
  })
  expect((await admin.get(`${project}-1/a.txt.meta.txt`)).body.$content).toBe('hello')

  // The directory of a zip stands at its end, so without its last 100 bytes the archive cannot be
  // opened.
  const cut_off = answer.body.subarray(0, -100)
  const refusal = await admin.upload(`${space}/projects/_import`, 'x.zip', cut_off)
  expect(refusal.body.code).toBe('imported_folder_not_valid')
})

it('so does one that somebody has named by hand', async () => {
  // Done on the disk, as the server would not choose such a slug itself.
  await rename(path.join(server.content, `${project}-1`), path.join(server.content, space, 'projects/空 ☀'))
  const { body, headers } = await admin.get(`${space}/projects/${encodeURIComponent('空 ☀')}.zip`)
  // In the header each of the two signs becomes an underscore, while the space stays. Inside the
  // archive the real name is kept.
  expect(headers.get('content-disposition')).toBe('attachment; filename="tresk_v13_projects__ _.zip"')
  // Given as an array because a plain string would be split at the dot.
  expect(await unpack({ body })).toHaveProperty(['空 ☀/a.txt'], 'hello')
})

it('a folder comes whole while a class adds and removes things in it', async () => {
  let is_over = false
  // The three loops start at once and run beside the downloads until the flag is set.
  const class_at_work = ['x', 'y', 'z'].map(async (name) => {
    while (!is_over) {
      const { body } = await admin.upload(`${project}/_upload`, `${name}.txt`, 'hello')
      await admin.delete(body.uploaded_meta.$path)
    }
  })
  try {
    for (let time = 0; time < 10; time++)
      expect(await unpack(await admin.get(`${project}.zip`))).toHaveProperty(['le-ciel-par-la-fenetre/a.txt'])
  } finally {
    // Set even when a download fails, or the loops would never end. Waiting for them keeps their
    // requests from outliving the test.
    is_over = true
    await Promise.all(class_at_work)
  }
})

it('a type comes with all its folders', async () => {
  const answer = await admin.get(`${space}/projects.zip`)
  expect(answer.headers.get('content-disposition')).toContain(
    'tresk_v13_type_spaces_espace-de-test_projects.zip',
  )
  expect(Object.keys(await unpack(answer))).toContain('le-ciel-par-la-fenetre/a.txt')
  // Neither files of the server's own nor a missing folder may be had by adding .zip.
  for (const path of ['journal.zip', 'events.zip', `${space}/projects/none.zip`])
    expect(await admin.get(path), path).toMatchObject({ status: 404, body: { code: 'not_found' } })
})

it('chosen media come without their fields', async () => {
  // The item made at the start, the one without a media file.
  const item = (await admin.get(project)).body.$files.find(
    ({ $media_filename }: { $media_filename?: string }) => !$media_filename,
  )
  const ask = (meta_filenames: unknown) => admin.post(`${project}/_downloadSources`, { meta_filenames })
  const names = ['a.txt.meta.txt', item.$path.split('/').at(-1), 'none.meta.txt']
  // Names without media and names that do not exist are passed over instead of failing the
  // request.
  expect(await unpack(await ask(names))).toEqual({ 'a.txt': 'hello' })
  expect((await ask([])).body.code).toBe('invalid_meta_filenames')
  // One name that leads out of the folder refuses the whole request, though the other is good.
  expect((await ask(['a.txt.meta.txt', '../x'])).body.code).toBe('invalid_meta_filenames')
  expect((await ask(Array(101).fill('x'))).body.code).toBe('too_many_files')

  const reader = visitor(server.url)
  const read = () => reader.post(`${project}/_downloadSources`, { meta_filenames: names })
  // Leaves the admin alone with rights at all three levels, so what the visitor gets depends on
  // the status only.
  const closed = { $admins: ['authors/admin'], $contributors: [] }
  for (const path of ['', space, project]) await admin.patch(path, closed)
  await admin.patch(project, { $status: 'public' })
  expect(await unpack(await read())).toEqual({ 'a.txt': 'hello' })
  await admin.patch(project, { $status: 'private' })
  expect((await read()).body.code).toBe('folder_private')
})
