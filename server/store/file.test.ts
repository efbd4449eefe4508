/*
 * Puts files through their whole life on a real content folder: import, reading, change, copy, bin
 * and return. The setup makes one space with one project, and the tests work mostly in that
 * project through paths relative to the content folder. Several write records straight to disk,
 * past the checks of the import, and then call forgetFile so that the next read meets what was
 * written. Slow or scarce things, such as thumbnails, film lengths and free disk room, are
 * replaced by mocks or by promises that the test settles itself. Where rights matter, an admit
 * callback that rejects stands for somebody who has lost them.
 */
import { once } from 'node:events'
import { writeFileSync, type StatsFs } from 'node:fs'
import disk, {
  access,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  rmdir,
  utimes,
  writeFile,
} from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { stringify } from 'smol-toml'
import { expect, test, vi } from 'vitest'
import { CodedError } from '#common/errors.ts'
import type { Fields, FileInfos } from '#common/records.ts'
import {
  addFileToFolder,
  copyFile,
  getArchives,
  aMoment,
  getFile,
  getFiles,
  getFilesBin,
  getFilesCount,
  importFile,
  lookAtFiles,
  removeBinFile,
  removeFile,
  restoreFileFromBin,
  takeBackCopy,
  updateFile,
} from './file.ts'
import { placeForLong, withLongTexts } from './disk/long-texts.ts'
import { workFor } from './disk/queues.ts'
import { embedder } from './files/embed.ts'
import type { Admit } from './files/place.ts'
import { createFolder, readDepartures, updateFolder } from './folder.ts'
import { appendUpdated, getEntries } from './history.ts'
import { mediaMaker } from './media-maker.ts'
import { alone, readMetaFile, toToml } from './meta-file.ts'
import { notices } from '../notices.ts'
import { forgetFile } from './records/forget.ts'
import { cache } from './records/memory.ts'
import { getPathToUserContent } from './paths.ts'
import { sent, upload } from './testing/content.ts'
import { useTestContent } from './testing/setup.ts'

const path_to_folder = 'spaces/s/projects/p'
const inFolder = (name: string) => `${path_to_folder}/${name}`
/**
 * Sorted, since readdir promises no order and the results are compared with whole arrays. The
 * parameter hides the path module within this line.
 */
const namesIn = async (path: string) => (await readdir(getPathToUserContent(path))).sort()
const textOf = (path: string) => readFile(getPathToUserContent(path), 'utf8')
const add = (name: string, content = 'x', fields?: object) =>
  importFile({ path_to_folder, req: upload(name, content, fields) })

// The space has to come first, as the project is made inside it.
useTestContent(async () => {
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 's' } })
  await createFolder({ path_to_type: 'spaces/s/projects', data: { requested_slug: 'p' } })
})

test('an upload becomes a media with its meta file', async () => {
  // The name shows what an import does to it: accents go, spaces become hyphens and the stem turns
  // to lower case, while the extension keeps its capitals. The empty $type has to give way to the
  // one found from the file, and the latitude of 0 has to survive although it is falsy.
  const { meta_filename, meta } = await add('Été à la MER.JPG', 'photo', {
    caption: 'Us',
    $type: '',
    $date_created: 1741856759981,
    $location: { latitude: 0, longitude: 3 },
    $password: 'p',
    other: 1,
  })
  expect(meta_filename).toBe('ete-a-la-mer.JPG.meta.txt')
  // The password itself is not given back, neither here nor by getFile; both answer with a marker
  // that there is one.
  expect(meta.$password).toBe('_active')
  const file = await getFile({ path_to_meta: inFolder(meta_filename) })
  expect(file).toMatchObject({
    $path: inFolder(meta_filename),
    $media_filename: 'ete-a-la-mer.JPG',
    $type: 'image',
    $status: 'private',
    $password: '_active',
    $date_created: new Date(1741856759981),
    $location: { latitude: 0, longitude: 3 },
    caption: 'Us',
  })
  // A field that the import doesn't know is dropped without an error.
  expect(file).not.toHaveProperty('other')
  expect(await textOf(inFolder('ete-a-la-mer.JPG'))).toBe('photo')
})

test('whoever is thrown out while their changes wait behind long records changes nothing more', async () => {
  // 5 characters 20,000 times make 100,000, long enough for the changes below to queue behind the
  // work that alone holds up.
  const caption = 'long '.repeat(20_000)
  const [changed, removed] = await Promise.all(
    ['a.txt', 'b.txt'].map((name) => add(name, 'ours', { caption })),
  )
  const before = await namesIn(path_to_folder)
  const waiting = Promise.withResolvers<void>()
  const others = alone(10_000_000, () => waiting.promise)
  let is_in = true
  const admit = async () => {
    if (!is_in) throw new CodedError('not_allowed')
  }
  const changes = [
    updateFile({ path_to_meta: inFolder(changed!.meta_filename), data: { $content: 'late' }, admit }),
    removeFile({ path_to_meta: inFolder(removed!.meta_filename), admit }),
  ]
  // Gives both changes time to reach the queue while is_in is still true. The right is then taken
  // away before the queue moves on, so a change that had asked admit just once on arrival would go
  // through and fail the test.
  await wait(100)
  is_in = false
  waiting.resolve()
  for (const change of changes) await expect(change).rejects.toMatchObject({ code: 'not_allowed' })
  await others
  expect(await textOf(inFolder('a.txt'))).toBe('ours')
  // Asks that no earlier name has vanished; additional names would pass.
  expect(await namesIn(path_to_folder)).toEqual(expect.arrayContaining(before))
})

// The first copy is refused by admit and has to leave the folder as it was. The second is admitted
// once and refused from then on, so it can succeed only if its new text and caption arrive under
// that single admission, not through a later change that asks again.
test('a copy has its new words from the moment when its maker may add it', async () => {
  const { meta_filename } = await add('a.txt', 'ours')
  const before = await namesIn(path_to_folder)
  const late = new CodedError('not_allowed')
  const copy = (admit: Admit) =>
    copyFile({
      path_to_meta: inFolder(meta_filename),
      path_to_destination_folder: path_to_folder,
      new_meta: { $content: 'mine', caption: 'c' },
      admit,
    })
  await expect(copy(vi.fn<Admit>().mockRejectedValue(late))).rejects.toBe(late)
  expect(await namesIn(path_to_folder)).toEqual(before)
  const path_to_meta = inFolder(await copy(vi.fn<Admit>().mockResolvedValueOnce().mockRejectedValue(late)))
  expect(await getFile({ path_to_meta })).toMatchObject({ $content: 'mine', caption: 'c' })
})

