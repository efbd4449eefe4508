/*
 * Moves, copies, removes, restores and imports folders on a real disk, and compares both the
 * answers and the names and texts that lie there afterwards. Every test begins with a space `s`
 * and its project `trip`, which holds the text `a.md` and the publication `book`. Many tests start
 * one action without awaiting it and let another run meanwhile, so the order in which promises are
 * started, released and awaited is part of what they check. A killed server is imitated by
 * changing folders or `archives/moves.jsonl` by hand and then calling `readDepartures`, which
 * takes up the notes as a start would.
 */
import { writeFileSync } from 'node:fs'
import {
  appendFile,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  truncate,
  utimes,
  writeFile,
} from 'node:fs/promises'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { ZipArchive } from 'archiver'
import { expect, test, vi } from 'vitest'
import type { Fields } from '#common/records.ts'
import { dev } from '../log/dev-log.ts'
import { notices } from '../notices.ts'
import { runtime } from '../runtime.ts'
import { isKeyOf, keyOf } from './address-keys.ts'
import { asideIn } from './disk/aside.ts'
import { binCleanup } from './disk/bin-cleanup.ts'
import { workFor } from './disk/queues.ts'
import {
  copyFile,
  getFile,
  getFiles,
  importFile,
  removeFile,
  restoreFileFromBin,
  updateFile,
} from './file.ts'
import {
  copyFolder,
  createFolder,
  followFolders,
  heardNow,
  moveFolder,
  getFolder,
  getFolderBinContent,
  importFolder,
  removeBinFolder,
  removeFolder,
  removeFolders,
  restoreFromBin,
  noteAccounts,
  readDepartures,
  updateFolder,
  whereIs,
} from './folder.ts'
import { allowed } from './folders/import.ts'
import { appendCreated, appendUpdated, getEntries } from './history.ts'
import { mediaMaker } from './media-maker.ts'
import { readMetaFile } from './meta-file.ts'
import { demandRoom } from './disk/free-space.ts'
import { binOf, getPathToUserContent } from './paths.ts'
import { inTurnOfFile } from './records/turns.ts'
import { upload } from './testing/content.ts'
import { useTestContent } from './testing/setup.ts'

const projects = 'spaces/s/projects'
/**
 * Sorted, since `readdir` promises no order. Names with a leading dot come first, which the tests
 * that look for `.aside` at index 0 rely on.
 */
const namesIn = async (place: string) => (await readdir(getPathToUserContent(place))).sort()
const textOf = (place: string) => readFile(getPathToUserContent(place), 'utf8')
/**
 * The title also serves as the wanted address: `Trip` becomes `trip`, or `trip-1` where that is
 * taken. Whatever `data` holds overrides both.
 */
const make = (path_to_type: string, title: string, data: Fields = {}) =>
  createFolder({ path_to_type, data: { title, requested_slug: title, ...data } })

useTestContent(async () => {
  await make('spaces', 's')
  await make(projects, 'Trip', { keywords: ['k'], $password: 'p' })
  await importFile({ path_to_folder: `${projects}/trip`, req: upload('a.md', 'text') })
  await make(`${projects}/trip/publications`, 'Book')
})

test('a copy holds everything and changes nothing of its source', async () => {
  const before = await textOf(`${projects}/trip/meta.txt`)
  // One link leads to a folder that contains the project itself, and the next one to itself. A
  // copy that followed the first would go round in circles, and opening the second fails.
  await symlink(getPathToUserContent('spaces'), getPathToUserContent(projects, 'trip', 'elsewhere'))
  await symlink('round', getPathToUserContent(projects, 'trip', 'round'))
  const source = { path_to_source_folder: `${projects}/trip`, path_to_destination_type: projects }
  // Both copies want the same address at the same time. Which of them gets `trip-copy` is left
  // open, so the answers are sorted, while `copies[1]` is still that of the second call.
  const copies = await Promise.all([
    copyFolder(source),
    copyFolder({ ...source, new_meta: { title: 'Other' } }),
  ])
  expect(copies.toSorted()).toEqual([`${projects}/trip-copy`, `${projects}/trip-copy-1`])
  expect(await getFolder({ path_to_folder: copies[1] })).toMatchObject({ title: 'Other', keywords: ['k'] })
  expect(await textOf(`${copies[0]}/a.md`)).toBe('text')
  expect(await namesIn(`${copies[0]}/publications`)).toEqual(['book'])
  expect(await textOf(`${projects}/trip/meta.txt`)).toBe(before)

  const copy = (more: object) => copyFolder({ ...source, ...more })
  await expect(copy({ new_meta: { title: 'Trip' } })).rejects.toMatchObject({ code: 'unique_field_taken' })
  // Places outside the content, a single space, a bin, a type inside the source itself and a space
  // that doesn't exist are all refused. The second argument of `expect` names the place that
  // failed.
  for (const path_to_destination_type of [
    '../x',
    '/tmp',
    'thumbs',
    'spaces/s',
    `${projects}/_bin`,
    `${projects}/trip/publications`,
    'spaces/gone/projects',
  ])
    await expect(copy({ path_to_destination_type }), path_to_destination_type).rejects.toThrow()
  // None of the refused copies has left a folder behind, not even a half-filled one.
  expect(await namesIn(projects)).toEqual(['trip', 'trip-copy', 'trip-copy-1'])
  await make('spaces', 'other')
  // Called this way the same function moves, so the address stays `trip` and gets no `-copy`.
  const moved = copy({ path_to_destination_type: 'spaces/other/projects', is_copy_or_move: 'move' })
  expect(await moved).toBe('spaces/other/projects/trip')
})

test('a moved folder brings everything along', async () => {
  const path_to_folder = `${projects}/trip`
  await make('spaces', 'other')
  const path_to_destination_type = 'spaces/other/projects'
  const move = (more: object = {}) => moveFolder({ path_to_folder, path_to_destination_type, ...more })
  for (const elsewhere of ['spaces', `${projects}/_bin`, 'spaces/gone/projects', '../x'])
    await expect(move({ path_to_destination_type: elsewhere }), elsewhere).rejects.toThrow()

  // The namesake at the destination holds both the title and the address. The title makes the
  // first move fail, while the address only gets a number: with the title `Walk`, the project
  // arrives as `trip-1`.
  await make(path_to_destination_type, 'Trip')
  await expect(move({ new_meta: { title: 'Trip' } })).rejects.toMatchObject({ code: 'unique_field_taken' })
  const moved = `${path_to_destination_type}/trip-1`
  expect(await move({ new_meta: { title: 'Walk' } })).toBe(moved)
  expect(await namesIn(projects)).toEqual([])
  expect(await namesIn(`${moved}/publications`)).toEqual(['book'])
  expect(await getFolder({ path_to_folder: moved })).toMatchObject({ title: 'Walk', keywords: ['k'] })
  expect((await getFile({ path_to_meta: `${moved}/a.md.meta.txt` })).$content).toBe('text')
})

