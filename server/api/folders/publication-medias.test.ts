/*
 * Moves and copies a publication between two projects while something else happens: a file can't
 * be read, rights are lost, a project moves or is replaced, people go on editing. Each test calls
 * `mediasAlong` while the book is still in `from`, as it takes the former project from that path,
 * and then calls `fit` by hand or hands it to `moveFolder`. The overlaps are forced with a held
 * turn, an unfinished departure or a change made within `fit`.
 */
import { setImmediate as nextRound, setTimeout as wait } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { codeOf } from '#common/errors.ts'
import {
  getFile,
  getFiles,
  importFile,
  removeFile,
  restoreFileFromBin,
  updateFile,
} from '../../store/file.ts'
import {
  copyFolder,
  createFolder,
  getFolder,
  lookAtFolders,
  moveFolder,
  updateFolder,
  whereIs,
} from '../../store/folder.ts'
import { rename } from '../../store/disk/patience.ts'
import { departure } from '../../store/folders/follow.ts'
import { getPathToUserContent } from '../../store/paths.ts'
import { inTurnOfFile } from '../../store/records/turns.ts'
import { away } from '../../store/testing/away.ts'
import { sent, upload } from '../../store/testing/content.ts'
import { useTestContent } from '../../store/testing/setup.ts'
import { mediasAlong } from './publication-medias.ts'

// Vitest lifts this call above the imports, so the store gets the wrapped `node:fs`. The helper is
// loaded within the factory because the import of `away` isn't ready by then.
vi.mock('node:fs', async (load) => (await import('../../store/testing/away.ts')).withoutAway(await load()))

useTestContent()

const book = 'spaces/s/projects/from/publications/book'
const [from, to] = ['spaces/s/projects/from', 'spaces/s/projects/to']
const person = 'authors/mia'
/**
 * Admin of all that `beforeEach` creates: `fit` asks for that right before each copy.
 */
const caller = { person, from: '', header: 'read' } as const

// Made from the outside in, one after the other, as each folder lies in one made before.
beforeEach(async () => {
  const make = (path_to_type: string, slug: string) =>
    createFolder({ path_to_type, data: { title: slug, requested_slug: slug, $admins: [person] } })
  await make('spaces', 's')
  for (const project of ['from', 'to']) await make('spaces/s/projects', project)
  await make(`${from}/publications`, 'book')
})

/**
 * For calls of `fit` by hand. Were `is_removed` true, nothing would be copied; were `at_once`
 * true, a media without a copy would raise `changed_meanwhile`.
 */
const held = { is_removed: false, at_once: false }
const place = { path_to_folder: book, path_to_destination_type: `${to}/publications` }
/**
 * `shows('a.txt')` gives `[{ meta_filename_in_project: 'a.txt.meta.txt' }]`.
 */
const shows = (...names: string[]) => names.map((name) => ({ meta_filename_in_project: `${name}.meta.txt` }))
const show = (...names: string[]) =>
  importFile({ path_to_folder: book, req: sent({ source_medias: shows(...names) }) })
/**
 * The content tells where a file was uploaded, so that a copy from `from` can be told from a file
 * of the same name in `to`.
 */
const add = (path_to_folder: string, name: string) =>
  importFile({ path_to_folder, req: upload(name, `${name} of ${path_to_folder}`) })

// An unread file may name medias of the former project, and those names would mean others in the
// new one. So the whole move has to fail.
test('a publication stays where it is while nobody can read what it shows', async () => {
  await add(book, 'a.md')
  away.add(getPathToUserContent(book, 'a.md.meta.txt'))
  const { fit } = mediasAlong(book, to, caller)
  await expect(moveFolder({ ...place, fit })).rejects.toMatchObject({ code: 'cant_be_read_now' })
  expect((await getFolder({ path_to_folder: book })).title).toBe('book')
})