// All forty ask for the same name before any has landed. The first free names are image.jpg and
// then image-1.jpg up to image-39.jpg, which makes forty. Comparing the contents in sending order
// shows that each answer names the sender's own photo and that none was overwritten.
test('forty tablets send their image.jpg at once', async () => {
  const sending = Array.from({ length: 40 }, (_, n) => add('image.jpg', `photo ${n}`))
  const added = await Promise.all(sending)
  const names = added.map(({ meta_filename }) => meta_filename)
  expect(new Set(names).size).toBe(40)
  expect(names).toContain('image-39.jpg.meta.txt')
  const contents = await Promise.all(added.map(({ meta }) => textOf(inFolder(meta.$media_filename!))))
  expect(contents).toEqual(sending.map((_, n) => `photo ${n}`))
  expect(await getFilesCount({ path_to_folder })).toBe(40)
})

test('no two names differ by the case of their letters alone: on many disks they are one file', async () => {
  const added = await Promise.all(['a.jpg', 'a.JPG'].map((name) => add(name, name)))
  const names = added.map(({ meta }) => meta.$media_filename!)
  // Lowering the case before counting makes a.jpg and a.JPG one entry, so 2 is reached only when
  // one of them got a different stem.
  expect(new Set(names.map((name) => name.toLowerCase())).size).toBe(2)

  // as they came with folders from other systems
  for (const name of ['IMG.JPG', 'IMG.jpg']) {
    // Each pair is written and removed before the next one, because on a disk that ignores case
    // the second IMG file would replace the first.
    await writeFile(getPathToUserContent(inFolder(name)), name)
    await writeFile(getPathToUserContent(inFolder(`${name}.meta.txt`)), `"$media_filename" = "${name}"`)
    await removeFile({ path_to_meta: inFolder(`${name}.meta.txt`) })
  }
  const { items } = await getFilesBin({ path_to_folder })
  const binned = items.map(({ $media_filename }) => $media_filename!)
  // The bin keeps the same rule as the folder: IMG.JPG arrives first and keeps its name, so
  // IMG.jpg becomes IMG-1.jpg. The content checked next proves that the number went to the second
  // file.
  expect(binned.toSorted()).toEqual(['IMG-1.jpg', 'IMG.JPG'])
  expect(await textOf(inFolder('_bin/IMG-1.jpg'))).toBe('IMG.jpg')
})

test('hostile names stay in their folder and replace nothing', async () => {
  // The project's own record, read again at the end to show that no upload has replaced it.
  const before = await textOf(inFolder('meta.txt'))
  // The expectations build on each other, as each upload stays in the folder. META.TXT gets a 2
  // because meta-1.txt already stands there and case doesn't count, and the second up.md gets a 1
  // because the first lost its leading path as well.
  const kept = async (name: string) => (await add(name)).meta.$media_filename
  expect(await kept('meta.txt')).toBe('meta-1.txt')
  expect(await kept('META.TXT')).toBe('meta-2.TXT')
  expect(await kept('photo.jpg.meta.txt')).toBe('photo-jpg-meta.txt')
  expect(await kept('..\\..\\up.md')).toBe('up.md')
  expect(await kept('../../up.md')).toBe('up-1.md')
  // Windows reserves aux as a device name whatever the extension, hence the number although no
  // such file exists here.
  expect(await kept('Aux.png ')).toBe('aux-1.png')
  expect(await kept('Class 2.b: #1?')).toBe('class-2-b-1')
  expect(await kept('.htaccess')).toBe('htaccess')
  expect(await kept('..')).toBe('untitled')
  // 800 characters of stem, a dot and 150 of extension are cut to 100 together.
  expect(await kept(`${'long'.repeat(200)}.${'ext'.repeat(50)}`)).toHaveLength(100)
  // nobody could make one any more
  expect(await kept('publications')).toBe('publications-1')
  expect(await textOf(inFolder('meta.txt'))).toBe(before)

  for (const [name, kept] of [
    ['tokens.json', 'tokens-1.json'],
    // no text could be saved any more
    ['archives', 'archives-1'],
  ] as const) {
    // The path '.' means the content folder itself, where other names are kept back than in a
    // project.
    const { meta } = await importFile({ path_to_folder: '.', req: upload(name, '{}') })
    expect(meta.$media_filename).toBe(kept)
  }
})

// The file is put in place directly and then copied to the content folder, where it keeps its
// name. The last line has no expect: readDepartures rejecting because of such a neighbour is what
// would fail the test.
test('no text keeps the server from starting again', async () => {
  const name = 'moves.jsonl.txt'
  await writeFile(getPathToUserContent(inFolder(name)), 'x')
  await writeFile(getPathToUserContent(inFolder(`${name}.meta.txt`)), `"$media_filename" = "${name}"`)
  const path_to_meta = inFolder(`${name}.meta.txt`)
  await copyFile({ path_to_meta, path_to_destination_folder: '.', new_meta: { $content: 'y' } })
  expect(await textOf(name)).toBe('y')
  await readDepartures()
})

test('no copy shows settings that a sync program has doubled', async () => {
  await add('note.txt', 'hello')
  await writeFile(getPathToUserContent('meta 2.txt'), 'signup_password = "sesame"')
  // Asks for a media that is already in the destination. The copy must bring along the text of
  // note.txt instead of pointing at the settings, as its $content of hello shows.
  const new_meta = { $media_filename: 'meta 2.txt' }
  const copied = await copyFile({
    path_to_meta: inFolder('note.txt.meta.txt'),
    path_to_destination_folder: '.',
    new_meta,
  })
  // No folder is put before the name, since the copy lies directly in the content folder.
  expect(await getFile({ path_to_meta: copied })).toMatchObject({ $content: 'hello' })
})

test('records without media are named by their moment', async () => {
  // Without an upload the name comes from the slug and a number of 13 digits, as milliseconds have
  // today. Nine imports at once may well fall into the same millisecond, yet have to end with nine
  // names.
  const req = sent({ requested_slug: 'Note 1', caption: 'c' })
  const names = await Promise.all(
    Array.from({ length: 9 }, async () => (await importFile({ path_to_folder, req })).meta_filename),
  )
  expect(new Set(names).size).toBe(9)
  for (const name of names) expect(name).toMatch(/^note-1-\d{13}\.meta\.txt$/)
  // The slug serves for the name and is not stored with the fields.
  expect(await readMetaFile(inFolder(names[0]!))).not.toHaveProperty('requested_slug')
  // With no file and no fields there is nothing to save, so the import rejects rather than leave
  // an empty record.
  await expect(importFile({ path_to_folder, req: sent({}) })).rejects.toMatchObject({
    code: 'failed_to_save_file',
  })
})