test('where folders went is known after a restart, also when the server was killed as one was about to leave', async () => {
  await make('spaces', 'other')
  const [trip, moved] = [`${projects}/trip`, 'spaces/other/projects/trip']
  // A number taken before the move stands for somebody who knew the folder then. `whereIs` with
  // this number follows the departures since, and without a number it speaks of the folder that is
  // there now.
  const heard = heardNow()
  await moveFolder({ path_to_folder: trip, path_to_destination_type: 'spaces/other/projects' })
  await make(projects, 'Trip')
  const notes = getPathToUserContent('archives', 'moves.jsonl')
  // Each note starts with a line break, so that it stands on a line of its own even after one that
  // broke off. Its number is the one that follows the last known departure.
  const note = (line: object) => appendFile(notes, `\n${JSON.stringify({ number: heardNow() + 1, ...line })}`)
  const whereabouts = async () => [
    await whereIs(trip, heard),
    await whereIs(trip),
    await whereIs(moved, heard),
  ]

  // This line ends in the middle, as a kill during writing would leave it. The note after it tells
  // of a move that never took place, since the folder still lies at `moved`.
  await appendFile(notes, '\n{"number":')
  await note({ from: moved, to: 'spaces/s/projects/trip-1' })
  for (let starts = 0; starts < 2; starts++) {
    await readDepartures()
    expect(await whereabouts()).toEqual([moved, trip, moved])
    // Now a folder exists at the address that the unfinished move named. The second start must
    // still not take that move for done and lead people from `moved` to this stranger.
    if (starts === 0) await make(projects, 'Trip 1')
  }
  await removeFolder({ path_to_folder: moved })
  await removeBinFolder({ path_to_folder_in_bin: 'spaces/other/projects/_bin/trip' })
  await make('spaces/other/projects', 'Trip')
  await readDepartures()
  // The project that was known is gone for good, so its former addresses lead nowhere, although
  // another `Trip` lies at each of them.
  expect(await whereabouts()).toEqual([undefined, trip, undefined])
})

test('whoever knew a project that was deleted is not led to a namesake that comes back from the bin', async () => {
  const trip = `${projects}/trip`
  const remove = () => removeFolder({ path_to_folder: trip })
  const restore = () => restoreFromBin({ path_to_folder_in_bin: `${projects}/_bin/trip` })
  // Two numbers are kept, one for those who knew the first project and one for those who knew its
  // namesake. The address is the same, so only the number can tell them apart.
  const heard = heardNow()
  await remove()
  // the deleted one goes along and comes back
  await removeFolder({ path_to_folder: 'spaces/s' })
  await restoreFromBin({ path_to_folder_in_bin: 'spaces/_bin/s' })
  await make(projects, 'Trip')
  const heard_of_next = heardNow()
  // The bin already holds the first project under the name `trip` when the namesake goes there. If
  // its way back were taken for that of the first one, `heard` would lead to the wrong project.
  for (let times = 0; times < 2; times++) {
    await remove()
    await restore()
  }
  // The first round asks what the server remembers, the second what it has read from the notes.
  // Both must give the same answer.
  for (let starts = 0; starts < 2; starts++) {
    expect([await whereIs(trip, heard), await whereIs(trip, heard_of_next)]).toEqual([undefined, trip])
    await readDepartures()
  }
})

test('nor to one in a project that has moved meanwhile: whoever knew a deleted book finds none', async () => {
  const pubs = (space: string) => `spaces/${space}/projects/trip/publications`
  await make('spaces', 'other')
  const heard = heardNow()
  await removeFolder({ path_to_folder: `${pubs('s')}/book` })
  // The bin travels with the project, so the deleted book now lies under another address. The
  // namesake then uses that same address in the bin, and following addresses alone would end at
  // the wrong book.
  await moveFolder({ path_to_folder: `${projects}/trip`, path_to_destination_type: 'spaces/other/projects' })
  await make(pubs('other'), 'Book')
  await removeFolder({ path_to_folder: `${pubs('other')}/book` })
  await restoreFromBin({ path_to_folder_in_bin: `${pubs('other')}/_bin/book` })
  expect(await whereIs(`${pubs('s')}/book`, heard)).toBe(undefined)
})

test('earlier versions of texts are where their folder went, also when the server was killed meanwhile', async () => {
  await make('spaces', 'other')
  const to = 'spaces/other/projects/trip'
  const archives = (place: string) => getPathToUserContent('archives', place)
  await mkdir(path.dirname(getPathToUserContent(to)))
  await mkdir(archives(`${projects}/trip/a`), { recursive: true })
  await appendFile(archives(`${projects}/trip/a/1.md`), 'earlier')
  // The folder is moved by hand, while its earlier texts stay under the old address. This is the
  // state after a kill between the two steps.
  await rename(getPathToUserContent(projects, 'trip'), getPathToUserContent(to))
  const line = `\n${JSON.stringify({ number: heardNow() + 1, from: `${projects}/trip`, to })}`
  // In the second round the same note is read again, although the texts have moved already. They
  // must neither be lost nor be replaced by an empty place.
  for (let kills = 0; kills < 2; kills++) {
    await appendFile(archives('moves.jsonl'), line)
    await readDepartures()
    expect(await textOf(`archives/${to}/a/1.md`)).toBe('earlier')
  }
})

test('what changes in a folder with its place has changed after a kill, wherever the folder is by then', async () => {
  const [trip, moved, changes] = [`${projects}/trip`, `${projects}/walk`, 'spaces/.aside-changes']
  const at = (...pieces: string[]) => getPathToUserContent(...pieces)
  await mkdir(at('archives'), { recursive: true })
  const write = async (text: string) => {
    // Without `recursive` this fails if the folder exists, so the second call of `write` also
    // proves that the first changes were cleared away.
    await mkdir(at(changes))
    for (const name of ['a.md', 'removed.md']) await writeFile(at(changes, name), text)
  }
  // `end` decides whether the note is closed by a line break or is left as the last, open line of
  // the file.
  const restart = async (line: object, end = '') => {
    const number = heardNow() + 1
    await appendFile(at('archives/moves.jsonl'), `\n${JSON.stringify({ number, ...line })}${end}`)
    await readDepartures()
  }
  await write('changed')
  const line = { from: trip, to: moved, changes }
  // The folder hasn't left yet, so the changes that belong to its new place must not be applied.
  // They must not be thrown away either, as the next start still needs them.
  await restart(line)
  expect(await textOf(`${trip}/a.md`)).toBe('text')
  await rename(at(trip), at(moved))
  await restart(line)
  expect(await textOf(`${moved}/a.md`)).toBe('changed')
  await write('changed once it had left')
  await restart(line, '\n')
  expect(await textOf(`${moved}/a.md`)).toBe('changed once it had left')
  // nothing stays that could replace what people write from now on
  expect(await namesIn('spaces')).toEqual(['s'])
  // The changes also held a `removed.md`, but the folder has no such file any more. Applying them
  // replaces what is there and brings nothing back.
  expect(await namesIn(moved)).not.toContain('removed.md')
  // Paths that lead outside, a number in place of a path and a note without paths are passed over,
  // and the valid move before them still counts.
  for (const odd of [{ from: '../x' }, { from: moved, to: '../x' }, { from: 5 }, {}]) await restart(odd)
  expect(await whereIs(trip, 0)).toBe(moved)
  // The undefined number overrides the one from `restart` and `JSON.stringify` leaves it out, so
  // the line is just `{}`. Counting must go on after it, or the next move would not be newer than
  // `heard`.
  await restart({ number: undefined }, '\n')
  const heard = heardNow()
  await restart({ from: moved, to: trip }, '\n')
  expect(await whereIs(moved, heard)).toBe(trip)
})

test('the server starts however often somebody has removed folders', async () => {
  const notes = getPathToUserContent('archives', 'moves.jsonl')
  const heard = heardNow()
  await mkdir(path.dirname(notes), { recursive: true })
  // `truncate` needs a file that exists, so an empty one is made first and then stretched with
  // zero bytes. At 600 million bytes it is longer than the longest string V8 can hold, about 536
  // million characters, so it can't be read as one text. The note that counts stands at its very
  // end.
  await appendFile(notes, '')
  await truncate(notes, 600_000_000)
  await appendFile(notes, `\n${JSON.stringify({ number: heard + 1, from: 'spaces/a', to: 'spaces/b' })}\n`)
  await readDepartures()
  expect(await whereIs('spaces/a', heard)).toBe('spaces/b')
})

