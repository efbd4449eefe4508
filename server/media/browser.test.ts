/*
 * Checks that `findBrowser` knows the places where macOS and Windows keep browsers, whatever
 * system the tests run on. Each case pretends to be on one system and points one variable to a
 * temporary folder that holds an empty but executable file.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { findBrowser } from './browser.ts'

const { platform } = process
// The platform belongs to the whole process, so a case that fails must not leave a false one
// behind.
afterEach(() => {
  Object.defineProperty(process, 'platform', { value: platform })
  vi.unstubAllEnvs()
})

test.for([
  ['darwin', 'HOME', 'Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
  ['win32', 'LOCALAPPDATA', 'Google/Chrome/Application/chrome.exe'],
  ['win32', 'ProgramFiles(x86)', 'Microsoft/Edge/Application/msedge.exe'],
] as const)('on %s, a browser is found below %s', async ([system, variable, place]) => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  Object.defineProperty(process, 'platform', { value: system })
  // The search path is tried first, and a browser installed on this machine would win over the
  // file made here.
  vi.stubEnv('PATH', '')
  vi.stubEnv(variable, folder)
  const file = path.join(folder, place)
  await mkdir(path.dirname(file), { recursive: true })
  await writeFile(file, '', { mode: 0o755 })
  expect(findBrowser()).toBe(file)
  await rm(folder, { recursive: true })
})