test('a folder is read without its broken files, and callers keep their copies', async () => {
  await add('b.md', '# Été')
  await add('a.jpg')
  // Not valid TOML. The list leaves this file out and still answers with the others.
  await writeFile(getPathToUserContent(inFolder('broken.meta.txt')), '= nonsense\n')
  const files = await getFiles({ path_to_folder })
  // Added as b, then a, so this also checks that the list is ordered.
  expect(files.map((file) => file.$media_filename)).toEqual(['a.jpg', 'b.md'])
  expect(files[1]!.$content).toBe('# Été')
  // Changes the object that the caller received. The next read must still give the stored text, or
  // one caller could alter what others see without saving.
  files[1]!.$content = 'changed'
  expect((await getFile({ path_to_meta: inFolder('b.md.meta.txt') })).$content).toBe('# Été')
  // A folder that doesn't exist counts as empty here and raises no error.
  expect(await getFiles({ path_to_folder: 'spaces/s/projects/none' })).toEqual([])
})

test('a list never waits for a picture that is still being made, and tells of it later', async () => {
  await add('a.jpg')
  cache.init()
  const $thumbs = { 50: 'a.jpg.50.jpeg' }
  // Keeps the thumbnail unfinished until the test resolves it, which makes the order of the steps
  // below certain.
  const drawing = Promise.withResolvers<typeof $thumbs>()
  vi.spyOn(mediaMaker, 'makeThumbForMedia').mockImplementation(() => drawing.promise)
  // Listens before the list is asked for, since an event that is emitted without a listener is
  // lost.
  const told = once(notices, 'fileUpdated')
  const [listed] = await getFiles({ path_to_folder })
  expect(listed).toMatchObject({ $media_filename: 'a.jpg' })
  expect(listed!.$thumbs).toBeUndefined()

  const path_to_meta = inFolder('a.jpg.meta.txt')
  // Begun but not awaited: it stays open while the drawing does and has to give the thumbnails
  // once they come, unlike the list. The caption is saved in between, so the last list proves that
  // late thumbnails don't bring back the record as it was before the change.
  const whole = getFile({ path_to_meta })
  await updateFile({ path_to_meta, data: { caption: 'c' } })
  drawing.resolve($thumbs)
  expect(await told).toEqual([path_to_folder, { path_to_folder, path_to_meta, changed_data: { $thumbs } }])
  expect(await whole).toMatchObject({ $thumbs })
  expect(await getFiles({ path_to_folder })).toMatchObject([{ caption: 'c', $thumbs }])
})

test('a list waits a moment for a film that is slow to tell how long it is, and tells of it later', async () => {
  await add('a.mp4')
  // The import may have left the film in memory; forgetting it makes the list ask for its length
  // again.
  forgetFile(inFolder('a.mp4.meta.txt'))
  const { promise, resolve } = Promise.withResolvers<FileInfos>()
  // Only the next call meets the unfinished promise.
  vi.spyOn(mediaMaker, 'getInfosForFile').mockReturnValueOnce(promise)
  const [listed] = await lookAtFiles(path_to_folder)
  // without a size, it would be left out of films
  expect(listed).not.toHaveProperty('$infos')
  // Set up after the list has answered and before the length is known, so the notice caught is the
  // late one. Its second argument holds the change.
  const told = once(notices, 'fileUpdated')
  resolve({ duration: 60 })
  expect((await told)[1]).toMatchObject({ changed_data: { $infos: { duration: 60 } } })
})

test('a list of fifty such films waits no longer than for one', async () => {
  for (let n = 0; n < 50; n++) await add(`${n}.mp4`)
  cache.init()
  // Never settles, so each film uses up the whole time a list grants. Were the films waited for in
  // turn, fifty of them would have to take under 100 ms each to stay below the 5000 ms; the wait
  // has to be shared.
  vi.spyOn(mediaMaker, 'getInfosForFile').mockReturnValue(new Promise(() => {}))
  const began = performance.now()
  expect(await lookAtFiles(path_to_folder)).toHaveLength(50)
  expect(performance.now() - began).toBeLessThan(5000)
})

test('whoever fills a space with files makes no page long', async () => {
  const meta = `"$credits" = "${'x'.repeat(10_000)}"`
  // 200 records of 10,000 characters make 2,000,000 together, twice what the answer may have. The
  // lower bound of 100,000 guards against the opposite, a list that simply drops them.
  for (let n = 0; n < 200; n++) await writeFile(getPathToUserContent(`spaces/s/${n}.meta.txt`), meta)
  const length = JSON.stringify(await lookAtFiles('spaces/s')).length
  expect(length).toBeGreaterThan(100_000)
  expect(length).toBeLessThan(1_000_000)
})

test('who sends a link or reads a public page gets an answer while the pictures of others take their time', async () => {
  await add('a.jpg')
  await add('b.jpg')
  cache.init()
  // These thumbnails never come, so a reader that waited for them without limit would run into the
  // test's timeout. The page gets its limit from in_time, while getFile is given none and still
  // has to answer.
  vi.spyOn(mediaMaker, 'makeThumbForMedia').mockReturnValue(new Promise(() => {}))
  const page = getFiles({ path_to_folder, embed_source: true, in_time: aMoment() })
  expect(await getFile({ path_to_meta: inFolder('a.jpg.meta.txt') })).toMatchObject({ $type: 'image' })
  expect(await page).toMatchObject([{ $type: 'image' }, { $type: 'image' }])
})

test('public pages get the media of the project, or a notice', async () => {
  await add('a.jpg')
  await createFolder({ path_to_type: `${path_to_folder}/publications`, data: { requested_slug: 'b' } })
  const publication = `${path_to_folder}/publications/b`
  // One media that exists, one that doesn't and the project's own record, which is no media. The
  // fourth source, added below, names no file of the project at all and gets no _media, not even a
  // notice.
  const source_medias = ['a.jpg.meta.txt', 'gone.meta.txt', 'meta.txt'].map((meta_filename_in_project) => ({
    meta_filename_in_project,
  }))
  await importFile({
    path_to_folder: publication,
    req: sent({ source_medias: [...source_medias, { path: 'x' }] }),
  })
  const [module] = await getFiles({ path_to_folder: publication, embed_source: true })
  const medias = module!.source_medias.map((source: Fields) => source._media)
  // Each result keeps the position of its source, so a page can match the two by index.
  expect(medias).toMatchObject([
    { $media_filename: 'a.jpg' },
    { $status: 'missing', $requested_meta_path: inFolder('gone.meta.txt'), $error_code: 'ENOENT' },
    { $status: 'missing', $error_code: 'invalid_filename' },
    undefined,
  ])
})

test('notices of missing media are short once together they are as long as a public page may be', async () => {
  // 200 names of 100,000 characters make 20,000,000, so notices that each repeated the whole path
  // would pass the 18,000,000 allowed. Shortening may not cost the last source its status.
  const source = { meta_filename_in_project: 'x'.repeat(100_000) }
  const meta = {
    $path: `${path_to_folder}/publications/b/a.meta.txt`,
    source_medias: Array(200).fill(source),
  }
  const { source_medias } = await embedder()({ meta: meta as never })
  expect(JSON.stringify(source_medias.map(({ _media }: Fields) => _media)).length).toBeLessThan(18_000_000)
  expect(source_medias.at(-1)._media.$status).toBe('missing')
})

