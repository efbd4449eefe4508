/*
 * Runs the search for the content folder against real files in a temporary directory, which also
 * plays the user's home. Each test lays out what a start might find, calls `prepare` and looks at
 * what lies on the disk afterwards. The cases range from a valid folder, which is left alone, over
 * new or outdated ones, which are filled, to those that must be refused without any change.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { runtime, type Settings } from '../../runtime.ts'
import { copyAndRenameUserFolder } from './content-folder.ts'

let folder: string
const at = (...pieces: string[]) => path.join(folder, ...pieces)
const text = (...pieces: string[]) => readFile(at(...pieces), 'utf8')

/**
 * Keys are paths below the temporary folder, written with slashes; the folders on the way are made
 * as needed.
 */
async function put(files: Record<string, string>) {
  for (const [file, content] of Object.entries(files)) {
    await mkdir(path.dirname(at(file)), { recursive: true })
    await writeFile(at(file), content)
  }
}

/**
 * Replaces the settings as a whole, so each call starts from its own `contentPath`, and answers
 * only the folder that was chosen.
 */
async function prepare(contentPath: string) {
  const schema = { $folders: { authors: {}, spaces: {} } } as Settings['schema']
  runtime.settings = { contentPath, schema } as Settings
  return (await copyAndRenameUserFolder(at('default'))).folder
}

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  // The documents folder is looked up through these two variables, so without them the tests would
  // write into the real home.
  vi.stubEnv('HOME', folder)
  vi.stubEnv('XDG_CONFIG_HOME', at('config'))
  await put({
    'default/meta.txt': 'tresk_version = "10"',
    'default/authors/admin/meta.txt': 'name = "admin"',
  })
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

test('a plain name lies in the documents folder, whatever the desktop calls it', async () => {
  expect(await prepare('class')).toBe(at('Documents', 'class'))
  expect(await text('Documents/class/authors/admin/meta.txt')).toBe('name = "admin"')
  // An empty setting falls back to `tresk`; joined as it is, it would mean the documents folder
  // itself.
  expect(await prepare('')).toBe(at('Documents', 'tresk'))
  await put({ 'config/user-dirs.dirs': 'XDG_DOCUMENTS_DIR="$HOME/Documenti"\n' })
  expect(await prepare('class')).toBe(at('Documenti', 'class'))
})

test('a valid folder stays as it is', async () => {
  // The version matches, so the function returns before anything is filled in: the `authors` of
  // the default content don't appear.
  await put({ 'content/meta.txt': 'tresk_version = "10"\nname_of_instance = "Ours"' })
  await prepare(at('content'))
  expect(await readdir(at('content'))).toEqual(['meta.txt'])
})

// The version is compared strictly with the string "10", so the number 10 is as foreign as "9".
test.for(['tresk_version = "9"', 'tresk_version = 10'])(
  'a folder with "%s" gets the default content, and nothing of its own is lost',
  async (meta) => {
    // These two files have namesakes in the default content and are moved aside; the space has
    // none and stays where it is.
    const ours = { 'content/meta.txt': meta, 'content/authors/admin/meta.txt': 'name = "Ada"' }
    await put({ ...ours, 'content/spaces/ours/meta.txt': 'title = "Ours"' })
    await prepare(at('content'))
    expect(await text('content/meta.txt')).toBe('tresk_version = "10"')
    expect(await text('content/spaces/ours/meta.txt')).toBe('title = "Ours"')
    // The name ends with a time stamp, so it can only be found by its beginning.
    const aside = (await readdir(at('content'))).find((name) => name.startsWith('_replaced_'))!
    expect(await text('content', aside, 'authors/admin/meta.txt')).toBe('name = "Ada"')
    expect(await text('content', aside, 'meta.txt')).toBe(meta)
  },
)

// In each case the root's `meta.txt` is missing or empty while something speaks for existing work:
// a space, an account that differs from the default one, a journal, or a placeholder that iCloud
// leaves for a file not yet brought.
test.for<Record<string, string>>([
  { 'spaces/ours/meta.txt': 'title = "Ours"' },
  { 'spaces/ours/meta.txt': 'title = "Ours"', 'meta.txt': '' },
  { 'authors/admin/meta.txt': 'name = "admin"\n$password = "…"' },
  { 'authors/.lena.icloud': '' },
  { '.meta.txt.icloud': '' },
  { 'journal/2026-01-01_08-00-00.jsonl': '' },
])('a place that a sync program has not brought whole is left alone: %j', async (files) => {
  const ours = Object.fromEntries(Object.entries(files).map(([file, text]) => [`content/${file}`, text]))
  await put(ours)
  // Compared by the whole tree, because the refusal has to come before the first file is moved or
  // copied.
  const before = await readdir(at('content'), { recursive: true })
  await expect(prepare(at('content'))).rejects.toMatchObject({ code: 'content_incomplete' })
  expect(await readdir(at('content'), { recursive: true })).toEqual(before)
})

test('a first start that was interrupted goes on, whatever the system put beside it', async () => {
  // The root's `meta.txt` is copied last, so its absence marks an unfinished start. The
  // half-written account is no work to protect, and the next start replaces it.
  await put({ 'content/authors/admin/meta.txt': 'name = "ad', 'content/authors/.DS_Store': 'x' })
  await prepare(at('content'))
  expect(await text('content/authors/admin/meta.txt')).toBe('name = "admin"')
  expect(await text('content/meta.txt')).toBe('tresk_version = "10"')
})

test('a folder that cannot be written gives way to the one in the documents folder', async () => {
  // A file stands where a parent folder would be needed, so `occupied/content` can't be made. No
  // `meta.txt` can be found there either, which is what permits the fallback.
  await put({ occupied: 'a file' })
  expect(await prepare(at('occupied', 'content'))).toBe(at('Documents', 'tresk'))
  await rm(at('Documents'), { recursive: true })
  // Now the fallback is blocked in the same way, and no place is left.
  await put({ Documents: 'a file too' })
  await expect(prepare(at('occupied', 'content'))).rejects.toThrow('Cannot write to any content directory: ')
})

test('a place that holds work and cannot be written gives way to no empty one', async () => {
  // A folder that bears the name of the trial file makes the trial of writing fail, although the
  // content itself is valid.
  await put({ 'content/meta.txt': 'tresk_version = "10"', 'content/__test.txt/in-the-way': '' })
  await expect(prepare(at('content'))).rejects.toMatchObject({ code: 'content_unwritable' })
  // No `Documents` was made: an empty place there would look as if all work were gone.
  expect(await readdir(folder)).toEqual(['content', 'default'])
})
