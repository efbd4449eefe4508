/*
 * Runs the notes about the chosen content folder against a temporary folder, from a missing path
 * to an empty one to one with a file.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'

test('a chosen folder is gone when its disk is, but may begin empty', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  // The module works out its data folder while it loads, so the variables must point elsewhere
  // before the import.
  for (const variable of ['HOME', 'XDG_CONFIG_HOME', 'APPDATA']) vi.stubEnv(variable, folder)
  const { isGone, keep, recall } = await import('./data-folder.ts')
  const content = path.join(folder, 'stick')
  expect(await isGone(content)).toBe(true)

  await mkdir(content)
  expect(await isGone(content)).toBe(false)
  // a window that is moved meanwhile takes nothing back
  await Promise.all([keep({ known_content_path: content }), keep({ window: { width: 9, height: 9 } })])
  expect(await recall()).toEqual({ known_content_path: content, window: { width: 9, height: 9 } })
  // Still empty, but now noted as known, so emptiness counts as gone.
  expect(await isGone(content)).toBe(true)
  await writeFile(path.join(content, 'meta.txt'), '')
  expect(await isGone(content)).toBe(false)
  await rm(folder, { recursive: true })
})