test('a record names no media of elsewhere', async () => {
  const elsewhere = 'spaces/s/projects/other'
  await createFolder({ path_to_type: 'spaces/s/projects', data: { requested_slug: 'other' } })
  await importFile({ path_to_folder: elsewhere, req: upload('a.txt', 'private') })
  const path_to_meta = inFolder('trap.meta.txt')
  // A path into another project, the folder's own record and a value that is no string. In each
  // case the name is dropped from the answer, and toEqual makes sure that no $content comes with
  // it.
  for (const $media_filename of ['../other/a.txt', 'meta.txt', 1]) {
    await writeFile(getPathToUserContent(path_to_meta), toToml({ $media_filename, $type: 'text' }))
    // The same record is rewritten in each round, and without this the read could answer from the
    // round before.
    forgetFile(path_to_meta)
    const file = await getFile({ path_to_meta })
    expect(file).toEqual({ $path: path_to_meta, $type: 'text' })
  }
})

test('nobody changes a long record while it is still copied in from a backup', async () => {
  const { meta_filename } = await add('map.txt')
  const path_to_meta = inFolder(meta_filename)
  const full_path = getPathToUserContent(path_to_meta)
  // The 4000 pins have 25 characters each, so 100,000 follow the real record, and the end breaks
  // off within a key. Saving what could be read of it would cut off the rest of a file that is
  // still growing, so the update has to reject and leave each character as it is.
  const arrived = `${await readFile(full_path, 'utf8')}${'[[pins]]\nlatitude = 46.5\n'.repeat(4000)}[[pins]]\nlati`
  await writeFile(full_path, arrived)
  forgetFile(path_to_meta)
  await expect(updateFile({ path_to_meta, data: { fav: true } })).rejects.toThrow()
  expect(await readFile(full_path, 'utf8')).toBe(arrived)
})

test('a photo stays with its record when that was emptied or cut off, as by a full disk', async () => {
  // An empty record, one that ends within its date, one that ends within a key and one of zero
  // bytes. None still tells its $media_filename, so the media has to be found through the name of
  // the record: a.txt.meta.txt belongs to a.txt.
  for (const [name, left] of [
    ['a.txt', ''],
    ['b.txt', '"$date_created" = 2026'],
    ['c.txt', 'fav = true\n"$media_filen'],
    ['d.txt', '\0'.repeat(300)],
  ] as const) {
    await add(name, name)
    const path_to_meta = inFolder(`${name}.meta.txt`)
    await writeFile(getPathToUserContent(path_to_meta), left)
    forgetFile(path_to_meta)
    // Unlike the long record above, these short remains may be saved over. Bin and return then
    // show that the media travels along, as each file's text is its own name.
    await updateFile({ path_to_meta, data: { caption: 'Hens' } })
    await removeFile({ path_to_meta })
    await restoreFileFromBin({ path_to_folder, meta_filename: `${name}.meta.txt` })
    expect(await getFile({ path_to_meta })).toMatchObject({ $content: name, caption: 'Hens' })
  }
})

test('nobody gets the name of a photo whose record came first from a backup, on any disk', async () => {
  for (const name of ['a.txt', 'B.TXT']) {
    // Only the record exists, while its media is still to come. The name counts as taken all the
    // same: a.txt becomes a-1.txt, and b.txt becomes b-1.txt although the record spells it B.TXT.
    await writeFile(getPathToUserContent(inFolder(`${name}.meta.txt`)), `"$media_filename" = "${name}"\n`)
    const { meta } = await add(name.toLowerCase(), 'ours')
    expect(meta.$media_filename).toBe(name.toLowerCase().replace('.', '-1.'))
  }
})

test('a record that is copied stands for no text that others add later', async () => {
  await createFolder({ path_to_type: 'pages', data: { requested_slug: 'own' } })
  // This record names no media and has none beside it. When its copy lies in the project and a
  // classmate adds b.txt there, a matching name must not turn that text into the copy's own.
  await writeFile(getPathToUserContent('pages/own/b.txt.meta.txt'), 'caption = "Fox"')
  const copy = { path_to_meta: 'pages/own/b.txt.meta.txt', path_to_destination_folder: path_to_folder }
  const path_to_meta = inFolder(await copyFile(copy))
  await add('b.txt', 'of a classmate')
  await expect(updateFile({ path_to_meta, data: { $content: 'of the fox' } })).rejects.toThrow()
  expect(await textOf(inFolder('b.txt'))).toBe('of a classmate')
})

test('nobody says of a file that it lies elsewhere: whoever sees it would change another one', async () => {
  await createFolder({ path_to_type: 'pages', data: { requested_slug: 'a' } })
  await importFile({ path_to_folder: 'pages/a', req: upload('a.txt', 'a') })
  const data = { $path: inFolder('b.txt.meta.txt'), $thumbs: {}, mood: 'glad' }
  const changed = await updateFile({ path_to_meta: 'pages/a/a.txt.meta.txt', data })
  // toEqual shows that $path and $thumbs are dropped from the answer too, and not just from the
  // stored record. What is left is the one field that was changed and the date set by saving.
  expect(changed).toEqual({ mood: 'glad', $date_modified: expect.any(Date) })
})

test('a page is no document, whatever its record says', async () => {
  // The type that the sender gives doesn't count against the file's extension, so the page is not
  // treated as a pdf.
  await add('game.html', '<script></script>', { $type: 'pdf' })
  expect((await getFile({ path_to_meta: inFolder('game.html.meta.txt') })).$type).toBe('other')
})

test('the record of a media holds a caption of some pages', async () => {
  const caption = 'c'.repeat(200_000)
  await expect(add('a.jpg', 'x', { caption })).rejects.toMatchObject({ code: 'record_too_long' })
  await add('b.jpg')
  const path_to_meta = inFolder('b.jpg.meta.txt')
  const change = (data: Fields) => updateFile({ path_to_meta, data })
  await expect(change({ caption })).rejects.toMatchObject({ code: 'record_too_long' })
  // Puts the caption that was just refused on disk directly. The last change has no expect, as its
  // going through is the test: a record that is already that long can still be saved with a
  // caption one character shorter.
  await writeFile(getPathToUserContent(path_to_meta), toToml({ $media_filename: 'b.jpg', caption }))
  await change({ fav: true, caption: caption.slice(1) })
})

