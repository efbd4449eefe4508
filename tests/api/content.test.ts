/*
 * Takes folders and files through their whole life on a running server: made, changed, covered,
 * copied, remixed, binned, restored and imported. All tests share one server and one admin, while
 * each gets a new space with one project in it, so that counts and bins start from a known state.
 * Most tests compare two or three views of one action: the answer, what a later read returns, and
 * the notices a listener hears. Notices are taken in order with next, so those of the preparations
 * have to be taken out before the ones under test. What the server may finish after its answer,
 * such as histories, counts and links to remixes, is polled.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { fresh, listener, login, signUp, visitor, type Visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
let admin: Visitor
/**
 * Paths, not titles, set anew before each test.
 */
let space: string
let project: string

beforeAll(async () => {
  server = await startTestServer()
  admin = await login(server.url)
})
afterAll(() => server.stop())

// The random number keeps the titles of spaces apart, since a title already taken is refused.
beforeEach(async () => {
  space = await make('spaces', `space ${Math.random()}`)
  project = await make(`${space}/projects`, 'Robots')
})

/**
 * Creates as admin and returns the path with the slug the server chose, which can differ from the
 * title: Robots ends up under projects/robots.
 */
async function make(type: string, title: string, fields: object = {}) {
  const { body } = await admin.post(`${type}/_create`, {
    title,
    requested_slug: title,
    $status: 'public',
    ...fields,
  })
  return `${type}/${body.new_folder_slug}`
}