test('what is meant for a project follows it also when somebody has removed the file that knows of earlier moves', async () => {
  await make('spaces', 'other')
  const [trip, moved] = [`${projects}/trip`, 'spaces/other/projects/trip']
  const move = (from: string, to: string) =>
    moveFolder({ path_to_folder: from, path_to_destination_type: path.posix.dirname(to) })
  await move(trip, moved)
  await move(moved, trip)
  // The number is taken after two moves, before the file goes. If counting began again from the
  // start, the next move would seem older than `heard` and nobody would be led to the new place.
  const heard = heardNow()
  await rm(getPathToUserContent('archives', 'moves.jsonl'))
  await readDepartures()
  await move(trip, moved)
  await make(projects, 'Trip')
  expect(await whereIs(trip, heard)).toBe(moved)
})

test('what fails because its folder went away for a moment is done again', async () => {
  await make('spaces', 'other')
  const move = (path_to_folder: string, path_to_destination_type: string) =>
    moveFolder({ path_to_folder, path_to_destination_type })
  let tries = 0
  async function read(path_to_folder: string) {
    if (++tries > 1) return textOf(`${path_to_folder}/a.md`)
    const moved = await move(path_to_folder, 'spaces/other/projects')
    // The error is held back until the folder has returned. `read` then throws it while the folder
    // is at its old address again, so a retry that only looked for a new address would have
    // nothing to follow.
    const [text] = await Promise.allSettled([textOf(`${path_to_folder}/a.md`)])
    await move(moved, projects)
    if (text.status === 'rejected') throw text.reason
  }
  // The first try returns undefined if its reading succeeds, so only a second call can give
  // `text`.
  expect(await followFolders().retry(`${projects}/trip`, read)).toBe('text')
})

test('people go on writing while a project that is to move waits for a film, and it waits for no line of changes', async () => {
  const trip = `${projects}/trip`
  await make('spaces', 't')
  await importFile({ path_to_folder: trip, req: upload('b.md', 'text') })
  const write = (name: string, $content: string) =>
    updateFile({ path_to_meta: `${trip}/${name}.md.meta.txt`, data: { $content } })
  const [film, others] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  // The folder is held in place until `film` is resolved, as by a long upload, and the move that
  // starts next has to wait for it.
  const filling = followFolders().stay(trip, () => film.promise)
  const moving = moveFolder({ path_to_folder: trip, path_to_destination_type: 'spaces/t/projects' })
  // pages ask before each change
  expect(await whereIs(trip, heardNow())).toBe(trip)
  // This would hang if the waiting move already kept writers out, since the film is only released
  // further down.
  await write('a', 'written meanwhile')

  // A job that doesn't end yet takes the turn of `b.md`, so the write that follows waits behind
  // it.
  const before = inTurnOfFile(`${trip}/b.md.meta.txt`, () => others.promise)
  // The expectation is attached at once, because the write fails during later awaits. It must fail
  // rather than reach the file of the same name in the next project.
  const late = expect(write('b', 'late')).rejects.toMatchObject({ code: 'ENOENT' })
  // From here the move can go on although the line for `b.md` still stands. If it waited for that
  // line as well, `await moving` would never end.
  film.resolve()
  const moved = await moving
  await make(projects, 'Trip')
  await importFile({ path_to_folder: trip, req: upload('b.md', 'of another project') })
  // The late write gets its turn only when another project with its own `b.md` lies at the old
  // address.
  others.resolve()
  await Promise.all([filling, before, late])
  expect([await textOf(`${moved}/a.md`), await textOf(`${trip}/b.md`)]).toEqual([
    'written meanwhile',
    'of another project',
  ])
})

test('files that are copied while both their projects move arrive at the new place', async () => {
  await make('spaces', 'other')
  await make(projects, 'Album')
  // The copies are started first and not awaited, so the moves of the source and of the
  // destination fall among them.
  const copies = Array.from({ length: 20 }, () =>
    copyFile({
      path_to_meta: `${projects}/trip/a.md.meta.txt`,
      path_to_destination_folder: `${projects}/album`,
      new_meta: { caption: 'copied' },
    }),
  )
  const [album] = await Promise.all(
    ['album', 'trip'].map((slug) =>
      moveFolder({
        path_to_folder: `${projects}/${slug}`,
        path_to_destination_type: 'spaces/other/projects',
      }),
    ),
  )
  const names = await Promise.all(copies)
  const files = await getFiles({ path_to_folder: album! })
  // The answers name the copies, and each of the twenty must be in the moved album exactly once,
  // whichever folder moved first.
  expect(files.map(({ $path }) => path.basename($path))).toEqual(names.toSorted())
  for (const file of files) expect(file).toMatchObject({ caption: 'copied', $content: 'text' })
})

test('a film that is copied while its space is removed leaves nothing behind', async () => {
  const path_to_folder = `${projects}/trip`
  // The text grows to 100 million bytes, so that copying it takes long enough for the removal to
  // fall in between.
  await truncate(getPathToUserContent(path_to_folder, 'a.md'), 100_000_000)
  const asides = async () =>
    (await readdir(getPathToUserContent('spaces'), { recursive: true })).filter((name) =>
      name.includes('.aside'),
    )
  const copying = copyFile({
    path_to_meta: `${path_to_folder}/a.md.meta.txt`,
    path_to_destination_folder: path_to_folder,
  })
  // The handler is in place before the removal, since the copy may fail at any of the awaits
  // below.
  const refused = expect(copying).rejects.toMatchObject({ code: 'not_found' })
  // The temporary file shows that the copy has begun. Removing the space earlier would only test a
  // copy that never started.
  await vi.waitFor(async () => expect(await asides()).not.toEqual([]), { interval: 1 })
  await removeFolder({ path_to_folder: 'spaces/s' })
  await refused
  expect(await asides()).toEqual([])
})

test('a text that waits to be copied while its project moves is never that of the next project there', async () => {
  const trip = `${projects}/trip`
  await make('spaces', 'other')
  await make(projects, 'Films')
  const path_to_destination_folder = `${projects}/films`
  await importFile({ path_to_folder: path_to_destination_folder, req: upload('film.md', 'film') })
  await truncate(getPathToUserContent(path_to_destination_folder, 'film.md'), 100_000_000)
  const copy = (path_to_meta: string) => copyFile({ path_to_meta, path_to_destination_folder })
  // Twenty copies of a large file go ahead, so the copy of `a.md` is likely to be waiting when its
  // project moves.
  const films = Array.from({ length: 20 }, () => copy(`${path_to_destination_folder}/film.md.meta.txt`))
  const copying = copy(`${trip}/a.md.meta.txt`)
  await moveFolder({ path_to_folder: trip, path_to_destination_type: 'spaces/other/projects' })
  await make(projects, 'Trip')
  await importFile({ path_to_folder: trip, req: upload('a.md', 'of somebody else') })
  // Another project with an `a.md` lies at the old address by now. The copy must hold the text of
  // the project for which it was asked.
  const copied = await getFile({ path_to_meta: `${path_to_destination_folder}/${await copying}` })
  expect(copied.$content).toBe('text')
  await Promise.all(films)
})

