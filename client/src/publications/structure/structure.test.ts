/*
 * Runs the structure functions against a server kept in memory: the mocked `api` methods read and
 * write `server`, while `publication` stands for what the screen knows and may lag behind. Before
 * each test both are built from one fixture and then go their own ways, so that a test can change
 * one side alone and play somebody else at work. Most expectations look at what ended up stored,
 * through `stored` and `chapters`. Several tests start calls together, to see what becomes of two
 * people acting at once.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { PublicationRecord, SectionRecord } from '#common/publications.ts'
import type { Fields, FileRecord, FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { toasts } from '@/core/telling/toasts.ts'
import {
  deleteModule,
  discard,
  duplicateModuleWithSourceMedias,
  duplicatePublicationMedia2,
  insertModuleMetaFilenamesToList2,
  moveModuleTo2,
  unlistModule,
} from './modules.ts'
import { getModulesForSection, getSectionsWithProps } from './lookups.ts'
import { moveToSection } from './move-to-section.ts'
import {
  createFirstSection,
  createSection2,
  nextNumber,
  duplicateSection2,
  removeSection2,
} from './sections.ts'

const $path = 'spaces/s/projects/p/publications/story'

/** What the server keeps; the screen knows a copy of it that may be older. */
const server: Record<string, Fields> = {}
let uploads = 0
/**
 * The mocks set up before each test write to `server` only; a test that wants the screen to follow
 * a save has to copy the change here itself.
 */
let publication: PublicationRecord & { $files: FileRecord[] }

/**
 * Without a name it gives the publication's own record. The `!` only quiets the types: a file that
 * was deleted gives undefined, and some tests check just that.
 */
const stored = (name?: string) => server[name ? `${$path}/${name}` : $path]!
const chapters = () =>
  (stored().sections_list as { meta_filename: string }[]).map((entry) => entry.meta_filename)
const section = (name = 'one') =>
  publication.$files.find((file) => file.$path.endsWith(name)) as SectionRecord

beforeEach(() => {
  toasts.length = 0
  uploads = 0
  // `late` is listed but has no file. `c` stands in both sections, as after a move that broke off.
  // `a` names one media of the publication, and one by a path outside of it.
  publication = {
    $path,
    sections_list: [{ meta_filename: 'one' }, { meta_filename: 'two' }],
    $files: [
      { $path: `${$path}/one`, section_title: 'Bees', modules_list: ['a', 'late', 'b', 'c'] },
      { $path: `${$path}/two`, modules_list: ['c'] },
      {
        $path: `${$path}/a`,
        source_medias: [{ meta_filename: 'text', size: 1 }, { path: 'spaces/s/projects/p/bee' }],
      },
      { $path: `${$path}/b`, source_medias: [] },
      { $path: `${$path}/c` },
      { $path: `${$path}/text`, $type: 'text' },
    ],
  }
  api.store[$path] = publication
  for (const path of Object.keys(server)) delete server[path]
  // Cloned, or a change to the stored lists would show on the screen at once and no test could set
  // the two apart.
  for (const record of [publication, ...publication.$files]) server[record.$path] = structuredClone(record)

  // Takes away what the last test put on a method, such as a lasting rejection, before the mocks
  // are set anew.
  vi.restoreAllMocks()
  vi.spyOn(api, 'updateMeta').mockImplementation(async ({ path, new_meta, known }) => {
    // `known` is what the caller believes to be stored. One field that differs rejects the change
    // before anything is written; a missing field counts as equal to undefined.
    for (const [field, value] of Object.entries(known ?? {}))
      if (JSON.stringify(value) !== JSON.stringify(server[path]![field])) throw { code: 'changed_meanwhile' }
    Object.assign(server[path]!, new_meta)
    return { status: 'ok', changed_data: new_meta }
  })
  vi.spyOn(api, 'getFile').mockImplementation(async ({ path }) => server[path] as FileRecord)
  vi.spyOn(api, 'getFolder').mockImplementation(async ({ path }) => {
    // The path is taken from the key, because a copied record still carries the `$path` of its
    // source. The folder itself is left out of its files.
    const $files = Object.entries(server).flatMap(([at, file]) => (at === path ? [] : { ...file, $path: at }))
    return { ...server[path], $files } as FolderRecord
  })
  vi.spyOn(api, 'uploadFile').mockImplementation(async ({ path, additional_meta }) => {
    const meta_filename = `new-${++uploads}`
    const uploaded_meta = { $path: `${path}/${meta_filename}`, ...additional_meta }
    server[uploaded_meta.$path] = uploaded_meta
    return { meta_filename, uploaded_meta }
  })
  // The copy keeps each field that `new_meta` doesn't name. Its name is the source's with `-1`, so
  // a second copy of one file would replace the first.
  vi.spyOn(api, 'copyFile').mockImplementation(async ({ path, new_meta }) => {
    server[`${path}-1`] = { ...server[path], ...new_meta }
    return `${path.split('/').at(-1)}-1`
  })
  vi.spyOn(api, 'deleteItems').mockImplementation(async ({ path, meta_filenames }) => {
    for (const name of meta_filenames) delete server[`${path}/${name}`]
    return { success: meta_filenames, failed: [] }
  })
})