describe('folders', () => {
  it('with a damaged record are removed by whoever administers the place around them', async () => {
    const mia = await signUp(server.url, 'mia')
    const $admins = [mia.credentials.token_path]
    // Mia administers this folder and nothing around it, so her rights stand or fall with its
    // record.
    const path = await make(`${space}/projects`, 'Broken', { $admins, $status: 'private' })
    const record = join(server.content, path, 'meta.txt')
    // Kept as raw bytes, to be put back unaltered once the folder is in the bin.
    const backup = await readFile(record)
    await writeFile(record, '')
    // With the record empty nothing names mia as admin any more, while the admin's rights come
    // from further up.
    expect((await mia.delete(path)).status).toBe(403)
    expect((await admin.delete(path)).body).toEqual({ status: 'ok' })
    const bin = `${space}/projects/_bin`
    // The bin lists the folder in spite of its damage, but does not let it out until the record
    // can be read.
    const { items } = (await admin.get(bin)).body
    expect(items).toMatchObject([{ $path: `${bin}/broken`, $cant_be_read: 'record_is_damaged' }])
    expect((await admin.post(`${bin}/broken/_restore`)).body.code).toBe('record_is_damaged')

    // The folder has moved, so its record is mended in the bin. Its old path and mia's rights then
    // come back with it.
    await writeFile(join(server.content, bin, 'broken/meta.txt'), backup)
    expect((await admin.post(`${bin}/broken/_restore`)).body).toEqual({ restored_folder_path: path })
    expect((await mia.get(path)).body.title).toBe('Broken')
  })

  it('are created, changed and removed before everybody’s eyes', async () => {
    // the one that is there is counted once its maker has their answer
    await expect.poll(async () => (await admin.get(space)).body.$folders_count).toBe(1)
    // Listens to both places, because a new folder concerns the list it joins and the space that
    // counts it.
    const window = await listener(server.url, [space, `${space}/projects`])
    const path = await make(`${space}/projects`, 'Masks')
    // The count is 2 because Robots is there from the start.
    expect(await window.next(2)).toMatchObject([
      { name: 'folderCreated', notice: { path_to_folder: path, meta: { title: 'Masks', $path: path } } },
      { name: 'folderUpdated', notice: { path_to_folder: space, changed_data: { $folders_count: 2 } } },
    ])

    const { body } = await admin.patch(path, { title: 'More masks', $password: 'x', unknown: 1 })
    // The password comes back only as a mark that there is one, never as its value.
    expect(body).toMatchObject({
      status: 'ok',
      path_to_folder: path,
      changed_data: { title: 'More masks', $password: '_active' },
    })
    const [updated] = await window.next(1)
    // Listeners get the very data of the answer, so the password is masked for them too.
    expect(updated!.notice.changed_data).toEqual(body.changed_data)

    await admin.delete(path)
    // The removal is followed by an update, as the space counts its folders again.
    expect((await window.next(2)).map(({ name }) => name)).toEqual(['folderRemoved', 'folderUpdated'])
    expect((await admin.get(`${space}/projects`)).body).toHaveLength(1)
    expect((await admin.get(path)).status).toBe(404)
    window.close()
  })

  it('wear the cover they are given, until it is taken away', async () => {
    const square = { width: 60, height: 60, channels: 3, background: 'red' } as const
    const picture = await sharp({ create: square }).png().toBuffer()
    const window = await listener(server.url, [`${space}/projects`])
    await admin.upload(`${project}/_upload`, 'mask.png', picture as Buffer<ArrayBuffer>)
    // Takes out the notice caused by the upload, which would otherwise be mistaken for that of the
    // first cover.
    await window.next(1)
    const change = async (body: object) => (await admin.patch(`${project}?cover`, body)).body.changed_data
    const form = new FormData()
    form.append('file', new Blob([picture as Buffer<ArrayBuffer>]), 'cover.png')

    // A cover can be chosen from the files of the folder or sent along as a new one.
    for (const given of [{ path_to_meta: `${project}/mask.png.meta.txt` }, form]) {
      const { $cover } = await change(given)
      expect($cover).toMatchObject({ 640: expect.stringContaining('640') })
      expect((await window.next(1))[0]!.notice.changed_data.$cover).toEqual($cover)
    }
    // A change that does not mention the cover leaves it in place, even at this address.
    expect(await change({ title: 'Masks' })).toMatchObject({ title: 'Masks' })
    expect((await admin.get(project)).body).toHaveProperty('$cover')
    // An empty path takes the cover away: the answer says false, and later reads lack the field
    // altogether.
    expect(await change({ path_to_meta: '' })).toMatchObject({ $cover: false })
    expect((await admin.get(project)).body).not.toHaveProperty('$cover')
    window.close()
  })

  it('refuse a change made from a state that somebody replaced since', async () => {
    const text = (await admin.upload(`${project}/_upload`, 'table.txt', '[]')).body.uploaded_meta.$path
    // One field of a folder and the content of a text, as both have to keep this rule.
    const cases: [path: string, field: string, before: unknown, theirs: unknown, mine: unknown][] = [
      [space, 'projects_pinned', [], ['a'], ['b']],
      [text, '$content', '[]', '[["a"]]', '[["b"]]'],
    ]
    for (const [path, field, before, theirs, mine] of cases) {
      // The third argument tells the server which value the sender had before them.
      const change = async (value: unknown, known: unknown) =>
        (await admin.patch(path, { [field]: value }, { [field]: known })).body
      // Both start from the same value and only one may win. Which one is left open, hence the
      // sorting.
      const both = await Promise.all([change(theirs, before), change(mine, before)])
      expect(both.map((body) => body.code ?? body.status).sort()).toEqual(['changed_meanwhile', 'ok'])

      // Whoever was refused reads the present value and tries again from there, which must go
      // through.
      const stored = (await admin.get(path)).body[field]
      expect((await change(mine, stored)).status).toBe('ok')
      expect((await admin.get(path)).body[field]).toEqual(mine)
    }
  })

  it('remember who changed what', async () => {
    await admin.patch(project, { title: 'Androids', $password: 'x' })
    await admin.patch(`${project}?cover`, { path_to_meta: '' })
    // The array has to match in length, so there are exactly four entries: one patch with two
    // fields makes two of them. That a password was changed is noted, but not which one it is.
    await expect
      .poll(async () => (await admin.get(`${project}/_history`)).body.entries)
      .toMatchObject([
        { event: 'created', fields: { title: 'Robots' }, author: 'authors/admin' },
        { field: 'title', value: 'Androids' },
        { field: '$password', value: null },
        { field: 'path_to_meta', value: '' },
      ])
  })

  it('bring their history along, and whose it is where instance admins say so', async () => {
    await admin.patch(project, { title: 'Androids' })
    const authorsOf = async (by: Visitor, path: string) =>
      (await by.get(`${path}/_history`)).body.entries.map(({ author }: { author: string }) => author)
    // Waits for both entries, the creation and the new title, so that the archive taken next
    // contains them.
    await expect.poll(() => authorsOf(admin, project)).toHaveLength(2)
    const { body: archive } = await admin.get(`${project}.zip`)

    const mia = await signUp(server.url, fresh('mia'))
    // Mia needs this to be allowed to import into the space at all.
    await admin.patch(space, { $contributors: [mia.credentials.token_path] })
    // The same archive is imported twice. Both entries survive each time, but their author is
    // believed only when an instance admin brings them; from mia they arrive with an empty one.
    for (const [by, author] of [
      [admin, 'authors/admin'],
      [mia, ''],
    ] as const) {
      const { body } = await by.upload(`${space}/projects/_import`, 'robots.zip', archive)
      expect(await authorsOf(admin, body.new_folder_meta.$path)).toEqual([author, author])
    }
  })

  it('are read several at once', async () => {
    const masks = await make(`${space}/projects`, 'Masks', { $status: 'private' })
    // One slug is doubled and one does not exist: the first must come back once, the second must
    // not spoil the rest.
    const folder_slugs = ['robots', 'masks', 'robots', 'none']
    const read = (by: Visitor) => by.post(`${space}/projects/_getfolders`, { folder_slugs })
    expect((await read(admin)).body).toMatchObject({
      folders: [{ $path: project, $files: [] }, { $path: masks }],
      failed: [{ folder_slug: 'none', code: 'ENOENT' }],
    })
    // Failures follow the order of the request, so the private folder comes before the missing
    // one.
    expect((await read(visitor(server.url))).body.failed[0]).toEqual({
      folder_slug: 'masks',
      code: 'folder_private',
    })
  })

  it('are copied, also into another space, and come back from the bin', async () => {
    await admin.upload(`${project}/_upload`, 'a.txt', 'hello')
    const copy = await admin.post(`${project}/_copy`, { new_meta: { title: 'Robots 2' } })
    // The slug is made from that of the source, not from the new title.
    expect(copy.body).toEqual({ copy_folder_path: `${project}-copy` })
    const other = await make('spaces', `other ${Math.random()}`)
    const moved = await admin.post(`${project}/_copy`, {
      path_to_destination_type: `${other}/projects`,
      is_copy_or_move: 'move',
    })
    expect((await admin.get(moved.body.copy_folder_path)).body.$files).toHaveLength(1)
    // The first copy already bears this title in the same place.
    expect((await admin.post(`${project}/_copy`, { new_meta: { title: 'Robots 2' } })).body).toEqual({
      code: 'unique_field_taken',
      err_infos: 'title',
    })

    // Opened only now, so that the copies made above are not heard.
    const window = await listener(server.url, [`${space}/projects`])
    // A slug given twice is removed once and must not turn up among the failures as well.
    const folder_slugs = ['robots', 'robots', 'none']
    expect((await admin.post(`${space}/projects/_removefolders`, { folder_slugs })).body).toMatchObject({
      success: ['robots'],
      failed: [{ folder_slug: 'none' }],
    })
    expect((await admin.get(`${space}/projects/_bin`)).body.items).toHaveLength(1)
    const restored = await admin.post(`${space}/projects/_bin/robots/_restore`)
    expect(restored.body).toEqual({ restored_folder_path: project })
    // Coming back from the bin is told as a creation, so listeners need no notice of a special
    // kind.
    expect((await window.next(2)).map(({ name }) => name)).toEqual(['folderRemoved', 'folderCreated'])

    await admin.delete(project)
    // Removing from within the bin is final, which is why it is empty afterwards.
    expect((await admin.delete(`${space}/projects/_bin/robots`)).status).toBe(200)
    expect((await admin.get(`${space}/projects/_bin`)).body.items).toEqual([])
    window.close()
  })

  it('are remixed where their administrators allow it, by those who may create', async () => {
    const to = await make('spaces', `wall ${Math.random()}`, { $contributors: 'everyone' })
    // Always asked by a mere visitor, who may create on the wall because everyone contributes
    // there.
    const remix = (path_to_destination_type?: string) =>
      visitor(server.url).post(`${project}/_remix`, { path_to_destination_type })
    expect((await remix(`${to}/projects`)).body.code).toBe('source_folder_not_open_to_remix')
    await admin.patch(project, { $can_be_remixed: true })
    // The source now agrees, so the refusal is about the place where the remix would go.
    expect((await remix()).body.code).toBe('destination_folder_not_open_to_user_contribution')

    // Two at once, because both write to the same list in the source and neither may push out the
    // other.
    const remixes = await Promise.all([remix(`${to}/projects`), remix(`${to}/projects`)])
    const paths = remixes.map(({ body }) => body.remix_folder_path)
    expect((await admin.get(paths[0])).body.$is_remix_of).toBe(project)
    await expect
      .poll(async () => (await admin.get(project)).body.$list_of_remixes?.toSorted())
      .toEqual(paths.toSorted())
    // also by hundreds, who leave room for the words of its own people
    await admin.patch(project, { $list_of_remixes: Array(300).fill(`${to}/projects/${'x'.repeat(20)}`) })
    // Even with 300 links already there the newest has to be kept, and at the end.
    const latest = (await remix(`${to}/projects`)).body.remix_folder_path
    await expect.poll(async () => (await admin.get(project)).body.$list_of_remixes.at(-1)).toBe(latest)
    // These are 10 × 1000 = 10,000 characters, which must still find room beside the list.
    expect((await admin.patch(project, { description: 'Our trip. '.repeat(1000) })).status).toBe(200)
    await admin.patch(project, { $status: 'private' })
    // Being open to remixes does not help once the project is private.
    expect(await remix(`${to}/projects`)).toMatchObject({ status: 401, body: { code: 'folder_private' } })

    const closed = await make('spaces', `desk ${Math.random()}`, { $status: 'private' })
    // Public itself but inside a private space, so its remix on the open wall must not name where
    // it comes from.
    const diary = await make(`${closed}/projects`, 'diary', { $can_be_remixed: true })
    const shown = await admin.post(`${diary}/_remix`, { path_to_destination_type: `${to}/projects` })
    expect((await admin.get(shown.body.remix_folder_path)).body.$is_remix_of).toBe('')
  })
})