test('what somebody had of a folder ends before another one comes to its address', async () => {
  const trip = `${projects}/trip`
  // The key belongs to the address of the bin. It must still be valid here, or the check after the
  // removal would prove nothing.
  const key = keyOf(binOf(trip))
  expect(isKeyOf(binOf(trip), key)).toBe(true)
  const told: string[] = []
  notices.on('folderLeft', (from, to) => told.push(`${from} has left for ${to}`))
  notices.on('folderArrives', (path) => told.push(`${path} arrives`))
  let next: Promise<string> | undefined
  // The new project is started inside the removal but not awaited there, so `settle` ends at once.
  // `next` keeps the promise for later.
  const settle = async () => void (next = make(projects, 'Trip'))
  await removeFolder({ path_to_folder: trip, settle })
  expect(await next).toBe('trip')
  expect(isKeyOf(binOf(trip), key)).toBe(false)
  await make('spaces', 'other')
  await moveFolder({ path_to_folder: trip, path_to_destination_type: 'spaces/other/projects' })
  const moved = 'spaces/other/projects/trip'
  // A removal names no new place, hence `undefined`. It is told before the next project arrives
  // there, whereas a move tells of the arrival first and of the departure after it.
  expect(told).toEqual([
    `${trip} has left for undefined`,
    `${trip} arrives`,
    'spaces/other arrives',
    `${moved} arrives`,
    `${trip} has left for ${moved}`,
  ])

  const key_there = keyOf(binOf(moved))
  // Renamed behind the server's back, the folder leaves without a notice. The key has to end all
  // the same when the next project takes the address.
  await rename(getPathToUserContent(moved), getPathToUserContent(`${moved} of last year`))
  expect(await make('spaces/other/projects', 'Trip!')).toBe('trip')
  expect(isKeyOf(binOf(moved), key_there)).toBe(false)
})

test('a file that is deleted for good while its project moves is in neither place', async () => {
  await make('spaces', 'other')
  await updateFolder({ path_to_folder: '.', data: { remove_permanently: true } })
  const path_to_folder = `${projects}/trip`
  let moving: Promise<string> | undefined
  // The move starts from within the removal. `??=` keeps it to one however often `admit` is
  // called, and the pause gives it time to get in the way.
  const admit = async () => {
    moving ??= moveFolder({ path_to_folder, path_to_destination_type: 'spaces/other/projects' })
    await pause(100)
  }
  await removeFile({ path_to_meta: `${path_to_folder}/a.md.meta.txt`, admit })
  expect(await getFiles({ path_to_folder: (await moving)! })).toEqual([])
})

test('binned files that come back while their project moves arrive at its new place', async () => {
  await make('spaces', 'other')
  const path_to_folder = `${projects}/trip`
  const binned = Array.from({ length: 10 }, (_, n) => `${n}.md.meta.txt`)
  for (const name of binned) {
    await importFile({ path_to_folder, req: upload(name.replace('.meta.txt', ''), 'text') })
    await removeFile({ path_to_meta: `${path_to_folder}/${name}` })
  }
  // All ten are started together and the move right after them, so some may still be in the bin
  // when the project leaves.
  const restoring = binned.map((meta_filename) => restoreFileFromBin({ path_to_folder, meta_filename }))
  const moved = await moveFolder({ path_to_folder, path_to_destination_type: 'spaces/other/projects' })
  // The answers equal the names in the bin, so none was given another name on its way back.
  expect(await Promise.all(restoring)).toEqual(binned)
  const files = await getFiles({ path_to_folder: moved })
  expect(files.map(({ $path }) => path.basename($path))).toEqual([...binned, 'a.md.meta.txt'])
  expect(await namesIn(`${moved}/_bin`)).toEqual([])
})

// Each row names the source within the project and where its copy is expected. The copy of the
// project stays in the old space, as its destination didn't move. That of the publication is found
// in the new space, because its destination belongs to the project that left.
test.each([
  { what: 'a project that moves', source: '', type: projects, copy: `${projects}/trip-copy` },
  {
    what: 'a publication whose project moves',
    source: '/publications/book',
    type: `${projects}/trip/publications`,
    copy: 'spaces/other/projects/trip/publications/book-copy',
  },
])('the copy of $what meanwhile holds everything', async ({ source, type, copy }) => {
  await make('spaces', 'other')
  const path_to_folder = `${projects}/trip`
  const path_to_source_folder = path_to_folder + source
  // Five hundred files make the copy last long enough for the move to begin before it is complete.
  for (let n = 0; n < 500; n++) await writeFile(getPathToUserContent(`${path_to_source_folder}/${n}.txt`), '')
  const names = await namesIn(path_to_source_folder)
  const copying = copyFolder({ path_to_source_folder, path_to_destination_type: type })
  // A name that starts with `.aside` in `spaces` shows that copying is under way. The dot sorts it
  // to the front.
  await vi.waitFor(async () => expect((await namesIn('spaces'))[0]).toMatch(/^\.aside/), { interval: 1 })
  await moveFolder({ path_to_folder, path_to_destination_type: 'spaces/other/projects' })
  expect(await copying).toBe(copy)
  expect(await namesIn(copy)).toEqual(names)
  // For the publication nothing is left at the old place, and for the project only its copy is.
  expect(await namesIn(projects)).toEqual(source ? [] : ['trip-copy'])
})

test('the copy of a project that closes meanwhile is closed, too', async () => {
  const path_to_folder = `${projects}/trip`
  const copying = copyFolder({ path_to_source_folder: path_to_folder, path_to_destination_type: projects })
  await vi.waitFor(async () => expect((await namesIn('spaces'))[0]).toMatch(/^\.aside/), { interval: 1 })
  // The source is closed after copying has begun. With the record from the beginning, the copy
  // would stay open to people whom the source now shuts out.
  await updateFolder({ path_to_folder, data: { $status: 'invisible' } })
  expect(await getFolder({ path_to_folder: await copying })).toMatchObject({ $status: 'invisible' })
})

test('a removed folder waits in the bin and comes back', async () => {
  const path_to_folder = `${projects}/trip`
  const path_to_meta = `${path_to_folder}/a.md.meta.txt`
  await updateFile({ path_to_meta, data: { $content: 'new' } })
  // This read lets the server remember the file, so the check after the removal would also notice
  // an answer from memory.
  await getFile({ path_to_meta })
  await make(projects, 'Old')
  await removeFolder({ path_to_folder: `${projects}/old` })
  await removeFolder({ path_to_folder })
  await expect(getFile({ path_to_meta })).rejects.toThrow('ENOENT')
  await expect(removeFolder({ path_to_folder })).rejects.toThrow('ENOENT')
  // The folder for earlier versions is still there but holds nothing of the removed projects.
  expect(await namesIn('archives/spaces/s/projects')).toEqual([])

  const { size, items } = await getFolderBinContent({ path_to_type: projects })
  expect(size).toBeGreaterThan(0)
  // What was removed last comes first, since `Old` went to the bin before `Trip`.
  expect(items.map(({ title }) => title)).toEqual(['Trip', 'Old'])
  expect(items[0]).toMatchObject({ $path: `${projects}/_bin/trip`, $infos: { size: expect.any(Number) } })

  await make(projects, 'Trip', { description: 'second' })
  const path_to_folder_in_bin = `${projects}/_bin/trip`
  // The address is taken by the second `Trip`, so the first comes back beside it instead of
  // replacing it.
  expect(await restoreFromBin({ path_to_folder_in_bin })).toBe(`${projects}/trip-1`)
  expect(await getFiles({ path_to_folder: `${projects}/trip-1` })).toMatchObject([{ $content: 'new' }])

  // The first project has left the bin, so the second one gets the name `trip` there. The
  // description shows which of the two it is.
  await removeFolder({ path_to_folder })
  const [binned] = (await getFolderBinContent({ path_to_type: projects })).items
  expect(binned).toMatchObject({ description: 'second' })
  await removeBinFolder({ path_to_folder_in_bin })
  expect(await namesIn(`${projects}/_bin`)).toEqual(['old'])
  // A living project, the root and a whole bin are refused, since only a folder inside a bin may
  // be deleted for good this way.
  for (const place of [path_to_folder, '.', 'spaces/_bin'])
    await expect(removeBinFolder({ path_to_folder_in_bin: place })).rejects.toThrow()
})

