/*
 * Looks up paths in the shipped settings, three types deep, and checks which schema item governs
 * each and which depths are refused.
 */
import { expect, test } from 'vitest'
import { runtime } from '../runtime.ts'
import { parseAndCheckSchema } from './schema.ts'
import { useTestContent } from './testing/setup.ts'

useTestContent()

test('each path finds the type that governs it', () => {
  const root = runtime.settings.schema
  const spaces = root.$folders!.spaces!
  const projects = spaces.$folders!.projects!
  const publications = projects.$folders!.publications!
  // `spaces/with.dot` has two segments, so its dot doesn't make it a file; `constructor` finds
  // nothing, since inherited keys are no types.
  const found = {
    '': root,
    '.': root,
    'meta.txt': root,
    _upload: root,
    '_bin/logo.png.meta.txt': root,
    spaces,
    'spaces/s': spaces,
    'spaces/with.dot': spaces,
    'spaces/s/_upload': spaces,
    'spaces/s/a.jpg.meta.txt': spaces,
    'spaces/_bin/s': spaces,
    'spaces/s/projects/_bin/p': projects,
    'spaces/s/projects/p/_bin/a.jpg.meta.txt': projects,
    'spaces/s/projects/p/publications/b/m.meta.txt': publications,
    'spaces/s/authors': undefined,
    'constructor/x': undefined,
  }
  for (const [relative_path, item] of Object.entries(found))
    expect(parseAndCheckSchema({ relative_path }), relative_path).toBe(item)
  // Of the first, seven segments remain, as `c` is no file; the second has eight, an even number,
  // so `y.txt` isn't taken off.
  for (const relative_path of ['spaces/s/projects/p/publications/b/c', 'spaces/s/projects/p/makes/m/x/y.txt'])
    expect(() => parseAndCheckSchema({ relative_path })).toThrow('no_schema_for_folder')
})