test('a record that somebody stored in another one opens no text of elsewhere', async () => {
  await createFolder({ path_to_type: 'chats', data: { requested_slug: 'c' } })
  await importFile({ path_to_folder: 'chats/c', req: upload('words.txt', 'a surprise') })
  await add('trap.txt')
  const _media = { $path: 'chats/c/words.txt.meta.txt', $media_filename: 'words.txt' }
  // Hides the foreign media in each place where a record may hold one: in its sources, as the base
  // of a map and in the sources of a grid area. The plain 'x' checks that a source which is no
  // object does no harm.
  const trap = {
    $media_filename: 'trap.txt',
    source_medias: [{ _media }, 'x'],
    _map_base_media: _media,
    grid_areas: [{ source_medias: [{ _media }] }],
  }
  const path_to_meta = inFolder('trap.txt.meta.txt')
  await writeFile(getPathToUserContent(path_to_meta), stringify(trap))
  // Runs in this order, so the three reads also meet the $processing field that the update has
  // stored.
  const read = [
    // what changes is told to everybody
    await updateFile({ path_to_meta, data: { $processing: [{ _media }] } }),
    await getFile({ path_to_meta }),
    await getFiles({ path_to_folder }),
    await getFiles({ path_to_folder, embed_source: true }),
  ]
  // Makes the next line mean something, since empty answers would contain no foreign words either.
  expect(JSON.stringify(read)).toContain('trap.txt')
  expect(JSON.stringify(read)).not.toMatch(/surprise|words/)
})

test('who fills a folder with long records fills no memory, and each file keeps its place', async () => {
  const record = toToml({ $credits: 'a'.repeat(190_000) })
  // 120 records of 190,000 characters make 22,800,000, more than the 20,000,000 allowed below. As
  // all 120 are still listed, room has to come from shortening records, not from leaving files
  // out.
  for (let n = 0; n < 120; n++) await writeFile(getPathToUserContent(inFolder(`long-${n}.meta.txt`)), record)
  const files = await getFiles({ path_to_folder })
  expect(files.filter(({ $path }) => $path.includes('long-'))).toHaveLength(120)
  expect(JSON.stringify(files).length).toBeLessThan(20_000_000)
})

test('a module that names one large media thousands of times gives no endless answer', async () => {
  await add('a.jpg', 'x', { caption: 'c'.repeat(49_000) })
  await createFolder({ path_to_type: `${path_to_folder}/publications`, data: { requested_slug: 'b' } })
  // 2000 times a caption of 49,000 characters would be 98,000,000 if each source got the media in
  // full.
  const source_medias = Array(2000).fill({ meta_filename_in_project: 'a.jpg.meta.txt' })
  const publication = `${path_to_folder}/publications/b`
  // as an archive may bring it
  await writeFile(getPathToUserContent(publication, 'module.meta.txt'), toToml({ source_medias }))
  const answer = JSON.stringify(await getFiles({ path_to_folder: publication, embed_source: true }))
  expect(answer.length).toBeLessThan(20_000_000)
})

// Eve asks for the same long record twenty times and once more as a file, and Ben asks after her.
// In plain order of arrival hardly any of her reads would be left when he has his answer; more
// than 10 of 20 means that the two take turns.
test('nobody waits for a long record behind all else that somebody wants who asked for it first', async () => {
  const long = { $status: 'private', list: Array.from({ length: 10_000 }, () => ({ a: 1 })) }
  await writeFile(getPathToUserContent(inFolder('map.meta.txt')), toToml(long))
  const path_to_meta = inFolder('map.meta.txt')
  let left = 20
  const all = workFor(['home', 'eve'], () => {
    const others = Array.from({ length: left }, () => readMetaFile(path_to_meta).then(() => left--))
    return Promise.all([...others, getFile({ path_to_meta })])
  })
  await workFor(['school', 'ben'], () => getFile({ path_to_meta }))
  expect(left).toBeGreaterThan(10)
  // Lets the remaining reads end before the test's folder goes.
  await all
})

test('all read a text that was still written when there was no more room for its record', async () => {
  await add('a.txt', 'first')
  const path_to_meta = inFolder('a.txt.meta.txt')
  const [record, aside] = [getPathToUserContent(path_to_meta), getPathToUserContent('aside')]
  // Reads the file once, so that an answer with the first text could be held in memory when the
  // update fails halfway.
  await getFile({ path_to_meta })
  let asked = 0
  // On its second call it moves the record away and puts a folder in its place. The text can then
  // still be written but its record can't, and updateFile rejects although half of its work is
  // done.
  const admit = async () => {
    // first when its turn comes, then when it is written
    if (++asked < 2) return
    await rename(record, aside)
    await mkdir(record)
  }
  await expect(updateFile({ path_to_meta, data: { $content: 'second' }, admit })).rejects.toThrow()
  // Puts the record back as it was. What is read must be the text on disk, not the one remembered
  // from before.
  await rmdir(record)
  await rename(aside, record)
  expect((await getFile({ path_to_meta })).$content).toBe('second')
})

test('two people who save two fields of one file both win', async () => {
  await add('a.jpg')
  const path_to_meta = inFolder('a.jpg.meta.txt')
  // None of the three may save a record that it read before another was done, or a field would be
  // lost. The $type of video changes nothing, as the photo stays an image.
  await Promise.all([
    updateFile({ path_to_meta, data: { caption: 'c', $type: 'video', unknown: 1 } }),
    updateFile({ path_to_meta, data: { keywords: ['k'] } }),
    updateFile({ path_to_meta, data: { fav: true, $password: 'p' } }),
  ])
  const file = await getFile({ path_to_meta })
  expect(file).toMatchObject({
    caption: 'c',
    keywords: ['k'],
    fav: true,
    $type: 'image',
    $password: '_active',
  })
  // The stored form is not the single letter that was sent, and readers get the marker in its
  // stead.
  expect((await readMetaFile(path_to_meta)).$password).toHaveLength(193)
  // A removed field is told as null, not left out, so that listeners know to clear it.
  expect(await updateFile({ path_to_meta, data: { caption: null } })).toEqual({
    caption: null,
    $date_modified: expect.any(Date),
  })
})

test('a text keeps its earlier versions, apart from those of its namesakes', async () => {
  await add('a.md', 'one')
  await add('a.txt', 'other')
  const path_to_meta = inFolder('a.md.meta.txt')
  const write = ($content: unknown) => updateFile({ path_to_meta, data: { $content } })
  // Saving the same text again succeeds but leaves no version, which is why 'one' is listed just
  // once below.
  expect(await write('one')).toEqual({ $content: 'one', $date_modified: expect.any(Date) })
  await write('two')
  await write('three')
  await updateFile({ path_to_meta: inFolder('a.txt.meta.txt'), data: { $content: 'other 2' } })
  expect((await getFile({ path_to_meta })).$content).toBe('three')
  const contents = async () =>
    (await getArchives({ path_to_meta: inFolder('a.txt.meta.txt') })).map((v) => v.content)
  // Asked for a.txt, the list also holds what a.md left, as long as both exist. Each version is
  // the text before a change, so the current 'three' and 'other 2' are missing.
  expect(await contents()).toEqual(['one', 'two', 'other'])
  await expect(write(3)).rejects.toThrow('not a string')
  await add('a.mp4', 'film')
  const film = updateFile({ path_to_meta: inFolder('a.mp4.meta.txt'), data: { $content: 'x' } })
  await expect(film).rejects.toThrow('no text')

  // Once a.md is in the bin its versions leave the list, and a.txt keeps its own.
  await removeFile({ path_to_meta })
  expect(await contents()).toEqual(['other'])
})