test('nobody waits for a new project while a large one in the bin makes way for its namesake', async () => {
  const path_to_folder = `${projects}/trip`
  // Deleting ten thousand files takes time, which the removal of the namesake has to spend, as the
  // first project occupies its name in the bin.
  for (let n = 0; n < 10_000; n++) writeFileSync(getPathToUserContent(path_to_folder, `${n}.jpg`), '')
  await removeFolder({ path_to_folder })
  await make(projects, 'Trip')
  const done: string[] = []
  let making: Promise<unknown> | undefined
  // The other project is started once, from within the removal, and notes when it is done.
  const admit = async () => void (making ??= make(projects, 'Other').then(() => done.push('made')))
  await removeFolder({ path_to_folder, admit })
  done.push('removed')
  await making
  // `made` comes first only if the creation doesn't have to wait until the large folder is
  // deleted.
  expect(done).toEqual(['made', 'removed'])
  expect(await namesIn(`${projects}/_bin/trip`)).toEqual(['meta.txt'])
})

test('a project can be removed from a full disk, to make room', async () => {
  // `node:fs/promises` exports no class for its file handles, so one file is opened just to reach
  // their prototype. From then on `sync` fails on every handle with the code of a full disk.
  const file = await open(getPathToUserContent('meta.txt'))
  const refusal = Object.assign(new Error('full'), { code: 'ENOSPC' })
  vi.spyOn(Object.getPrototypeOf(file), 'sync').mockRejectedValue(refusal)
  await file.close()
  await removeFolder({ path_to_folder: `${projects}/trip` })
  await removeBinFolder({ path_to_folder_in_bin: `${projects}/_bin/trip` })
  expect(await namesIn(`${projects}/_bin`)).toEqual([])
})

test('who may not empty the bin deletes nothing in it by removing a namesake', async () => {
  // Permission is refused at the level of the space. The removal itself still succeeds, but it
  // must not clear the way by deleting what is in the bin.
  const admit = async (path_to_folder: string) => {
    if (path_to_folder === 'spaces/s') throw new Error('not allowed')
  }
  const path_to_folder = `${projects}/trip`
  await removeFolder({ path_to_folder })
  await make(projects, 'Trip')
  await removeFolder({ path_to_folder, admit })
  // The second project gets a number in the bin, and the first keeps its name and its files.
  expect(await namesIn(`${projects}/_bin`)).toEqual(['trip', 'trip-1'])
  expect(await namesIn(`${projects}/_bin/trip`)).toContain('a.md')
})

test('who gets the address of a removed folder gets none of its earlier texts', async () => {
  // Earlier texts lie under an address that has no folder, as if they had been left over from a
  // removed one.
  await mkdir(getPathToUserContent('archives', projects, 'diary/notes'), { recursive: true })
  expect(await make(projects, 'diary')).toBe('diary')
  expect(await namesIn(`archives/${projects}`)).not.toContain('diary')
})

test('a batch removes what it can and never more than it names', async () => {
  await updateFolder({ path_to_folder: '.', data: { remove_permanently: true } })
  // A file lies where a folder is expected, so nothing can be done about earlier versions. The
  // removal has to succeed in spite of it.
  await writeFile(getPathToUserContent('archives'), 'in the way of the versions of texts')
  const folder_slugs = ['trip', 'gone', 'trip', '', '.', '..', '../projects', '_bin']
  const { success, failed } = await removeFolders({ path_to_type: projects, folder_slugs })
  expect(success).toEqual(['trip'])
  // Eight names give seven results: one success, `gone`, and five that aren't names of a folder in
  // this place. The second `trip` is dropped without being counted as a failure.
  expect(failed.map(({ code }) => code)).toEqual(['ENOENT', ...Array(5).fill('invalid_path')])
  await expect(removeFolder({ path_to_folder: '.' })).rejects.toThrow()
  // The entries `.`, `..` and `../projects` would have reached the list of projects or the space
  // above it, and both are still there.
  expect(await namesIn('spaces/s')).toEqual(['meta.txt', 'projects'])
  expect(await namesIn(projects)).toEqual([])
})

test('what follows from a removal waits for no others that are removed with it', async () => {
  await make(projects, 'Party')
  const left: string[][] = []
  // The names are read each time `settle` is called. `party` in the first list shows that it runs
  // after each folder and not once at the end.
  const settle = async () => void left.push((await namesIn(projects)).filter((name) => name !== '_bin'))
  await removeFolders({ path_to_type: projects, folder_slugs: ['trip', 'party'], settle })
  expect(left).toEqual([['party'], []])
})

test('a batch never removes what has taken the place of something in it meanwhile', async () => {
  for (const title of ['Album', 'Party']) await make(projects, title)
  await make('spaces', 'other')
  const party = { path_to_folder: `${projects}/party`, path_to_destination_type: 'spaces/other/projects' }
  // After the first removal `party` moves away, and after the second a new one is made at its
  // address. A third call of `settle` would find no action left and throw.
  const meanwhile = [() => moveFolder(party), () => make(projects, 'Party')]
  const done: Promise<string>[] = []
  const settle = async () => void done.push(meanwhile.shift()!())
  const folder_slugs = ['trip', 'album', 'party']
  // `party` is not among the successes, although a folder of that name exists when its turn may
  // come: it isn't the one that the batch was asked to remove.
  const { success } = await removeFolders({ path_to_type: projects, folder_slugs, settle })
  expect([success, await Promise.all(done)]).toEqual([
    ['trip', 'album'],
    ['spaces/other/projects/party', 'party'],
  ])
  expect(await namesIn(projects)).toContain('party')
})

test('the path of an account never passes to somebody else', async () => {
  const join = () =>
    createFolder({ path_to_type: 'authors', data: { name: 'Ana', requested_slug: 'ana', $password: 'a' } })
  expect(await join()).toBe('ana')
  await removeFolder({ path_to_folder: 'authors/ana' })
  // The first account is only in the bin, yet its address is not given again. Otherwise its return
  // two lines below would meet a stranger there.
  expect(await join()).toBe('ana-1')
  expect(await restoreFromBin({ path_to_folder_in_bin: 'authors/_bin/ana' })).toBe('authors/ana')
  await removeFolder({ path_to_folder: 'authors/ana' })
  await removeBinFolder({ path_to_folder_in_bin: 'authors/_bin/ana' })
  await removeFolder({ path_to_folder: 'authors/ana-1' })
  // Both earlier accounts are out of the way by now, the first even for good. Still the number
  // goes on to 2.
  expect(await join()).toBe('ana-2')

  // by hand: one that signed up here, and one that had been brought by hand, too
  await mkdir(getPathToUserContent('authors/ben'))
  // `ben` was made with `mkdir` and not by signing up, so only this call can take note of it
  // before both folders are deleted by hand.
  await noteAccounts()
  for (const name of ['ana-2', 'ben']) await rm(getPathToUserContent(`authors/${name}`), { recursive: true })
  expect(await join()).toBe('ana-3')
  const data = { name: 'Ben', requested_slug: 'ben' }
  expect(await createFolder({ path_to_type: 'authors', data })).toBe('ben-1')
})

test('nor does that of somebody who left before this was noted', async () => {
  const join = (name: string) =>
    createFolder({ path_to_type: 'authors', data: { name, requested_slug: name } })
  // Both people are named in records, one as an administrator of the place and one as a
  // contributor to a project, but neither has a folder under `authors`.
  await writeFile(getPathToUserContent('meta.txt'), '"$admins" = [ "authors/marie" ]')
  await writeFile(getPathToUserContent(`${projects}/trip/meta.txt`), "'$contributors' = ['authors/leo']")
  await noteAccounts()
  for (const name of ['marie', 'leo']) expect(await join(name)).toBe(`${name}-1`)
  // whoever is named later may still come, with an archive of last year
  await writeFile(getPathToUserContent('meta.txt'), '"$admins" = [ "authors/nina" ]')
  // A later call takes no names from the records any more, so `nina` gets her address without a
  // number.
  await noteAccounts()
  expect(await join('nina')).toBe('nina')
})