test('what somebody has listed ten thousand times is shown once', () => {
  publication.sections_list = Array(10_000).fill({ meta_filename: 'one' })
  const [shown, ...others] = getSectionsWithProps({ publication, group: 'sections_list' })
  expect(others).toEqual([])
  const modules_list = Array(10_000).fill('a')
  expect(getModulesForSection({ publication, section: { ...shown!, modules_list } })).toHaveLength(1)
})

describe('a list of modules', () => {
  // Functions, since the table below is built before `beforeEach` has filled `publication`; each
  // looks up the section only when it is called.
  const change = {
    insert: (index?: number) =>
      insertModuleMetaFilenamesToList2({
        publication,
        section: section(),
        index,
        meta_filenames: ['x', 'y'],
      }),
    // Moving `a` to 1 leaves `b c` shown without it, so only `c` follows and `a` lands right
    // before `c`: `late b a c`.
    move: (meta_filename: string, new_position: number) =>
      moveModuleTo2({ publication, section: section(), meta_filename, new_position }),
    // For `z`, which isn't listed, `indexOf` gives -1, so the copy goes before the name at 0, the
    // very first.
    duplicate: (source_meta_filename: string) =>
      duplicatePublicationMedia2({
        publication,
        section: section(),
        source_meta_filename,
        copy_meta_filename: 'copy',
      }),
    remove: (meta_filename: string) => unlistModule({ section: section(), meta_filename }),
  }

  // Places count what is shown; `late` has no file yet and stays listed. The second result is what becomes of it when
  // somebody else has just put `new` first and taken `b` away.
  test.each([
    ['insert first', () => change.insert(0), 'x y a late b c', 'new x y a late c'],
    ['insert before the second', () => change.insert(1), 'a late x y b c', 'new a late x y c'],
    ['insert last', () => change.insert(), 'a late b c x y', 'new a late c x y'],
    ['insert past the end', () => change.insert(9), 'a late b c x y', 'new a late c x y'],
    ['move down', () => change.move('a', 1), 'late b a c', 'new late a c'],
    ['move to the end', () => change.move('a', 2), 'late b c a', 'new late c a'],
    ['move to the front', () => change.move('c', 0), 'c a late b', 'new c a late'],
    ['move what has gone', () => change.move('b', 0), 'b a late c', 'new a late c'],
    ['duplicate', () => change.duplicate('a'), 'a copy late b c', 'new a copy late c'],
    ['duplicate what isn’t listed', () => change.duplicate('z'), 'copy a late b c', 'copy new a late c'],
    ['remove', () => change.remove('a'), 'late b c', 'new late c'],
  ])('%s', async (_name, act, alone, together) => {
    const list = () => (stored('one').modules_list as string[]).join(' ')
    await act()
    expect(list()).toBe(alone)
    // Somebody else's change, unknown to the screen. Inserting at 1 wants to stand before `b c`;
    // `b` has gone, so `x y` go before `c`.
    stored('one').modules_list = ['new', 'a', 'late', 'c']
    await act()
    expect(list()).toBe(together)
  })

  test('what seemed to fail and was made all the same stays once', async () => {
    const save = vi.mocked(api.updateMeta).getMockImplementation()!
    // Saves and then rejects, as when only the answer gets lost. Just once: the later insert saves
    // as usual.
    vi.mocked(api.updateMeta).mockImplementationOnce(async (change) => {
      await save(change)
      throw { code: 'ERR_NETWORK' }
    })
    await expect(change.insert()).rejects.toBeDefined()
    // Inserting lists names without making files. `discard` passes over names that have no file,
    // so `x` needs one to show that being listed is what keeps it.
    server[`${$path}/x`] = {}
    await discard({ publication_path: $path, meta_filenames: ['x'] })
    expect(stored('x')).toBeDefined()
    // Both names are listed already, so the step finds none missing and changes nothing.
    await change.insert()
    expect(stored('one').modules_list).toEqual(['a', 'late', 'b', 'c', 'x', 'y'])
  })

  test('a change that fails is told', async () => {
    vi.mocked(api.updateMeta).mockRejectedValue({ code: 'ERR_NETWORK' })
    await expect(change.insert()).rejects.toEqual({ code: 'ERR_NETWORK' })
    // The whole list is compared, so the failure must be told exactly once.
    expect(toasts.map(({ message }) => message)).toEqual(['couldntbesaved\nconnection_lost_in'])
  })
})

