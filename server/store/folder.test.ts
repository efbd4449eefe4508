/*
 * Exercises the life of folders on disk: making them, updating, copying, reading one by its path
 * and listing many. A test usually makes a space, builds a path from the slug it gets back,
 * changes the record through updateFolder or importFile, and then checks both the answer and what
 * a later read gives. Changes passed as data are held to limits on length and to titles nobody
 * else has, while admin_meta is how the tests store records beyond those lengths. Several tests
 * start calls together on purpose, so there the order of awaits is part of what is checked.
 */
import { createHook } from 'node:async_hooks'
import { realpathSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import type { Fields } from '#common/records.ts'
import { runtime } from '../runtime.ts'
import { workFor } from './disk/queues.ts'
import { giveWay } from './disk/slices.ts'
import { importFile, updateFile } from './file.ts'
import {
  copyFolder,
  createFolder,
  getFolder,
  lookAtFolders,
  getFoldersBySlugs,
  getFoldersCount,
  updateFolder,
} from './folder.ts'
import { alone, readMetaFile } from './meta-file.ts'
import { getPathToUserContent } from './paths.ts'
import { sent } from './testing/content.ts'
import { useTestContent } from './testing/setup.ts'

useTestContent()

/**
 * The title doubles as the requested slug, and more is spread last so that it can replace either.
 * With an empty title many spaces can be made side by side, where two equal titles would make the
 * second one fail.
 */
const makeSpace = (title = 'Space', more = {}) =>
  createFolder({ path_to_type: 'spaces', data: { title, requested_slug: title, ...more } })

test('a new folder gets a slug of its own and is stored whole', async () => {
  expect(await makeSpace('Atelier', { $password: 'secret', nonsense: 1 })).toBe('atelier')
  // This one asks for the same slug but brings no title, so nothing clashes and the slug is
  // numbered instead: atelier, then atelier-1. With neither slug nor title it becomes untitled.
  expect(await createFolder({ path_to_type: 'spaces', data: { requested_slug: 'Atelier' } })).toBe(
    'atelier-1',
  )
  expect(await createFolder({ path_to_type: 'spaces', data: {} })).toBe('untitled')

  const stored = await readMetaFile('spaces/atelier/meta.txt')
  // Neither nonsense nor requested_slug is among the stored keys: an unknown field is dropped
  // without an error, and the slug lives on only as the name of the folder.
  expect(Object.keys(stored).sort()).toEqual([
    '$date_created',
    '$date_modified',
    '$password',
    '$status',
    'title',
  ])
  // What is stored is not the six characters that were given. Readers don't get the stored form
  // either: getFolder answers with _active below.
  expect(stored.$password).toHaveLength(193)

  const folder = await getFolder({ path_to_folder: 'spaces/atelier', detailed: true })
  expect(folder).toMatchObject({
    $path: 'spaces/atelier',
    $status: 'private',
    title: 'Atelier',
    $password: '_active',
  })
  expect(folder.$infos!.size).toBeGreaterThan(100)
  expect(await getFolder({ path_to_folder: 'spaces/atelier' })).not.toHaveProperty('$infos')
})

test('nothing is made in a folder that is not there', async () => {
  await expect(createFolder({ path_to_type: 'spaces/gone/projects', data: {} })).rejects.toThrow('ENOENT')
  await expect(importFile({ path_to_folder: 'spaces/gone', req: sent({ a: 1 }) })).rejects.toThrow('ENOENT')
  // Looks at the root after both refusals, since a half-made spaces/gone would stay behind even
  // though the calls had failed.
  expect(await readdir(getPathToUserContent('.'))).toEqual(['meta.txt'])
})

test('whoever sets passwords in many places keeps nobody waiting in one of them', async () => {
  const slugs = await Promise.all(Array.from({ length: 30 }, () => makeSpace('')))
  // The names in the first argument of workFor decide who waits for whom. Here each update runs
  // under the name of one person, while the path says which folder it touches.
  const set = (slug: string, data: Fields, line: string) =>
    workFor([line], () => updateFolder({ path_to_folder: `spaces/${slug}`, data }))
  let done = 0
  const many = slugs.map((slug) => set(slug, { $password: 'a' }, 'mallory').then(() => done++))
  // Asked for last, after mallory's 30 updates, and on a folder that one of those updates also
  // touches. Served strictly in order of arrival, it would find done at 30, or close to it,
  // instead of under 15.
  await set(slugs.at(-1)!, { description: 'b' }, 'mia')
  expect(done).toBeLessThan(15)
  await Promise.all(many)
})

test('whoever makes a folder beside a hundred others waits for heavy work a few times, not for each of them', async () => {
  await Promise.all(Array.from({ length: 100 }, (_, n) => makeSpace(`Space ${n}`)))
  let [is_over, pieces] = [false, 0]
  // Each piece first gives way and then holds the thread for 25 ms, so pieces counts how often
  // others had to wait for heavy work. Under 30 pieces means under about 750 ms of it, where a
  // wait for each of the 100 neighbours would give at least 100.
  async function workHard() {
    for (; !is_over; pieces++) {
      await giveWay()
      for (const end = performance.now() + 25; performance.now() < end;);
    }
  }
  const work = workFor(['mallory'], workHard)
  await workFor(['mia'], () => makeSpace('New'))
  // Ends the loop in workHard. Without it the await of work at the end would never return.
  is_over = true
  expect(pieces).toBeLessThan(30)
  await work
})

test('a class that begins its projects at once waits for few looks at the disk of each', async () => {
  await makeSpace('first')
  let looks = 0
  // Node calls init for each async resource it creates, and those for file system requests have a
  // type that begins with FSREQ. The hook is enabled only after the first space exists, so what it
  // took to make that one isn't counted.
  const init = (_id: number, type: string) => void (type.startsWith('FSREQ') && looks++)
  const counting = createHook({ init }).enable()
  await makeSpace('second')
  counting.disable()
  expect(looks).toBeLessThan(15)
})

test('people who act at the same moment all win', async () => {
  const slugs = await Promise.all(Array.from({ length: 30 }, () => makeSpace('', { requested_slug: 'same' })))
  expect(new Set(slugs).size).toBe(30)

  // Equal titles can't be settled by a number as slugs are, so one call wins and the others are
  // refused. allSettled is needed because Promise.all would reject at the first refusal, and the
  // sort is there because any of the three may win.
  const twins = await Promise.allSettled([makeSpace('Twin'), makeSpace('Twin'), makeSpace('Twin')])
  expect(twins.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected', 'rejected'])

  const path_to_folder = 'spaces/twin'
  const fields = Object.fromEntries(
    ['subtitle', 'description', '$credits'].map((name) => [name, `new ${name}`]),
  )
  // All of these change one record at the same time. If an update read the record before another
  // had written it, and wrote after, the other's field or remix would be lost.
  await Promise.all([
    ...Object.entries(fields).map(([name, value]) =>
      updateFolder({ path_to_folder, data: { [name]: value } }),
    ),
    ...Array.from({ length: 20 }, (_, n) =>
      updateFolder({
        path_to_folder,
        // Given as a function, admin_meta gets the record as stored when its turn comes. A list
        // computed before the call would hold none of the entries added meanwhile, and fewer than
        // 20 would be left.
        admin_meta: (stored) => ({ $list_of_remixes: [...((stored.$list_of_remixes as []) ?? []), `r${n}`] }),
      }),
    ),
  ])
  const folder = await getFolder({ path_to_folder })
  expect(folder).toMatchObject(fields)
  expect(folder.$list_of_remixes).toHaveLength(20)
})

test('an update answers with what changed', async () => {
  await makeSpace('One', { subtitle: 'old' })
  await makeSpace('A hill')
  await makeSpace("Ms Jo-Ann O'Dad")
  const path_to_folder = 'spaces/one'
  const update = (data: Fields) => updateFolder({ path_to_folder, data })
  const $date_modified = expect.any(Date)

  // A title equal to the stored one is no change, and $path can't be set from outside, so only the
  // new date comes back.
  expect(await update({ title: 'One', $path: 'x' })).toEqual({ $date_modified })
  // null removes a field, and the answer still names it so that whoever shows the folder can drop
  // it too. An empty password is different: it is answered as an empty string, not as _active.
  expect(await update({ subtitle: null, $password: 'a' })).toEqual({
    subtitle: null,
    $password: '_active',
    $date_modified,
  })
  expect(await getFolder({ path_to_folder })).not.toHaveProperty('subtitle')
  expect(await update({ $password: '' })).toEqual({ $password: '', $date_modified })
  const letters = [
    '\u0410 hill',
    '\uff21 hill',
    'A \u04bbi\u04cfI',
    'A hi\u0307ll',
    'A h\u0131\u0307ll',
    'A h\u0131ll',
    '\u03fas Jo\u2010Ann O\u2019Da\u0501',
  ]
  // The same title with something added that shows as nothing or nearly so: a blank at the end, a
  // zero-width space, a control character, a filler letter.
  const blanks = ['A hill ', 'A \u200bhill', 'A\ufff9\ufffc hill\x01', 'A\u3164hill', 'A\u{1d159}hill']
  for (const title of ['A hill', ...letters, ...blanks])
    await expect(update({ title })).rejects.toMatchObject({ code: 'unique_field_taken', err_infos: 'title' })
  // shown as it is stored, and not turned round
  expect(await update({ title: '\u202ellih A' })).toMatchObject({ title: 'llih A' })
  // an endless one isn't even compared
  await expect(update({ title: `A hill${' '.repeat(1e6)}` })).rejects.toMatchObject({
    code: 'record_too_long',
  })

  // The root has a record as well. It is reached by a dot or by an empty path, and its $path is a
  // dot in both cases.
  await updateFolder({ path_to_folder: '.', data: { name_of_instance: 'Our school' } })
  expect(await getFolder({ path_to_folder: '' })).toMatchObject({
    name_of_instance: 'Our school',
    $path: '.',
  })
  expect((await readMetaFile('meta.txt')).tresk_version).toBe('10')
  // it is in no list, and may name a whole school
  const $contributors = Array.from({ length: 1000 }, (_, n) => `authors/maximilian-${n}`)
  expect(await updateFolder({ path_to_folder: '.', data: { $contributors } })).toMatchObject({
    $contributors,
  })
})

test('a preview is shown while it can be read', async () => {
  await makeSpace()
  const path_to_folder = 'spaces/space'
  const { meta_filename } = await importFile({ path_to_folder, req: sent({ $credits: 'me' }) })
  const changed = await updateFolder({ path_to_folder, data: { $preview: meta_filename } })
  // $preview is set as a file name but answered as the record of that file, with its full $path.
  expect(changed.$preview).toMatchObject({ $credits: 'me', $path: `${path_to_folder}/${meta_filename}` })
  expect((await getFolder({ path_to_folder })).$preview).toMatchObject({ $credits: 'me' })
  // every list would carry it
  const path_to_meta = `${path_to_folder}/${meta_filename}`
  // Makes the record of the file 100,000 characters long. The file may keep it, but the folder
  // then answers without a preview instead of failing.
  await updateFile({ path_to_meta, data: { $credits: 'me'.repeat(50_000) } })
  expect(await getFolder({ path_to_folder })).not.toHaveProperty('$preview')

  // The first name climbs out of spaces/space to the record of an author, the second is the
  // folder's own record. Both updates go through, but neither record is handed out as a preview.
  for (const secret of ['../../authors/a/meta.txt', 'meta.txt'])
    expect(await updateFolder({ path_to_folder, data: { $preview: secret } })).not.toHaveProperty('$preview')
  expect(await getFolder({ path_to_folder })).not.toHaveProperty('$preview')
})

test('a list waits for no preview with a long record', async () => {
  const path_to_folder = `spaces/${await makeSpace()}`
  const req = sent({ $credits: 'Ana, '.repeat(15_000) })
  const { meta_filename } = await importFile({ path_to_folder, req })
  const { promise: over, resolve: end } = Promise.withResolvers<void>()
  // This task stays pending until end is called, which happens only after the list has been read.
  // If the update or the list waited for its turn behind it, the test would hang here until it
  // timed out.
  const others = alone(60_000, () => over)
  await updateFolder({ path_to_folder, data: { $preview: meta_filename } })
  expect(await lookAtFolders('spaces')).toMatchObject([{ $path: path_to_folder }])
  end()
  await others
})

test('nobody fills the list that a whole class opens', async () => {
  await makeSpace()
  const path_to_type = 'spaces/space/projects'
  const make = (title: string, data: object) =>
    createFolder({ path_to_type, data: { title, requested_slug: title, ...data } })
  await make('trip', { description: 'Our trip. '.repeat(500) })
  const made_up = Array.from({ length: 230 }, (_, n) => `authors/nobody-${n}`)
  const people = { $admins: made_up, $contributors: made_up, $authors: made_up }
  // The credits alone come to 80 × 4900 = 392,000 characters, nearly twice what the list may
  // weigh, so it has to leave long fields out while it still names all 81 projects.
  const long = { ...people, $credits: 'x'.repeat(4900), keywords: ['bees'] }
  for (let n = 0; n < 80; n++) await make(`long-${n}`, long)
  const listed = await lookAtFolders(path_to_type)
  expect(JSON.stringify(listed).length).toBeLessThan(200_000)
  expect(new Set(listed.map(({ title }) => title)).size).toBe(81)
  expect(listed.find(({ title }) => title === 'trip')).toHaveProperty('description')
  // or a filter would leave them out
  expect(listed.filter(({ keywords }) => keywords)).toHaveLength(80)
})

test('publications of megabytes fill no list', async () => {
  await makeSpace()
  await createFolder({ path_to_type: 'spaces/space/projects', data: { requested_slug: 'trip' } })
  const path_to_type = 'spaces/space/projects/trip/publications'
  // as they were written when nobody counted
  const admin_meta = { template: 'edition', layout_mode: 'x'.repeat(3_900_000) }
  const folder_slugs = ['a', 'b', 'c', 'd', 'e']
  for (const requested_slug of folder_slugs) {
    await createFolder({ path_to_type, data: { requested_slug } })
    // Goes through admin_meta because data of this length would be refused for a publication.
    await updateFolder({ path_to_folder: `${path_to_type}/${requested_slug}`, admin_meta })
  }
  const listed = await lookAtFolders(path_to_type)
  expect(JSON.stringify(listed).length).toBeLessThan(10_000)
  expect(listed).toMatchObject(folder_slugs.map(() => ({ template: 'edition' })))
  const all_who_ask = await Promise.all(
    [1, 2, 3].map(() => getFolder({ path_to_folder: `${path_to_type}/a` })),
  )
  // A set compares objects by identity, so a size of 1 means that the three callers got the very
  // same object, not three copies of megabytes each. Whoever changes such a result changes it for
  // the others.
  expect(new Set(all_who_ask).size).toBe(1)
  // Whole records are asked for here, so the total is limited: four of 3.9 million characters make
  // 15.6 million and fit, a fifth would make 19.5 million. It is reported in failed, and the other
  // four are still answered.
  const { folders, failed } = await getFoldersBySlugs({ path_to_type, folder_slugs })
  expect(JSON.stringify(folders).length).toBeLessThan(17_000_000)
  expect(failed).toMatchObject([{ code: 'record_too_long' }])
})

test('thousands who ask for the same folders at once share what is read of their files', async () => {
  await makeSpace()
  await importFile({
    path_to_folder: 'spaces/space',
    req: sent({ $location: { latitude: 1, longitude: 2 } }),
  })
  const ask = () => getFoldersBySlugs({ path_to_type: 'spaces', folder_slugs: ['space'] })
  const places = (await Promise.all([ask(), ask()])).map(({ folders }) => folders[0]!.$files![0]!.$location)
  // Compares the content first, since two undefined places would pass the check for identity
  // below.
  expect(places[0]).toEqual({ latitude: 1, longitude: 2 })
  expect(places[1]).toBe(places[0])
})

test('a long list tells everybody which projects they may open, be it a whole school', async () => {
  await makeSpace()
  const path_to_type = 'spaces/space/projects'
  const $admins = Array.from({ length: 400 }, (_, n) => `authors/pupil-${n}`)
  for (let n = 0; n < 130; n++) {
    const data = { title: `trip-${n}`, requested_slug: `trip-${n}`, description: 'x'.repeat(5000) }
    await createFolder({ path_to_type, data })
    const path_to_folder = `${path_to_type}/trip-${n}`
    // Every fifth of the 130 projects, from 0 to 125, gets the admins: 26 in all. The 400 names
    // are far more than a list would want to carry for each project.
    if (n % 5 === 0) await updateFolder({ path_to_folder, admin_meta: { $admins } })
  }
  const listedFor = async (person: string) =>
    (await lookAtFolders(path_to_type, person)).filter(({ $admins }) => $admins?.includes(person))
  // Asks for the last of the 400 names, which a list cut to its first few admins would lose. The
  // person is passed along to lookAtFolders, so their own name can be kept.
  expect(await listedFor('authors/pupil-399')).toHaveLength(26)
  expect(await listedFor('authors/stranger')).toEqual([])
})

test('lists leave out what is hidden or holds no record', async () => {
  expect(await lookAtFolders('spaces')).toEqual([])
  await makeSpace('Good')
  await makeSpace('Shy')
  await createFolder({ path_to_type: 'spaces/good/projects', data: {} })
  for (const name of ['_bin', '.hidden', 'empty'])
    await mkdir(getPathToUserContent('spaces', name), { recursive: true })

  const folders = await lookAtFolders('spaces')
  expect(folders.map((folder) => folder.title).sort()).toEqual(['Good', 'Shy'])
  expect(await getFoldersCount({ path_to_folder: 'spaces/good' })).toBe(1)

  // good is asked for twice and answered once. What can't be read doesn't make the call reject:
  // each such slug lands in failed with its own code, in the order asked.
  const read = await getFoldersBySlugs({
    path_to_type: 'spaces',
    folder_slugs: ['shy', 'good', 'good', 'gone', '..'],
    can_read_folder: async ({ path_to_folder }) => path_to_folder !== 'spaces/shy',
  })
  expect(read.folders.map(({ title, $files }) => ({ title, $files }))).toEqual([
    { title: 'Good', $files: [] },
  ])
  expect(read.failed).toEqual([
    { folder_slug: 'shy', code: 'folder_private' },
    { folder_slug: 'gone', code: 'ENOENT' },
    { folder_slug: '..', code: 'invalid_path' },
  ])

  let is_open = true
  const closed_meanwhile = await getFoldersBySlugs({
    path_to_type: 'spaces',
    folder_slugs: ['good'],
    // Says yes once and no from then on: the first call finds is_open true, sets it to false and
    // returns true, the next returns false. The folder is refused only if permission is asked
    // again after the first yes, as when it is closed while being read.
    can_read_folder: async () => is_open && !(is_open = false),
  })
  expect(closed_meanwhile.failed).toEqual([{ folder_slug: 'good', code: 'folder_private' }])
})

test('where the disk takes other names for the same, a folder still has one', async () => {
  // links open things by another name, as Windows and macOS do
  await symlink('meta.txt', getPathToUserContent('META.TXT'))
  await makeSpace('Ours')
  await symlink('ours', getPathToUserContent('spaces/OURS'))
  await rename(getPathToUserContent('spaces'), getPathToUserContent('SPACES'))
  await symlink('SPACES', getPathToUserContent('spaces'))
  await symlink('ours', getPathToUserContent('spaces/on-another-disk'))
  // OURS leads to ours, which differs only in the case of its letters, so it counts as a second
  // name and is refused. A link with a wholly different name, such as on-another-disk, is let
  // through, and so is spaces although it leads to SPACES.
  await expect(getFolder({ path_to_folder: 'spaces/OURS' })).rejects.toMatchObject({ code: 'ENOENT' })
  for (const slug of ['ours', 'on-another-disk'])
    expect(await getFolder({ path_to_folder: `spaces/${slug}` })).toMatchObject({ title: 'Ours' })

  // as on some RAM disks and school drives
  vi.spyOn(realpathSync, 'native').mockImplementation(() => {
    throw Object.assign(new Error('realpath'), { code: 'EISDIR' })
  })
  // Removes only the link, not the folder it leads to, which then gets its plain name back. The
  // folder must open even though its real name can't be looked up any more.
  await rm(getPathToUserContent('spaces'))
  await rename(getPathToUserContent('SPACES'), getPathToUserContent('spaces'))
  expect(await getFolder({ path_to_folder: 'spaces/ours' })).toMatchObject({ title: 'Ours' })
})

test('numbered types never give a number twice', async () => {
  const events = runtime.settings.schema.$folders!.events!
  Object.assign(events, { slug_naming: 'sequence', slug_sequence_start: 100 })
  // None of these may set the count: 3 is below the start of 100, abc is no number, and the last
  // is 2 to the power of 53, from where adding 1 no longer gives a new number.
  for (const slug of ['3', 'abc', '9007199254740992'])
    await mkdir(getPathToUserContent('events', slug), { recursive: true })
  const make = () => createFolder({ path_to_type: 'events', data: { requested_slug: 'x' } })

  expect(await make()).toBe('100')
  await rm(getPathToUserContent('events/100'), { recursive: true })
  // 100 is free again on disk but was given once, so the count goes on from the stored last_id.
  // Below, 102 is skipped because a folder made by hand already has that name.
  expect(await make()).toBe('101')
  await mkdir(getPathToUserContent('events/102'))
  expect(await make()).toBe('103')
  expect(await readFile(getPathToUserContent('events/.slug-sequence.json'), 'utf8')).toBe(
    '{\n  "last_id": 103\n}',
  )
})

test('records stay short, since every look at a list carries them all', async () => {
  const projects = `spaces/${await makeSpace()}/projects`
  const project = await createFolder({ path_to_type: projects, data: {} })
  const in_lists = ['authors', 'chats', projects].map((path_to_type) => ({ path_to_type, longest: 20_000 }))
  const made = { path_to_type: `${projects}/${project}/publications`, longest: 500_000 }
  for (const { path_to_type, longest } of [...in_lists, made]) {
    const data = { name: 'Ana', title: 'Ana', $location: { latitude: 1, longitude: 2 } }
    const path_to_folder = `${path_to_type}/${await createFolder({ path_to_type, data })}`
    // ü takes two bytes in UTF-8, so half as many letters make the full length in bytes. Counted
    // in characters, long(20_000) would be only about 10,000 and would pass a limit it has to
    // break.
    const long = (length: number) => ({ $location: { places: 'ü'.repeat(length / 2) } })
    const change = (data: Fields) => updateFolder({ path_to_folder, data })
    await expect(change(long(longest))).rejects.toMatchObject({ code: 'record_too_long' })
    expect(await change(long(longest / 2))).toHaveProperty('$location')

    const copy = (new_meta: Fields) =>
      copyFolder({ path_to_source_folder: path_to_folder, path_to_destination_type: path_to_type, new_meta })
    // written out to be measured, a few of them would hold up everybody
    for (const name of ['x'.repeat(900), 'x'.repeat(900_000)])
      await expect(change({ $location: { [name]: Array(2000).fill({}) } })).rejects.toMatchObject({
        code: 'record_too_long',
      })
    const other = { name: 'Bea', title: 'Bea' }
    // The new fields have a name and title not yet in use, so length is the only ground for
    // refusing the copy.
    await expect(copy({ ...other, ...long(longest) })).rejects.toMatchObject({ code: 'record_too_long' })
    // as it was written when nobody counted
    await updateFolder({ path_to_folder, admin_meta: long(3 * longest) })
    expect(await copy(other)).toBeTruthy()
    // A record already over the limit can still be edited as long as its long field is left alone.
    // With a limit of 20,000 the stored 60,000 bytes may shrink to 40,000, still too long, but may
    // not grow to 60,002.
    expect(await change({ name: 'A longer name', title: 'A longer title' })).toHaveProperty('$date_modified')
    await expect(change(long(3 * longest + 2))).rejects.toMatchObject({ code: 'record_too_long' })
    expect(await change(long(2 * longest))).toHaveProperty('$location')
  }
})

test('a publication names no more pages or medias than a page can draw', async () => {
  const projects = `spaces/${await makeSpace()}/projects`
  const type = `${projects}/${await createFolder({ path_to_type: projects, data: {} })}/publications`
  const poster = `${type}/${await createFolder({ path_to_type: type, data: { title: 'Poster' } })}`
  const { meta_filename } = await importFile({ path_to_folder: poster, req: sent({ requested_slug: 'm' }) })
  const list = (length: number) => Array.from({ length }, (_, place) => ({ id: `${place}` }))
  // The same limit is kept in two places, for pages in the record of the folder and for
  // source_medias in that of a file, so both go through the same checks.
  const changes = {
    pages: (data: Fields) => updateFolder({ path_to_folder: poster, data }),
    source_medias: (data: Fields) => updateFile({ path_to_meta: `${poster}/${meta_filename}`, data }),
  }
  for (const [name, change] of Object.entries(changes)) {
    expect(await change({ [name]: list(1000) })).toHaveProperty(name)
    await expect(change({ [name]: list(1001) })).rejects.toMatchObject({ code: 'record_too_long' })
  }
  // as it was stored when nobody counted
  await updateFolder({ path_to_folder: poster, admin_meta: { pages: list(3000) } })
  // One page fewer than the 3000 stored, so it is accepted although it is far above 1000.
  // Otherwise nobody could shorten such a publication step by step.
  expect(await changes.pages({ pages: list(2999) })).toHaveProperty('pages')
})

test('a folder that came with records of its own opens no text of elsewhere', async () => {
  const path_to_folder = 'spaces/trap'
  await mkdir(getPathToUserContent(path_to_folder), { recursive: true })
  // Written straight to disk, past the checks of createFolder: the record claims a $files entry
  // whose $path lies in a chat. The title from the same record is still read, but the claimed
  // entry is not passed on.
  const files = '[["$files"]]\n"$path" = "chats/c/words.txt.meta.txt"\n"$media_filename" = "words.txt"\n'
  await writeFile(getPathToUserContent(path_to_folder, 'meta.txt'), `title = "Trap"\n${files}`)
  const folder = await getFolder({ path_to_folder })
  expect(folder.title).toBe('Trap')
  expect(folder).not.toHaveProperty('$files')
})