/** The library that packs archives cleans their names, so `UP` stands for `..` and `@` for a first slash. */
async function zipOf(entries: Record<string, string>): Promise<string> {
  // Nothing is compressed, so the names and contents stand in the bytes as they are. Both
  // replacements keep the length, two signs for two and one for one, so the sizes and positions
  // noted in the archive still hold. A content with `UP` or `@` would no longer match its
  // checksum.
  const archive = new ZipArchive({ store: true })
  for (const [name, content] of Object.entries(entries)) {
    // A content that begins with `->` makes a link, and what follows the arrow is its target.
    if (content.startsWith('->')) archive.symlink(name, content.slice(2))
    else archive.append(content, { name })
  }
  // Not awaited, because the archive is a stream and can only end while somebody reads it, which
  // the next line does.
  void archive.finalize()
  const bytes = await buffer(archive)
  // In `latin1` each byte is one character, so callers get the same bytes back with
  // `Buffer.from(…, 'latin1')`.
  return bytes.toString('latin1').replaceAll('UP', '..').replaceAll('@', '/')
}

test('of the copies that one person wants at once, few are under way', async () => {
  const { promise: over, resolve: goOn } = Promise.withResolvers<void>()
  const begun = new Set<number>()
  const copies = Array.from({ length: 6 }, (_, n) =>
    workFor(['home', 'authors/ana'], () =>
      copyFolder({
        path_to_source_folder: `${projects}/trip`,
        path_to_destination_type: projects,
        new_meta: { title: `Trip ${n}` },
        // Each copy reports here that it has begun and then waits until `goOn` is called, so those
        // under way can be counted at leisure.
        async fit() {
          begun.add(n)
          await over
          return {}
        },
      }),
    ),
  )
  await expect.poll(() => begun.size).toBe(2)
  // Reaching two isn't enough, as a third might start a moment later. The pause gives it the
  // chance to.
  await pause(200)
  expect(begun.size).toBe(2)
  goOn()
  expect(new Set(await Promise.all(copies)).size).toBe(6)
})

test('a remix holds what the person sees of its source', async () => {
  const source = `${projects}/trip`
  await importFile({ path_to_folder: source, req: upload('unwanted.jpg', 'photo') })
  await removeFile({ path_to_meta: `${source}/unwanted.jpg.meta.txt` })
  for (const title of ['Private', 'Closed']) await make(`${source}/publications`, title)
  await appendCreated({ path_to_folder: source, meta: { title: 'Old' } })
  const copyThumbs = vi.spyOn(mediaMaker, 'duplicateThumbFolder')
  // The list grows while the copy runs: `closed` is still open when it is first asked about and
  // shut from then on. It stays out of the remix only if the question is asked again after it was
  // copied.
  const closed = ['private']
  const remix = await copyFolder({
    path_to_source_folder: source,
    path_to_destination_type: projects,
    async finds(path_to_folder) {
      const name = path_to_folder.split('/').at(-1)!
      const is_open = !closed.includes(name)
      // while it is copied
      if (name === 'closed') closed.push(name)
      return is_open
    },
  })
  // Neither the bin with the unwanted photo nor the history of the source is in the remix.
  expect(await namesIn(remix)).toEqual(['a.md', 'a.md.meta.txt', 'meta.txt', 'publications'])
  expect(await namesIn(`${remix}/publications`)).toEqual(['book'])
  // The maker of small images gets a function that decides for each folder. It is called by hand
  // here and must refuse the bin and the private publication, or their images would get into the
  // remix.
  const { takes } = copyThumbs.mock.calls[0]![0]
  const thumbs = ['_bin', 'publications/book', 'publications/private'].map((place) => takes!(place, true))
  expect(await Promise.all(thumbs)).toEqual([false, true, false])
})

test('only an administrator brings more files in one folder than others could bear to open', async () => {
  const zip = Buffer.from(await zipOf({ 'meta.txt': 'title = "a"', 'b.txt': 'x', 'c.txt': 'x' }), 'latin1')
  const bring = (is_believed: boolean) =>
    importFolder({ path_to_type: projects, req: upload('a.zip', zip), is_believed })
  const { names } = allowed
  // The limit is lowened to one name so that a tiny archive exceeds it. `allowed` is shared with
  // the code under test, hence the `finally` that restores it for the tests below.
  allowed.names = 1
  try {
    await expect(bring(false)).rejects.toMatchObject({ code: 'imported_folder_not_valid' })
    expect(await namesIn(await bring(true))).toContain('c.txt')
  } finally {
    allowed.names = names
  }
})

test('an archive becomes a folder, whole and inside its place', async () => {
  const bring = async (entries: Record<string, string>) => {
    const zip = Buffer.from(await zipOf(entries), 'latin1')
    return importFolder({ path_to_type: projects, req: upload('My Trip.zip', zip, { level: '5' }) })
  }

  const meta = 'title = "Trip"\n"$password" = "stored"\n"$status" = "public"'
  // Beside ordinary files the archive holds names that climb out with slashes or backslashes, one
  // that starts at the root of the disk, one beside the folder of the project, and a link with a
  // file under it.
  const downloaded = await bring({
    'trip/meta.txt': meta,
    'trip/a.jpg': 'photo',
    'trip/publications/our-projects/meta.txt': 'title = "Ours"',
    'trip/publications/projects/meta.txt': 'title = "Named so"',
    'trip/UP/UP/UP/UP/escaped.txt': 'x',
    'trip/UP\\UP\\escaped.txt': 'x',
    '@absolute.txt': 'x',
    'beside/b.txt': 'x',
    'trip/link': '->/etc',
    'trip/link/passwd': 'x',
  })
  // The address comes from the folder inside the archive, `trip`, and not from the name of the
  // archive. It gets a number because the test content has a `trip` already.
  expect(downloaded).toBe(`${projects}/trip-1`)
  const folder = await getFolder({ path_to_folder: downloaded })
  // The title is marked as imported, the status is kept, and `level` comes from the form that was
  // sent with the archive.
  expect(folder).toMatchObject({ title: 'Import – Trip', $status: 'public', level: '5' })
  expect(folder).not.toHaveProperty('$password')
  expect(await namesIn(downloaded)).toEqual(['a.jpg', 'link', 'meta.txt', 'publications'])
  // `link` has become an ordinary folder. Had the link been made first, `passwd` would have been
  // written into `/etc`.
  expect(await namesIn(`${downloaded}/link`)).toEqual(['passwd'])
  expect(await namesIn('.')).toEqual(['meta.txt', 'spaces'])

  // Eight folders with names of 200 signs, each with its slash, give a path of 1608 characters.
  // The entry under it is left out, and the rest of the archive still arrives.
  const endless = `${'long'.repeat(50)}/`.repeat(8)
  const flat = await bring({ 'meta.txt': meta, 'b.txt': 'x', 'c/d.txt': 'x', [`${endless}e.txt`]: 'x' })
  // With `meta.txt` at the top no inner folder gives a name, so the archive `My Trip.zip` gives
  // the address. The title gets a number, as the first import holds it already.
  expect(flat).toBe(`${projects}/my-trip`)
  expect(await getFolder({ path_to_folder: flat })).toMatchObject({ title: 'Import – Trip-1' })
  expect(await namesIn(flat)).toEqual(['b.txt', 'c', 'meta.txt'])

  // The record lies two folders deep. One folder around it is accepted, as the first archive
  // shows, but not two.
  await expect(bring({ 'a/b/meta.txt': meta })).rejects.toMatchObject({ code: 'imported_folder_not_valid' })
  const large = { 'meta.txt': meta, 'a.jpg.meta.txt': `caption = "${'x'.repeat(16_000_000)}"` }
  await expect(bring(large)).rejects.toMatchObject({ code: 'imported_folder_not_valid' })
  // This archive is compressed, unlike those of `zipOf`: thirty million equal letters shrink to
  // very little. The size has to be judged by what comes out of it and not by what was sent.
  const archive = new ZipArchive().append('name = "A"', { name: 'meta.txt' })
  void archive.append('x'.repeat(30_000_000), { name: 'a.jpg' }).finalize()
  const trap = await buffer(archive)
  await expect(importFolder({ path_to_type: 'authors', req: upload('a.zip', trap) })).rejects.toMatchObject({
    code: 'imported_folder_not_valid',
  })
  const space = { 's/meta.txt': meta, 's/projects/p/meta.txt': meta }
  await expect(bring(space)).rejects.toMatchObject({ code: 'imported_folder_is_a_space' })
  await expect(importFolder({ path_to_type: projects, req: upload('a.zip', 'no archive') })).rejects.toThrow()
  await expect(demandRoom(runtime.pathToCache, 1e15)).rejects.toMatchObject({ code: 'ENOSPC' })
  // None of the refused archives has left a project behind, nor anything in the cache, as the next
  // line checks.
  expect(await namesIn(projects)).toEqual(['my-trip', 'trip', 'trip-1'])
  expect(await readdir(runtime.pathToCache)).toEqual([])
})