test('the versions of a text are named first, and read one by one', async () => {
  await add('a.md', 'one')
  const path_to_meta = inFolder('a.md.meta.txt')
  for (const $content of ['two', 'three']) await updateFile({ path_to_meta, data: { $content } })
  // An empty choice gives dates and filenames without texts. With a filename, as below, the list
  // is equally long but just that version has its content.
  const [first, second] = await getArchives({ path_to_meta, chosen: '' })
  expect([first, second]).toEqual(
    [1, 2].map(() => ({ date: expect.any(Number), filename: expect.any(String) })),
  )
  const contents = (await getArchives({ path_to_meta, chosen: second!.filename })).map(
    ({ content }) => content,
  )
  expect(contents).toEqual([undefined, 'two'])
})

test('of a text that somebody saved all night, the latest versions are listed', async () => {
  await add('a.md', 'one')
  const folder = getPathToUserContent('archives', inFolder('a'))
  await mkdir(folder, { recursive: true })
  // The names run from 10000001 to 10012000, all of eight digits, so they sort alike as words and
  // as numbers. The list holds 10,000 and ends with the newest, which means that the 2,000 oldest
  // are left out.
  for (let date = 1; date <= 12_000; date++) writeFileSync(path.join(folder, `${10_000_000 + date}.md`), '')
  const versions = await getArchives({ path_to_meta: inFolder('a.md.meta.txt'), chosen: '' })
  expect([versions.length, versions.at(-1)!.date]).toEqual([10_000, 10_012_000])
})

test('the texts of one answer stay within what a browser takes; the longest are left out', async () => {
  const long = 'x'.repeat(9_000_000)
  // One character decides: a.md has 9,000,001 and loses its text, even when read alone, while b.md
  // with 9,000,000 keeps it. The file itself stays in the list, with $content undefined.
  await Promise.all([add('a.md', `${long}x`), add('b.md', long), add('c.md', 'short')])
  const lengths = (await getFiles({ path_to_folder })).map(({ $content }) => $content?.length)
  expect(lengths).toEqual([undefined, long.length, 5])
  // pages fetch them as files
  expect((await getFile({ path_to_meta: inFolder('a.md.meta.txt') })).$content).toBeUndefined()
  // This list is stricter and leaves out both long texts.
  expect((await lookAtFiles(path_to_folder)).map(({ $content }) => $content?.length)).toEqual([
    undefined,
    undefined,
    5,
  ])
})

test('a record that shows another media takes its type, and the media stays while somebody shows it', async () => {
  await add('a.jpg', 'old')
  await add('b.mp4', 'film')
  const path_to_meta = inFolder('a.jpg.meta.txt')
  const shown = await updateFile({ path_to_meta, data: { $media_filename: 'b.mp4' } })
  expect(shown).toMatchObject({ $path: path_to_meta, $type: 'video', $media_filename: 'b.mp4' })
  // A path, the parent folder, the folder's own record and a file that doesn't exist: a record may
  // show none of them.
  for (const name of ['../p/b.mp4', '..', 'meta.txt', 'gone.jpg'])
    await expect(updateFile({ path_to_meta, data: { $media_filename: name } })).rejects.toThrow()

  // Takes away the film's own record, but the film stays because a.jpg.meta.txt still shows it.
  // The bin folder now exists too, so the next line checks that a folder is refused even when it
  // is there.
  await removeFile({ path_to_meta: inFolder('b.mp4.meta.txt') })
  expect(await textOf(inFolder('b.mp4'))).toBe('film')
  await expect(updateFile({ path_to_meta, data: { $media_filename: '_bin' } })).rejects.toThrow()
  await removeFile({ path_to_meta })
  // With its last record the film has left as well. The picture a.jpg stays behind, since its
  // record had stopped showing it.
  expect(await namesIn(path_to_folder)).toEqual(['_bin', 'a.jpg', 'meta.txt'])
  // This record went to the bin before its film did, and still has to find it there.
  expect(await restoreFileFromBin({ path_to_folder, meta_filename: 'b.mp4.meta.txt' })).toBe('b.mp4.meta.txt')
  expect(await textOf(inFolder('b.mp4'))).toBe('film')
})

test('a removed file waits in the bin and comes back', async () => {
  await add('a.jpg', 'first', { caption: 'c' })
  const long_ago = new Date(0)
  // A media may be much older than its removal. That must not cost it its place in the bin, as it
  // comes back with its content further down.
  await utimes(getPathToUserContent(inFolder('a.jpg')), long_ago, long_ago)
  const path_to_meta = inFolder('a.jpg.meta.txt')
  await removeFile({ path_to_meta })
  await expect(removeFile({ path_to_meta })).rejects.toMatchObject({ code: 'ENOENT' })
  expect(await getFiles({ path_to_folder })).toEqual([])

  // Gets the name a-1.jpg, although a.jpg is free in the folder itself, because the file in the
  // bin may want it back.
  await add('a.jpg', 'second')
  const { size, items } = await getFilesBin({ path_to_folder })
  expect(size).toBeGreaterThan(0)
  expect(items).toMatchObject([{ $path: inFolder('_bin/a.jpg.meta.txt'), caption: 'c' }])

  const pressed_twice = [1, 2].map(() =>
    restoreFileFromBin({ path_to_folder, meta_filename: 'a.jpg.meta.txt' }),
  )
  // Two restores at once: the first wins, and the second finds the record gone instead of making
  // another copy.
  expect(await Promise.allSettled(pressed_twice)).toMatchObject([
    { value: 'a.jpg.meta.txt' },
    { reason: { code: 'ENOENT' } },
  ])
  expect(await textOf(inFolder('a.jpg'))).toBe('first')
  expect(await textOf(inFolder('a-1.jpg'))).toBe('second')
  expect(await namesIn(inFolder('_bin'))).toEqual([])

  await removeFile({ path_to_meta })
  // Leaves the record in the bin without its media. Restoring has to reject, yet removeBinFile can
  // still clear the record away.
  await rm(getPathToUserContent(inFolder('_bin/a.jpg')))
  await expect(restoreFileFromBin({ path_to_folder, meta_filename: 'a.jpg.meta.txt' })).rejects.toThrow(
    'ENOENT',
  )
  await removeBinFile({ path_to_folder, meta_filename: 'a.jpg.meta.txt' })
  // Set on the content folder, this setting also holds for the project below it: the next file
  // removed goes for good and doesn't show up in the bin.
  await updateFolder({ path_to_folder: '.', data: { remove_permanently: true } })
  await removeFile({ path_to_meta: inFolder('a-1.jpg.meta.txt') })
  expect(await getFilesBin({ path_to_folder })).toMatchObject({ items: [] })
  expect(await namesIn(path_to_folder)).toEqual(['_bin', 'meta.txt'])
})

