/*
 * Points the shared `runtime` at a fresh temporary folder with a root `meta.txt`, and returns the
 * function that deletes it. A second call redirects whatever still works on the first folder.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { runtime } from '../runtime.ts'

/** For tests: an empty content folder of the shipped settings, and its removal. */
export async function makeTestContent(root_fields = ''): Promise<() => Promise<void>> {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  const settings = await readFile(new URL('../../settings_base.json', import.meta.url), 'utf8')
  runtime.settings = JSON.parse(settings)
  runtime.pathToUserContent = path.join(folder, 'content')
  runtime.pathToCache = path.join(folder, 'work')
  await mkdir(runtime.pathToUserContent)
  await mkdir(runtime.pathToCache)
  await writeFile(path.join(runtime.pathToUserContent, 'meta.txt'), `tresk_version = "10"\n${root_fields}`)
  // Content and cache go together; `force` lets it pass when the folder is already gone.
  return () => rm(folder, { recursive: true, force: true })
}