test.each(['latin1', 'utf16le'] as const)(
  'an archive keeps what an older editor wrote (%s)',
  async (code) => {
    const meta = Buffer.from(
      '\ufefftitle = "Été"\nkeywords = "poules"'.slice(code === 'latin1' ? 1 : 0),
      code,
    )
    const archive = new ZipArchive().append(meta, { name: 'meta.txt' })
    void archive.finalize()
    const req = upload('a.zip', await buffer(archive))
    const path_to_folder = await importFolder({ path_to_type: projects, req })
    // A single text in `keywords` is read as a list with one entry.
    const record = { title: 'Import – Été', keywords: ['poules'] }
    expect(await getFolder({ path_to_folder })).toMatchObject(record)
  },
)

test('others have their turn between the heavy records of many archives', async () => {
  // Each record is a list of 20,000 small tables. Twelve archives with four of them each make 48
  // records that are slow to read.
  const heavy = `a = [${'{ a = 1 }, '.repeat(20_000)}]`
  const inside = Array.from({ length: 4 }, (_, n) => [`publications/${n}/meta.txt`, heavy])
  const zip = Buffer.from(await zipOf({ 'meta.txt': 'title = "A"', ...Object.fromEntries(inside) }), 'latin1')
  let is_over = false
  const bring = () => importFolder({ path_to_type: projects, req: upload('a.zip', zip) })
  const all = Promise.all(Array.from({ length: 12 }, bring)).finally(() => (is_over = true))
  // a page takes a hundred
  let steps = 0
  // Each `stat` stands for a small step of somebody else's request, and the next one starts only
  // when it is answered. If the records were read without a break, few steps would fit in before
  // the end.
  for (; !is_over; steps++) await stat(runtime.pathToCache)
  await all
  expect(steps).toBeGreaterThan(1500)
})

test('while an archive is unpacked, the names of all that it holds are not in memory', async () => {
  setFlagsFromString('--expose-gc')
  // The flag is set while the process runs and so adds `gc` only to contexts made afterwards. That
  // is why it is fetched from a new one.
  const collect = runInNewContext('gc') as () => void
  // Collecting first leaves only what is still referred to, so the difference shows what the
  // import holds and not what it has dropped.
  const taken = () => (collect(), process.memoryUsage().heapUsed)
  const pack = async () => {
    // Three hundred names of about 60,000 letters make 18 million characters. The bound below is
    // half of that, so holding them all would exceed it.
    const names = Array.from({ length: 300 }, (_, n) => `${n}-${'x'.repeat(60_000)}`)
    const others = Object.fromEntries(names.map((name) => [name, '']))
    return Buffer.from(await zipOf({ 'meta.txt': 'title = "A"', ...others }), 'latin1')
  }
  const req = upload('a.zip', await pack())
  await pause(1)
  const before = taken()
  // If `admit` is never called with a record, this value stays and the test fails instead of
  // passing without a measurement.
  let more = Infinity
  await importFolder({
    path_to_type: projects,
    req,
    async admit(_path, { meta }) {
      if (meta) more = taken() - before
    },
  })
  expect(more).toBeLessThan(9_000_000)
})

test('an archive gives rights to nobody who is not here, and speaks for others only where it is believed', async () => {
  await createFolder({ path_to_type: 'authors', data: { name: 'Ana', requested_slug: 'ana' } })
  const change = { ts: '2026-01-01', event: 'updated', field: 'title', value: 'Rude', author: 'authors/a' }
  const deep = `${'['.repeat(5000)}${']'.repeat(5000)}`
  // Only the first line is a valid entry. The others are `null`, an entry without its fields, and
  // one whose value is nested 5000 levels deep. All of them have to be passed over without an
  // error.
  const history = [JSON.stringify(change), 'null', '{"ts":1}', `{"ts":"x","value":${deep}}`].join('\n')
  const people = '"$admins" = ["authors/marie", "authors/ana"]'
  const entries = {
    'meta.txt': people,
    'meta_archive.jsonl': history,
    'publications/book/meta.txt': people,
    'publications/book/META_archive.jsonl': history,
    'publications/100% us/meta.txt': 'title = "Us"',
    'publications/100% us/50%.txt': 'x',
    'publications/100-us/meta.txt': 'title = "Others"',
    'publications/book /meta.txt': '',
    'publications/.removed-meta.txt': '',
    'publications/meta_archive.jsonl/x': '',
  }
  const zip = Buffer.from(await zipOf(entries), 'latin1')
  for (const is_believed of [true, false]) {
    const req = upload('100%.zip', zip)
    const path_to_folder = await importFolder({ path_to_type: projects, req, is_believed })
    // The author of an old change is kept only from somebody who is believed. Otherwise the entry
    // stays, with nobody's name on it.
    const author = is_believed ? 'authors/a' : ''
    expect(await getEntries({ path_to_folder })).toEqual([{ ...change, author }])
    for (const path of [path_to_folder, `${path_to_folder}/publications/book`])
      expect((await getFolder({ path_to_folder: path })).$admins).toEqual(['authors/ana'])
    // The file has capitals in its name, which on some disks is the same as the usual one. Its
    // authors are therefore treated in the same way.
    const inner = await textOf(`${path_to_folder}/publications/book/META_archive.jsonl`)
    expect(inner.includes('authors/a')).toBe(is_believed)
    const names = await namesIn(`${path_to_folder}/publications`)
    const folders = ['100-us', '100-us-e635', 'book', 'book-69ee']
    // Both folders of each pair arrive, one of them with an ending that tells them apart.
    expect(names.filter((name) => name !== 'meta_archive.jsonl')).toEqual(folders)
    // The names of files are kept as they were, percent sign included; only those of folders are
    // adapted.
    expect(await namesIn(`${path_to_folder}/publications/100-us-e635`)).toEqual(['50%.txt', 'meta.txt'])
  }
})

test('a backup of longer records comes back, by somebody who administers the place', async () => {
  const zip = Buffer.from(
    await zipOf({
      'meta.txt': `description = "${'Our trip. '.repeat(2500)}"`,
      // what a class drew on it in a morning
      'publications/map/view.meta.txt': `map_geom_features = [ ${'[ -1.5536212, 47.2183713 ], '.repeat(200_000)} ]`,
    }),
    'latin1',
  )
  const bring = (is_believed: boolean) =>
    importFolder({ path_to_type: projects, req: upload('trip.zip', zip), is_believed })
  // Ten signs repeated 2500 times make the 25,000 that must come back whole. The same archive is
  // refused below when its sender isn't believed.
  expect((await getFolder({ path_to_folder: await bring(true) })).description).toHaveLength(25_000)
  await expect(bring(false)).rejects.toMatchObject({ code: 'record_too_long' })
})

