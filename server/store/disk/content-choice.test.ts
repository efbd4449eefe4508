/*
 * Builds one folder for each case in a temporary home and points `runtime` at two of them, the
 * program and the present content. The choices are then tried against these, and `runtime` is put
 * back at the end.
 */
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { runtime } from '../../runtime.ts'
import { demandContentFolder } from './content-choice.ts'

let home: string
const at = (name: string) => path.join(home, name)
const before = { ...runtime }

beforeAll(async () => {
  // The accepted path comes back with its links resolved, and the temporary folder of a system may
  // itself lie behind a link.
  home = await realpath(await mkdtemp(path.join(tmpdir(), 'tresk-test-')))
  for (const name of ['program', 'content/spaces', 'empty', 'letters', 'earlier'])
    await mkdir(at(name), { recursive: true })
  // Names with a leading dot don't count, so this folder still passes as empty.
  await writeFile(at('empty/.hidden'), '')
  await writeFile(at('letters/to-the-parents.odt'), '')
  await writeFile(at('earlier/meta.txt'), 'tresk_version = "10"')
  await symlink(at('content/spaces'), at('link'))
  Object.assign(runtime, { appRoot: at('program'), pathToUserContent: at('content') })
})
afterAll(async () => {
  Object.assign(runtime, before)
  await rm(home, { recursive: true })
})

test.each(['empty', 'earlier', 'content'])('%s may hold the content', async (name) => {
  expect(await demandContentFolder(at(name))).toBe(at(name))
})

// The empty name stands for `home`, which holds both the program and the content; `link` leads to
// a folder inside the content.
test.each([
  ['letters', 'storage_folder_is_not_empty'],
  ['', 'storage_folder_is_in_use'],
  ['program', 'storage_folder_is_in_use'],
  ['link', 'storage_folder_is_in_use'],
  ['gone', 'storage_folder_is_missing'],
])('%j is refused: %s', async (name, code) => {
  await expect(demandContentFolder(at(name))).rejects.toMatchObject({ code })
})

test('a path that depends on where the program runs is refused', async () => {
  await expect(demandContentFolder('empty')).rejects.toMatchObject({ code: 'invalid_path' })
})
