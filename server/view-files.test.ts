/*
 * Checks against the real build that an address leads to the scripts of its view and of French.
 * The client must be built before: without a manifest, the lists are empty and the tests fail.
 */
import { fileURLToPath } from 'node:url'
import { beforeAll, expect, test } from 'vitest'
import { runtime } from './runtime.ts'
import { filesOfView } from './view-files.ts'

beforeAll(() => {
  // The manifest is read at the first call and then kept, so the root must be known by now.
  runtime.appRoot = fileURLToPath(new URL('..', import.meta.url))
})

test.for([
  ['/+class', 'SpaceView'],
  ['/+class/boats', 'ProjectView'],
  ['/+class/boats/publications/our-book', 'PublicationView'],
  ['/@', 'AuthorsView'],
  ['/@mia', 'AuthorView'],
  ['/p/terms', 'PageView'],
])('the page at %s begins with the files of its view', async ([address, view]) => {
  const { scripts, texts } = await filesOfView(address!)
  for (const name of ['main', view]) expect(scripts.join()).toContain(`assets/${name}-`)
  expect(texts.fr!.join()).toContain('assets/fr-')
})