test('what names a removed file never shows a newer one', async () => {
  await add('image.jpg', 'of one pupil')
  await add('cropped.jpg', 'cropped')
  const path_to_meta = inFolder('image.jpg.meta.txt')
  // From here the record of image.jpg shows the cropped picture, so the two removals below send
  // both records and that picture to the bin while the names stay claimed.
  await updateFile({ path_to_meta, data: { $media_filename: 'cropped.jpg' } })
  await removeFile({ path_to_meta: inFolder('cropped.jpg.meta.txt') })
  await removeFile({ path_to_meta })

  expect((await add('image.jpg', 'of the next')).meta_filename).toBe('image-1.jpg.meta.txt')
  // The 2 means that both cropped.jpg and cropped-1.jpg count as taken, although just one such
  // file was ever added.
  expect((await add('cropped.jpg', 'of the next')).meta_filename).toBe('cropped-2.jpg.meta.txt')
  expect(await restoreFileFromBin({ path_to_folder, meta_filename: 'image.jpg.meta.txt' })).toBe(
    'image.jpg.meta.txt',
  )
  // Takes the media's name from the restored record, as it need not be the one it had before the
  // bin.
  expect(await textOf(inFolder((await getFile({ path_to_meta })).$media_filename!))).toBe('cropped')
})

test('whoever removes what several files show leaves room on the disk', async () => {
  await add('film.mp4', 'film')
  const names = await Promise.all(
    [1, 2, 3].map(
      async () => (await importFile({ path_to_folder, req: sent({ caption: 'a' }) })).meta_filename,
    ),
  )
  for (const name of names)
    await updateFile({ path_to_meta: inFolder(name), data: { $media_filename: 'film.mp4' } })
  // Tells of 100 free blocks of 1 MiB out of 500, and tells the same at each call. The second
  // removal is therefore not refused because of a lower reading, but while the bin already holds
  // the film and the first record.
  vi.spyOn(disk, 'statfs').mockResolvedValue({ blocks: 500, bavail: 100, bsize: 1_048_576 } as StatsFs)
  const remove = (name: string) => removeFile({ path_to_meta: inFolder(name) })
  await remove(names[0]!)
  await expect(remove(names[1]!)).rejects.toMatchObject({ code: 'ENOSPC' })
  expect(await namesIn(inFolder('_bin'))).toEqual(['film.mp4', names[0]])
})

// With 49 free blocks of 500, replacing a text still works, but whatever would add to the disk is
// given up. Old versions and history entries are skipped silently, while a new record or folder is
// refused with ENOSPC.
test('what is there is saved on the last room of a disk, and takes no more of it however often', async () => {
  const { meta_filename } = await add('poem.txt', 'Once')
  const path_to_meta = inFolder(meta_filename)
  vi.spyOn(disk, 'statfs').mockResolvedValue({ blocks: 500, bavail: 49, bsize: 1_048_576 } as StatsFs)
  await updateFile({ path_to_meta, data: { $content: 'Twice' } })
  expect(await textOf(inFolder('poem.txt'))).toBe('Twice')
  expect(await getArchives({ path_to_meta })).toEqual([])
  await appendUpdated({ path_to_folder, data: { title: 'Poems' } })
  expect(await getEntries({ path_to_folder })).toEqual([])
  const full = { code: 'ENOSPC' }
  await expect(importFile({ path_to_folder, req: sent({ caption: 'a' }) })).rejects.toMatchObject(full)
  await expect(createFolder({ path_to_type: 'spaces', data: {} })).rejects.toMatchObject(full)
})

test("a copy that is taken back takes nobody else's photo with it", async () => {
  for (const name of ['photo.jpg', 'junk.jpg']) await add(name, name)
  const copy = () =>
    copyFile({ path_to_meta: inFolder('junk.jpg.meta.txt'), path_to_destination_folder: path_to_folder })
  await takeBackCopy(inFolder(await copy()))
  // Taking back a fresh copy doesn't go through the bin, so no bin folder appears.
  expect(await namesIn(path_to_folder)).not.toContain('_bin')

  const copied = inFolder(await copy())
  // Crosses the two: the photo's record now shows the junk, and the copy is the last to show the
  // photo. Deleting whatever the copy shows would destroy a photo that was there before it, so it
  // has to land in the bin.
  await updateFile({ path_to_meta: inFolder('photo.jpg.meta.txt'), data: { $media_filename: 'junk.jpg' } })
  await updateFile({ path_to_meta: copied, data: { $media_filename: 'photo.jpg' } })
  await takeBackCopy(copied)
  expect(await textOf(inFolder('_bin/photo.jpg'))).toBe('photo.jpg')
})

test.each([
  ['removed', (path_to_meta: string) => removeFile({ path_to_meta })],
  ['taken back', takeBackCopy],
])(
  'a photo goes with the last file that shows it, also when another one is %s at once',
  async (_how, remove) => {
    await add('photo.jpg', 'photo.jpg')
    for (const name of ['a.jpg', 'b.jpg']) {
      await add(name, name)
      await updateFile({ path_to_meta: inFolder(`${name}.meta.txt`), data: { $media_filename: 'photo.jpg' } })
    }
    // The photo outlives its own record, because a.jpg and b.jpg both show it.
    await removeFile({ path_to_meta: inFolder('photo.jpg.meta.txt') })
    // Run together, each removal could see the other's record still showing the photo and leave it
    // for the other, so that nobody would take it away.
    await Promise.all([
      remove(inFolder('a.jpg.meta.txt')),
      removeFile({ path_to_meta: inFolder('b.jpg.meta.txt') }),
    ])
    expect(await namesIn(path_to_folder)).not.toContain('photo.jpg')
  },
)

test('the bin never shows one picture for another', async () => {
  await add('image.jpg', 'original', { caption: 'mine' })
  await add('cropped.jpg', 'cropped')
  const show = (name: string, $media_filename: string) =>
    updateFile({ path_to_meta: inFolder(`${name}.meta.txt`), data: { $media_filename } })
  // Swaps the pictures of the two records. Removing cropped.jpg.meta.txt thus sends the picture
  // named image.jpg to the bin, where the next image.jpg must not get mixed up with it.
  await show('image.jpg', 'cropped.jpg')
  await show('cropped.jpg', 'image.jpg')
  await removeFile({ path_to_meta: inFolder('cropped.jpg.meta.txt') })

  const { meta_filename } = await add('image.jpg', 'of another pupil')
  await removeFile({ path_to_meta: inFolder(meta_filename) })
  const { items } = await getFilesBin({ path_to_folder })
  // Follows each record in the bin to the media that it names there, and reads that one's text.
  const shown = items.map((file) => textOf(inFolder(`_bin/${file.$media_filename}`)))
  expect(await Promise.all(shown)).toEqual(['of another pupil', 'original'])
})