test('who is shut out meanwhile takes nothing more along', async () => {
  for (const name of ['a.txt', 'b.txt']) await add(from, name)
  const { fit } = mediasAlong(book, to, caller)
  await fit({ source_medias: shows('a.txt') }, held)
  await updateFolder({ path_to_folder: 'spaces/s', data: { $admins: [] } })
  await updateFolder({ path_to_folder: from, data: { $status: 'private', $admins: [] } })
  // The refusal comes from `places`, which is asked outside the `try` that collects failures. A
  // media that merely can't be copied would not make `fit` reject.
  const more = fit({ source_medias: shows('b.txt') }, held)
  await expect(more).rejects.toMatchObject({ code: 'not_allowed' })
  // The array must match in length too: the first copy stays, and `b.txt` never arrives.
  expect(await getFiles({ path_to_folder: to })).toMatchObject([{ $content: `a.txt of ${from}` }])
})

test('a publication takes along what it shows while somebody moves its project', async () => {
  await add(from, 'a.txt')
  const { fit } = mediasAlong(book, to, caller)
  const moved = 'spaces/s/projects/moved'
  let fitted: ReturnType<typeof fit> | undefined
  // The move is played by hand, so that `fit` begins just when the folder has left its old path
  // and the departure isn't over.
  await departure(from, (leave) =>
    leave(moved, async () => {
      await rename(getPathToUserContent(from), getPathToUserContent(moved))
      fitted = fit({ source_medias: shows('a.txt') }, held)
      // `fit` waits for the departure, which waits for this callback: awaiting `fit` alone would
      // block both for good. The `catch` serves only the race, and a failure still shows at `await
      // fitted`.
      await Promise.race([fitted.catch(() => {}), wait(100)])
    }),
  )
  await fitted
  expect(await getFiles({ path_to_folder: to })).toMatchObject([{ $content: `a.txt of ${from}` }])
})

test('what is taken back is never the photo of a new project at the same address', async () => {
  await add(from, 'a.txt')
  const { fit, takeBack } = mediasAlong(book, to, caller)
  await fit({ source_medias: shows('a.txt') }, held)
  // Frees the address by moving the project to another space, then puts a new project with a file
  // of the same name there.
  async function replaceProject() {
    await moveFolder({ path_to_folder: to, path_to_destination_type: 'spaces/other/projects' })
    await createFolder({ path_to_type: 'spaces/s/projects', data: { title: 'to', requested_slug: 'to' } })
    await add(to, 'a.txt')
  }
  await createFolder({ path_to_type: 'spaces', data: { title: 'other', requested_slug: 'other' } })
  let all: Promise<unknown> | undefined
  // Whoever needs this file has to wait while its turn is held, so taking back and replacing
  // overlap.
  await inTurnOfFile(`${to}/a.txt.meta.txt`, async () => {
    const replaced = replaceProject()
    all = Promise.all([takeBack(), replaced])
    // Replacing may need the same turn, so it is given up after a second at the latest. Awaiting
    // `all` in here could block for good.
    await Promise.race([replaced, wait(1000)])
  })
  await all
  // Had the wrong file been taken back, the list would be empty.
  expect(await getFiles({ path_to_folder: to })).toMatchObject([{ $content: `a.txt of ${to}` }])
})

test('others get through while thousands of medias are sought', async () => {
  const names = Array.from({ length: 3000 }, (_, n) => `${n}.jpg.meta.txt`)
  let requests = 0
  // Fires only when the event loop is free, so the count tells how often a request could have got
  // in.
  const others = setInterval(() => requests++)
  // None of these files exist. Each failed copy is noted and `fit` still resolves, so all 3000 are
  // tried.
  await mediasAlong(book, to, caller).fit({ $content: names.join(' ') }, held)
  clearInterval(others)
  expect(requests).toBeGreaterThan(20)
})