test('a copied module has texts of its own and shares the project’s medias', async () => {
  const og_module = publication.$files[2]!
  const name = await duplicateModuleWithSourceMedias({ og_module, addtl_meta_to_module: { x: 10 } })
  // `text` lies in the publication and gets a copy, with its other fields kept; `bee` is only
  // named in the newer way and never copied.
  expect(stored(name)).toMatchObject({
    source_medias: [{ meta_filename: 'text-1', size: 1 }, { meta_filename_in_project: 'bee' }],
    x: 10,
  })
})

test('a module that can’t be copied leaves no texts behind', async () => {
  const copyFile = vi.mocked(api.copyFile).getMockImplementation()!
  // The first copy is that of the text and succeeds; the second, of the module itself, fails and
  // leaves `text-1` for `discard` to remove.
  vi.mocked(api.copyFile).mockImplementationOnce(copyFile).mockRejectedValueOnce({ code: 'ENOSPC' })
  await expect(duplicateModuleWithSourceMedias({ og_module: publication.$files[2]! })).rejects.toBeDefined()
  expect(vi.mocked(api.deleteItems).mock.lastCall?.[0].meta_filenames).toEqual(['text-1'])
  expect(toasts.at(-1)?.message).toBe('couldntbesaved\ndisk_is_full')
})

test('a removed module takes its own texts along, but none that another module shows', async () => {
  const own = { source_medias: [{ meta_filename: 'text' }, { meta_filename: 'shared' }] }
  const module = { $path: `${$path}/m`, ...own }
  // `n` shows `shared` too, so only `text` is free to go. The module being removed doesn't count
  // as showing its own medias.
  const others = [
    { $path: `${$path}/shared` },
    { $path: `${$path}/n`, source_medias: [{ meta_filename: 'shared' }] },
  ]
  publication.$files = [module, { $path: `${$path}/text` }, ...others]
  api.store[$path] = publication
  const deleteItem = vi.spyOn(api, 'deleteItem').mockResolvedValue({ status: 'ok' })
  await deleteModule({ module, with_content: true })
  expect(vi.mocked(api.deleteItems).mock.lastCall?.[0].meta_filenames).toEqual(['text'])
  expect(deleteItem).toHaveBeenCalledWith({ path: module.$path })
})

test('a module whose move broke off leaves one section, and lives on in the other', async () => {
  const deleteItem = vi.spyOn(api, 'deleteItem').mockResolvedValue({ status: 'ok' })
  // The fixture lists `c` in both sections, so the function returns before it deletes the file or
  // any content.
  await deleteModule({ module: { $path: `${$path}/c` }, with_content: true })
  expect(deleteItem).not.toHaveBeenCalled()
})