test('a file that cannot be moved is not reported as removed', async () => {
  await add('a.jpg')
  // A plain file where the bin folder should be, so nothing can be moved into it.
  await writeFile(getPathToUserContent(inFolder('_bin')), 'in the way')
  await expect(removeFile({ path_to_meta: inFolder('a.jpg.meta.txt') })).rejects.toThrow()
  // Has no expect, since access rejects when the photo is no longer there.
  await access(getPathToUserContent(inFolder('a.jpg')))
  expect(await getFilesCount({ path_to_folder })).toBe(1)
})

test('copies and results of tasks take the next free name', async () => {
  await add('a.jpg', 'photo', { caption: 'c', $date_created: 5 })
  const copy = { path_to_meta: inFolder('a.jpg.meta.txt'), path_to_destination_folder: path_to_folder }
  expect(await copyFile({ ...copy, new_meta: { caption: 'd' } })).toBe('a-1.jpg.meta.txt')
  // The new caption replaces the old one, the media's name follows the copy, and the date of
  // creation stays that of the source.
  expect(await readMetaFile(inFolder('a-1.jpg.meta.txt'))).toMatchObject({
    caption: 'd',
    $media_filename: 'a-1.jpg',
    $date_created: new Date(5),
  })
  const { meta_filename } = await importFile({ path_to_folder, req: sent({ requested_slug: 'module' }) })
  const copied = await copyFile({ ...copy, path_to_meta: inFolder(meta_filename) })
  // The number goes before the first dot, as a record without media has no other extension than
  // .meta.txt.
  expect(copied).toBe(meta_filename.replace('.', '-1.'))

  const full_path_to_file = getPathToUserContent('result.pdf')
  await writeFile(full_path_to_file, 'made')
  const result = { full_path_to_file, desired_filename: 'pdf', path_to_folder }
  const additional_meta = { caption: 'c', keywords: ['k'], fav: true, $origin: 'publish', title: 't' }
  expect(await addFileToFolder({ ...result, additional_meta })).toBe('pdf.pdf.meta.txt')
  // The same source is used a second time, which works because the first call left it in place.
  // The extension comes from that source, so the desired name pdf gives pdf.pdf and then
  // pdf-1.pdf.
  expect(await addFileToFolder(result)).toBe('pdf-1.pdf.meta.txt')
  const { title, ...kept } = additional_meta
  const stored = await readMetaFile(inFolder('pdf.pdf.meta.txt'))
  expect(stored).toMatchObject({ ...kept, $type: 'pdf', $date_created: expect.any(Date) })
  expect(stored).not.toHaveProperty('title', title)
})

test('of what comes at once, nothing lands after the right to it has ended', async () => {
  const { meta_filename } = await add('a.jpg')
  const copy = { path_to_meta: inFolder(meta_filename), path_to_destination_folder: path_to_folder }
  const full_path_to_file = getPathToUserContent('result.pdf')
  await writeFile(full_path_to_file, 'made')
  const result = { full_path_to_file, desired_filename: 'pdf', path_to_folder }
  for (const come of [
    (admit: Admit) => importFile({ path_to_folder, admit, req: upload('b.txt', 'x') }),
    (admit: Admit) => importFile({ path_to_folder, admit, req: sent({ title: 'note' }) }),
    (admit: Admit) => copyFile({ ...copy, admit }),
    (admit: Admit) => addFileToFolder({ ...result, admit }),
  ]) {
    // Both are counted anew in each round, since what earlier rounds have added remains.
    const before = await namesIn(path_to_folder)
    const metas = await getFilesCount({ path_to_folder })
    // The right ends as soon as one more record is there than at the start. Of nine calls at once
    // just one may succeed, so asking and placing must not overlap between calls; otherwise
    // several would ask while the count is still the old one.
    const admit = async () => {
      if ((await getFilesCount({ path_to_folder })) > metas) throw new Error('closed')
    }
    const ends = await Promise.allSettled(Array.from({ length: 9 }, () => come(admit)))
    expect(ends.filter(({ status }) => status === 'fulfilled')).toHaveLength(1)
    expect(await getFilesCount({ path_to_folder })).toBe(metas + 1)
    // One record and at most one media. A third name would be something that a refused call had
    // left behind.
    expect((await namesIn(path_to_folder)).length - before.length).toBeLessThanOrEqual(2)
  }
})

test('records, histories and embedded media that are long together wait for a place, and short ones for none', async () => {
  const [end, others] = [Promise.withResolvers<void>(), ['10.0.0.1', '10.0.0.2']]
  // Asks for an endless length and holds the place until end resolves. Two households do so, to
  // leave no room for long work of others.
  const keep = () => withLongTexts(async () => (await placeForLong(Infinity), end.promise))
  const kept = others.map((household) => workFor([household], keep))
  const look = () => withLongTexts(() => lookAtFiles(path_to_folder))
  const read = () => withLongTexts(() => getEntries({ path_to_folder }))
  await add('a.txt')
  // A single short record gets its answer while the places are still held.
  expect(await look()).toHaveLength(1)

  // 24 captions of 95,000 characters make 2,280,000 for the list. The history gets one line of
  // over 2,000,000, and the publication embeds the first of these files 24 times, so each of the
  // three readers has something long.
  for (let n = 0; n < 24; n++) await add(`${n}.txt`, 'x', { caption: 'w'.repeat(95_000) })
  const line = JSON.stringify({ ts: new Date().toISOString(), words: 'w'.repeat(2_000_000) })
  await writeFile(getPathToUserContent(path_to_folder, 'meta_archive.jsonl'), `${line}\n`)
  await createFolder({ path_to_type: `${path_to_folder}/publications`, data: { requested_slug: 'b' } })
  const publication = `${path_to_folder}/publications/b`
  const source_medias = Array(24).fill({ meta_filename_in_project: '0.txt.meta.txt' })
  await importFile({ path_to_folder: publication, req: sent({ source_medias }) })
  const show = () => withLongTexts(() => getFiles({ path_to_folder: publication, embed_source: true }))
  const long = [look(), read(), show()]
  // The timer wins only if none of the three has answered within 300 ms.
  expect(await Promise.race([...long, wait(300, 'waiting')])).toBe('waiting')
  end.resolve()
  // 25 files are the short one and the 24 long ones, then come one history entry and one module:
  // waiting has cost none of them a part of its answer.
  expect((await Promise.all(long)).map(({ length }) => length)).toEqual([25, 1, 1])
  await Promise.all(kept)
})