test('a clock that jumped empties no bin', async () => {
  const binned = getPathToUserContent('spaces/_bin/kept')
  const day = 86_400_000
  let now = Date.UTC(2026, 1, 1)
  vi.spyOn(Date, 'now').mockImplementation(() => now)
  // Sets the clock forward or back and then starts the cleaning as the server would. The interval
  // is stopped at once, so that no timer goes on into the next step or test.
  const startAfter = async (days: number) => {
    now += days * day
    await binCleanup.init()
    binCleanup.stopCleanupInterval()
    return namesIn('spaces/_bin')
  }
  await mkdir(binned, { recursive: true })
  // nor does a mark that makes no sense keep one full
  await writeFile(getPathToUserContent('spaces/.removed-meta.txt'), '')
  await startAfter(0)
  await utimes(binned, new Date(now), new Date(now))
  // By its date the folder is ten years old now, but the clock has jumped between two starts. It
  // has to stay, also one day later.
  expect(await startAfter(3650)).toEqual(['kept'])
  expect(await startAfter(1)).toEqual(['kept'])
  expect(await startAfter(-3650)).toEqual(['kept'])
  // After the jump back the clock is one day past the beginning. Two steps of ten days make 21,
  // which is within the 30 days, and eleven more make 32, so the folder goes.
  for (const days of [10, 10]) expect(await startAfter(days)).toEqual(['kept'])
  expect(await startAfter(11)).toEqual([])
})

test('the purge empties bins of what is older than 30 days', async () => {
  const day = 86_400_000
  const now = Date.now()
  // A clock that stands still makes the ages exact, so that a difference of one second can decide.
  vi.spyOn(Date, 'now').mockReturnValue(now)
  const put = async (place: string, age: number) => {
    const full_path = getPathToUserContent(place)
    await mkdir(path.dirname(full_path), { recursive: true })
    await writeFile(full_path, 'x')
    await utimes(full_path, new Date(now - age), new Date(now - age))
  }
  // Exactly 30 days is still kept, and one second more is not.
  await put('spaces/_bin/kept', 30 * day)
  await put('spaces/_bin/gone', 30 * day + 1000)
  await put(`${projects}/trip/_bin/.hidden`, 31 * day)
  // What lies in the bin of the root, or is old but in no bin, must stay, whatever its age.
  await put('_bin/root-file', 99 * day)
  await put('spaces/s/old-file', 99 * day)
  // `asideIn` gives a full path while `put` expects one within the content, hence the way back
  // through `path.relative`.
  await put(path.relative(getPathToUserContent('.'), asideIn(getPathToUserContent('spaces/s'))), 2 * day)
  for (const place of ['spaces/s', 'thumbs/spaces/s'])
    await put(`${place}/.aside-of-a-server-that-was-killed`, 0)
  // This bin is a link to the bin of the root. If the purge followed it, the `root-file` there
  // would be deleted.
  await symlink(getPathToUserContent('_bin'), getPathToUserContent('spaces/s/_bin'))
  const removeThumbs = vi.spyOn(mediaMaker, 'removeFolderThumbs')
  await binCleanup.cleanupBins()
  // The small images go together with the folder they belong to, and those of a folder that stays
  // are left alone.
  expect(removeThumbs).toHaveBeenCalledWith({ path_to_folder: 'spaces/_bin/gone' })
  expect(removeThumbs).not.toHaveBeenCalledWith({ path_to_folder: 'spaces/_bin/kept' })
  expect(await namesIn('spaces/_bin')).toEqual(['kept'])
  expect(await namesIn(`${projects}/trip/_bin`)).toEqual([])
  expect(await namesIn('_bin')).toEqual(['root-file'])
  expect(await namesIn('spaces/s')).toEqual(['_bin', 'meta.txt', 'old-file', 'projects'])
  expect(await namesIn('thumbs/spaces/s')).toEqual([])
})

test('second versions that a sync program made of a meta file are named in the log', async () => {
  const conflicts = ['meta 2.txt', 'meta-LAPTOP.txt', 'a.md.meta (2).txt']
  // The last three only resemble second versions: `meta-notes.txt` is an ordinary file with a
  // record of its own, and `metals.txt` merely begins alike. None of them may be named.
  for (const name of [...conflicts, 'meta-notes.txt', 'meta-notes.txt.meta.txt', 'metals.txt'])
    await writeFile(getPathToUserContent(projects, 'trip', name), '')
  await binCleanup.cleanupBins()
  const told = () =>
    vi.mocked(dev.error).mock.calls.filter(([what]) => String(what).includes('second version'))
  const named = told().map(([, file]) => path.basename(String(file)))
  expect(named.sort()).toEqual(conflicts.sort())

  vi.mocked(dev.error).mockClear()
  for (let n = 0; n < 100; n++) await writeFile(getPathToUserContent(projects, 'trip', `meta (${n}).txt`), '')
  await binCleanup.cleanupBins()
  // A hundred such files must not fill the log with a line each.
  expect(told().length).toBeLessThan(50)
})

test('a photo of last year stays in the bin for 30 days', async () => {
  const path_to_folder = `${projects}/trip`
  const photo = getPathToUserContent(`${path_to_folder}/a.md`)
  // The file was last changed in 1970. Its stay in the bin has to be counted from the removal, or
  // the next purge would delete it at once.
  await utimes(photo, new Date(0), new Date(0))
  await removeFile({ path_to_meta: `${path_to_folder}/a.md.meta.txt` })
  await binCleanup.cleanupBins()
  expect(await namesIn(`${path_to_folder}/_bin`)).toEqual(['a.md', 'a.md.meta.txt'])
})

test('a history names every change and no secret', async () => {
  const path_to_folder = `${projects}/trip`
  const meta = await getFolder({ path_to_folder })
  await appendCreated({ path_to_folder, meta })
  // A line that isn't valid stands between the entries, and reading the history must pass over it.
  await writeFile(getPathToUserContent(`${path_to_folder}/meta_archive.jsonl`), 'broken\n', { flag: 'a' })
  // Changes of passwords are to be noted by name but without their value, while `images_list` and
  // `$path` aren't to appear in the history at all.
  const data = {
    title: 'New',
    $password: 'secret',
    general_password: 'secret',
    images_list: ['a'],
    $path: 'x',
  }
  await appendUpdated({ path_to_folder, data, author_path: 'authors/a' })

  const [created, ...updates] = await getEntries({ path_to_folder })
  expect(created).toMatchObject({ event: 'created', author: '', fields: { title: 'Trip', $password: null } })
  expect(created).not.toHaveProperty('fields.$date_created')
  // One call gives all its entries the same time, so that of the first is expected in each of
  // them.
  const ts = updates[0]!.ts
  expect(updates).toEqual(
    Object.entries({ title: 'New', $password: null, general_password: null }).map(([field, value]) => ({
      ts,
      event: 'updated',
      field,
      value,
      author: 'authors/a',
    })),
  )
  expect(await textOf(`${path_to_folder}/meta_archive.jsonl`)).not.toContain('secret')

  await removeFolder({ path_to_folder })
  // Writing to the history of a removed folder fails. Creating the file and its folder instead
  // would put an empty project at the old address, which the next line rules out.
  await expect(appendUpdated({ path_to_folder, data })).rejects.toThrow('ENOENT')
  expect(await namesIn(projects)).toEqual(['_bin'])
  expect(await getEntries({ path_to_folder })).toEqual([])
  expect(await readMetaFile(`${projects}/_bin/trip/meta.txt`)).toMatchObject({ title: 'Trip' })
})