describe('files', () => {
  const names = (heard: { name: string }[]) => heard.map(({ name }) => name)

  it('are added, changed and removed before everybody’s eyes', async () => {
    const window = await listener(server.url, [project])
    const { body } = await admin.upload(`${project}/_upload`, 'Été à Paris.TXT', 'hello', {
      caption: 'Paris',
    })
    // Accents, spaces and capitals go from the name, while the extension keeps its case.
    expect(body).toMatchObject({
      meta_filename: 'ete-a-paris.TXT.meta.txt',
      uploaded_meta: { caption: 'Paris' },
    })
    // An upload is told twice, first as the file and then as the new count of its folder.
    const [created, counted] = await window.next(2)
    expect(created).toMatchObject({
      name: 'fileCreated',
      notice: { meta: { $path: body.uploaded_meta.$path } },
    })
    expect(counted).toMatchObject({
      notice: { changed_data: { $files_count: 1, $date_last_file: expect.anything() } },
    })

    const file = `${project}/${body.meta_filename}`
    const changed = await admin.patch(file, { caption: 'Rome' })
    expect(changed.body).toMatchObject({ path_to_meta: file, changed_data: { caption: 'Rome' } })
    expect(await window.next(1)).toMatchObject([{ name: 'fileUpdated', notice: { path_to_meta: file } }])

    await admin.delete(file)
    expect(names(await window.next(2))).toEqual(['fileRemoved', 'folderUpdated'])
    window.close()
  })

  it('keep the earlier versions of texts', async () => {
    await admin.upload(`${project}/_upload`, 'notes.md', 'one')
    const file = `${project}/notes.md.meta.txt`
    await admin.patch(file, { $content: 'two' })
    // Saving the same text again must not add a version, so a single one is found below.
    await admin.patch(file, { $content: 'two' })
    expect((await admin.get(file)).body).toMatchObject({ $content: 'two', $archives: [{ content: 'one' }] })
  })

  it('are removed together, copied and restored', async () => {
    const window = await listener(server.url, [project])
    for (const name of ['a.txt', 'b.txt', 'c.txt']) await admin.upload(`${project}/_upload`, name, name)
    // Three uploads with two notices each.
    await window.next(6)
    const meta_filenames = ['a.txt.meta.txt', 'b.txt.meta.txt', 'none.meta.txt']
    expect((await admin.post(`${project}/_removefiles`, { meta_filenames })).body).toMatchObject({
      success: ['a.txt.meta.txt', 'b.txt.meta.txt'],
      failed: [{ meta_filename: 'none.meta.txt' }],
    })
    // Two files removed together cause one notice for both and one for the folder, not a pair for
    // each.
    expect(names(await window.next(2))).toEqual(['filesRemoved', 'folderUpdated'])

    const copied = await admin.post(`${project}/c.txt.meta.txt/_copy`, { new_meta: { caption: 'again' } })
    // The name c.txt is taken, so the copy gets a number before its extension.
    expect(copied.body).toEqual({ meta_filename: 'c-1.txt.meta.txt' })
    const restored = await admin.post(`${project}/_bin/a.txt.meta.txt/_restore`)
    expect(restored.body).toEqual({ restored_file_path: 'a.txt.meta.txt' })
    expect((await admin.delete(`${project}/_bin/b.txt.meta.txt`)).status).toBe(200)
    expect((await admin.get(`${project}/_bin`)).body.items).toEqual([])
    // Two notices each for the copy and the restored file, and none for the one deleted from the
    // bin. They are sorted, as only their kinds matter here.
    expect(names(await window.next(4)).toSorted()).toEqual([
      'fileCreated',
      'fileCreated',
      'folderUpdated',
      'folderUpdated',
    ])
    // These are c, its copy and a, which came back.
    expect((await admin.get(project)).body).toMatchObject({ $files_count: 3 })
    window.close()
  })

  it('larger than the instance allows are refused with its limit', async () => {
    await admin.patch('', { upload_max_file_size_in_mo: 1 })
    const upload = (size: number) => admin.upload(`${project}/_upload`, 'big.bin', Buffer.alloc(size))
    // The limit itself still passes: 1 stands for 1024 × 1024 = 1,048,576 bytes, and one byte more
    // is refused.
    expect((await upload(1_048_576)).status).toBe(200)
    expect(await upload(1_048_577)).toMatchObject({
      status: 500,
      body: { code: 'file_size_limit_exceeded', err_infos: { upload_max_file_size_in_mo: 1 } },
    })
    // The limit holds for the whole instance, which the tests share.
    await admin.patch('', { upload_max_file_size_in_mo: null })
  })
})