test('what people do in a publication while it moves is there, with the medias of its former project', async () => {
  // Both names are taken in `to`, so a copy has to get another one, such as `a-1.txt`.
  for (const project of [from, to]) for (const name of ['a.txt', 'b.txt']) await add(project, name)
  const { meta_filename: module } = await show('a.txt')
  const { meta_filename } = await show('b.txt')
  await removeFile({ path_to_meta: `${book}/${meta_filename}` })
  const medias = mediasAlong(book, to, caller)
  let has_begun = false
  let late: Promise<unknown> | undefined
  const moved = await moveFolder({
    ...place,
    // Wraps the real `fit` to act in the middle of the move. The edits come after the first record
    // was fitted, so the move has to notice that its result is out of date.
    async fit(fields, held) {
      const fitted = await medias.fit(fields, held)
      // it lands once the publication has moved, and means a media of the former project
      if (held.at_once) late ??= show('a.txt').catch(codeOf)
      if (!has_begun) {
        has_begun = true
        await updateFile({ path_to_meta: `${book}/${module}`, data: { caption: 'Hens' } })
        await show('a.txt', 'a.txt')
      }
      return fitted
    },
  })
  expect(await late).toBe('ENOENT')
  const files = await getFiles({ path_to_folder: moved })
  // The new module shows `a.txt` twice and both entries name the same copy.
  expect(files.toSorted((one) => (one.caption ? -1 : 1))).toMatchObject([
    { caption: 'Hens', source_medias: shows('a-1.txt') },
    { source_medias: shows('a-1.txt', 'a-1.txt') },
  ])
  // what was removed shows nobody else's media once it is restored
  await restoreFileFromBin({ path_to_folder: moved, meta_filename })
  // Nothing is copied for a removed record: its `b.txt` becomes `_b.txt`, since plain `b.txt`
  // would show the file that `to` had before.
  expect((await getFile({ path_to_meta: `${moved}/${meta_filename}` })).source_medias).toEqual(
    shows('_b.txt'),
  )
  // The two files it had and `a-1.txt`, one copy for both modules.
  expect(await getFiles({ path_to_folder: to })).toHaveLength(3)
  expect(await lookAtFolders(`${from}/publications`)).toEqual([])
  expect(await lookAtFolders(`${from}/publications/_bin`)).toEqual([])
})

test('a copy within a project shows no medias of another one to which somebody moves the publication meanwhile', async () => {
  for (const project of [from, to]) await add(project, 'a.txt')
  await show('a.txt')
  const { fit } = mediasAlong(book, to, caller)
  let moving: Promise<string> | undefined
  const copying = copyFolder({
    path_to_source_folder: book,
    path_to_destination_type: `${from}/publications`,
    // A method's name is no variable in its own body, so the `fit` handed to `moveFolder` is the
    // one of `mediasAlong`. `??=` starts the move once, and later calls await the same promise.
    async fit() {
      await (moving ??= moveFolder({ ...place, fit }))
      return {}
    },
  })
  // whoever asked is told where it went, and copies it from there with what it shows
  await expect(copying).rejects.toMatchObject({ code: 'ENOENT' })
  // Neither the original nor half a copy is left.
  expect(await lookAtFolders(`${from}/publications`)).toEqual([])
})

test('nobody reads a publication in its new project before it names the medias there', async () => {
  for (const project of [from, to]) await add(project, 'a.txt')
  // Many modules, so that one still carrying its old name would be likely to be seen during the
  // move.
  await Promise.all(Array.from({ length: 60 }, () => show('a.txt')))
  let has_moved = false
  const { fit } = mediasAlong(book, to, caller)
  const moving = moveFolder({ ...place, fit }).finally(() => (has_moved = true))
  const path_to_folder = `${to}/publications/book`
  // whose words came too late is sent there, and must get in
  const late: Promise<unknown>[] = []
  // Once the old address leads elsewhere, the new one must answer. A rejection is kept in `late`
  // and fails the test at the end.
  const follow = async () => {
    if ((await whereIs(book)) !== book) await getFolder({ path_to_folder })
  }
  // `continue` passes through the update as well, and `finally` sets the flag even when the move
  // fails, so the loop ends either way.
  for (let is_over = false; !is_over; is_over = has_moved) {
    await nextRound()
    late.push(follow())
    // As long as the folder can't be opened there, nothing can be read too early.
    if (!(await getFolder({ path_to_folder }).catch(() => undefined))) continue
    const files = await getFiles({ path_to_folder })
    // `a.txt` would be the photo that `to` had before: all sixty must name the copy at the first
    // sight of the folder.
    expect(files.map(({ source_medias }) => source_medias)).toEqual(Array(60).fill(shows('a-1.txt')))
  }
  await Promise.all([moving, ...late])
})
