/*
 * Runs readSettings on override files written to a temporary folder and passes some of the results
 * to demandUsable. The defaults come from the real settings_base.json, so each case writes only
 * the keys it is about.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { runtime } from './runtime.ts'
import { demandUsable, readSettings } from './settings-file.ts'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  runtime.appRoot = path.resolve(import.meta.dirname, '..')
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterAll(() => rm(folder, { recursive: true }))

async function read(text: string, encoding: BufferEncoding = 'utf8') {
  const file = path.join(folder, 'settings.json')
  await writeFile(file, text, encoding)
  // The path is absolute, so resolving it against appRoot leaves it as it is.
  process.argv = ['node', 'index.ts', `--settings=${file}`]
  return readSettings()
}

test.for(['utf8', 'utf16le'] as const)(
  'settings are read as editors of Windows write them: %s',
  async (as) => {
    // In utf16le the mark becomes the bytes FF FE, and readJSON chooses the encoding by the first.
    // The protocol shows that defaults fill what the file leaves out.
    expect(await read('\uFEFF{ "contentPath": "école" }', as)).toMatchObject({
      contentPath: 'école',
      protocol: 'https',
    })
  },
)

test('a name that nobody knows is told and does no harm', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  demandUsable(await read('{ "url": "https://a.example", "desired_prot": 80, "default_admin_password": 1 }'))
  expect(warn.mock.calls).toEqual([[expect.stringContaining('"desired_prot"')]])
})

// The contentPath case is valid JSON, but its \t is read as a tab, which demandUsable refuses. In
// the last case tidied turns the quoted digits into numbers first, while "eighty" stays text.
test.for([
  ['{ "protocol": "htps" }', 'protocol'],
  ['{ "desired_port": 80800 }', 'desired_port'],
  ['{ "redirect_port": "eighty" }', 'redirect_port'],
  ['{ "contentPath": "D:\\tresk" }', 'contentPath'],
  ['{ "desired_port": "8080", "redirect_port": "80" }', undefined],
] as const)('%s: refused is %s', async ([text, name]) => {
  const settings = await read(text)
  if (!name) return demandUsable(settings)
  expect(() => demandUsable(settings)).toThrow(`"${name}" must be`)
})