describe('sections', () => {
  test('two that come at once both stay, and one that can’t be listed goes again', async () => {
    await Promise.all([createSection2({ publication, index: 1 }), createSection2({ publication })])
    expect(chapters()).toEqual(['one', 'new-1', 'two', 'new-2'])

    // Four are listed when the three begin, and 6 is taken. They find 4, 5 and 6 listed before
    // them: the first keeps 5, the second passes one and skips 6 to get 7, the third passes two
    // and gets 8.
    const titleAfter = (listed?: number) => `Chapter ${nextNumber(4, (number) => number === 6, listed)}`
    const begun = [1, 2, 3].map(() => createSection2({ publication, titleAfter }))
    const titles = (await Promise.all(begun)).map((name) => stored(name)!.section_title)
    expect(titles).toEqual(['Chapter 5', 'Chapter 7', 'Chapter 8'])

    vi.mocked(api.updateMeta).mockRejectedValue({ code: 'not_allowed' })
    await expect(createSection2({ publication })).rejects.toBeDefined()
    // The sixth upload of this test: its file was made before the listing failed, and is discarded
    // since nothing names it.
    expect(stored('new-6')).toBeUndefined()
  })

  test('only one person begins an empty story', async () => {
    stored().sections_list = publication.sections_list = []
    const begun = [createFirstSection({ publication }), createFirstSection({ publication })]
    // Both upload a file, but the second finds `new-1` listed, which it didn't know of, so it
    // answers with that name and discards `new-2`.
    expect(await Promise.all(begun)).toEqual(['new-1', 'new-1'])
    expect(chapters()).toEqual(['new-1'])
    expect(stored('new-2')).toBeUndefined()
  })

  test('a copy follows its source, holds copies and stands on the same ground', async () => {
    const og_modules = publication.$files.slice(2, 4)
    const ground = { map_baselayer: 'image', map_base_media_filename: 'plan' }
    // Set on the stored section only, so the copy can have it only if it is made from what the
    // server keeps.
    Object.assign(stored('one'), ground)
    await duplicateSection2({ publication, section: section(), og_modules })
    expect(stored('one-1')).toMatchObject(ground)
    expect(chapters()).toEqual(['one', 'one-1', 'two'])
    expect(stored('one-1')).toMatchObject({ section_title: 'copy_of Bees', modules_list: ['a-1', 'b-1'] })
  })

  test.each([
    ['two sections', 'three'],
    ['one section', 'two'],
  ])('a module that two people move at once to %s stands in one', async (_name, other) => {
    const three = { $path: `${$path}/three`, modules_list: [] }
    publication.$files.push(three)
    server[three.$path] = structuredClone(three)
    const save = vi.mocked(api.updateMeta).getMockImplementation()!
    // Lets every save reach the screen too, so the slower of the two finds `a` already gone from
    // `one` when it tries to take it off.
    vi.mocked(api.updateMeta).mockImplementation(async (change) => {
      const answer = await save(change)
      Object.assign(
        publication.$files.find(({ $path }) => $path === change.path)!,
        change.new_meta,
      )
      return answer
    })
    const sections = publication.$files.filter(({ $path }) => /one|two|three/.test($path)) as SectionRecord[]
    const move = (to: string) =>
      moveToSection({ module_path: `${$path}/a`, from: section(), to: section(to), sections })
    // With two targets, the slower one sees `a` stored elsewhere and takes it off its own target.
    // With one target there is no other holder, so it must stay there.
    await Promise.all([move('two'), move(other)])
    const holders = ['one', 'two', 'three'].filter((name) =>
      (stored(name).modules_list as string[]).includes('a'),
    )
    expect(holders).toHaveLength(1)
    expect(holders).not.toContain('one')
  })

  test('one that is removed takes its modules and their texts along, but none that another shows', async () => {
    await removeSection2({ publication, group: 'sections_list', section: section() })
    expect(chapters()).toEqual(['two'])
    // The empty name is the publication itself. `c` stays because `two` lists it as well; `text`
    // goes with `a`, the only module that showed it.
    expect(Object.keys(server).map((path) => path.slice($path.length + 1))).toEqual(['', 'two', 'c'])
  })
})
