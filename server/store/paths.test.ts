/*
 * Checks which content paths and file names are turned into absolute paths, and with which error
 * code the others are refused. Accepted paths are compared below the content folder, so the
 * results don't depend on where it lies. Refused ones are listed by function and code, and one
 * loop at the end tries them all.
 */
import { expect, test } from 'vitest'
import { runtime } from '../runtime.ts'
import {
  fileOfFolder,
  folderOfType,
  getPathToFolder,
  getPathToMedia,
  getPathToMeta,
  getPathToType,
} from './paths.ts'
import { useTestContent } from './testing/setup.ts'

useTestContent()

/**
 * The one added is for the separator after the content folder.
 */
const below = (full_path: string) => full_path.slice(runtime.pathToUserContent.length + 1)

test('paths of the content folder open', () => {
  expect(below(getPathToFolder('spaces/s/projects/p'))).toBe('spaces/s/projects/p')
  expect(below(getPathToFolder('spaces/_bin/s'))).toBe('spaces/_bin/s')
  expect(below(getPathToFolder('spaces/s/_bin'))).toBe('spaces/s/_bin')
  expect(getPathToFolder('.')).toBe(runtime.pathToUserContent)
  // Bins don't count as places: this path has three, an odd number, and so names a type, while
  // `spaces/s/_bin` has two and passes as a folder.
  expect(below(getPathToType('spaces/s/projects/_bin'))).toBe('spaces/s/projects/_bin')
  expect(below(getPathToMeta('spaces/s/_bin/a.jpg.meta.txt'))).toBe('spaces/s/_bin/a.jpg.meta.txt')
  expect(below(getPathToMeta('logo.png.meta.txt'))).toBe('logo.png.meta.txt')
  expect(below(getPathToMedia('authors/a', 'Photo 1.JPG'))).toBe('authors/a/Photo 1.JPG')
})

test('everything else is refused', () => {
  // The parameter is `never` so that functions with different parameter types fit into one list.
  const refusals: [open: (name: never) => string, code: string, names: unknown[]][] = [
    [
      getPathToFolder,
      'invalid_path',
      [
        '',
        '..',
        'spaces',
        'spaces/',
        'spaces/..',
        '/spaces/s',
        'spaces/_bin',
        'spaces/.hidden',
        'spaces/a\\b',
      ],
    ],
    [getPathToFolder, 'missing_schema_for_path', ['thumbs/s', 'journal/x', 'spaces/s/authors/a']],
    [
      (slug) => folderOfType('spaces', slug),
      'invalid_path',
      ['', '.', '..', '_bin', '.x', 'a/b', 'a\\..', null, 3],
    ],
    [
      (name) => fileOfFolder('authors/a', name),
      'invalid_filename',
      ['meta.txt', '.meta.txt', 'a.txt', '../meta.txt', 'x/a.meta.txt', ['a.meta.txt']],
    ],
    [
      (name) => getPathToMedia('authors/a', name),
      'invalid_filename',
      [
        'meta.txt',
        'META.txt',
        'meta.txt. ',
        'meta.txt::$DATA',
        'me\u200dta.txt',
        ' ',
        'a.jpg.meta.txt',
        'meta_archive.jsonl',
        'tokens.json',
        'meta_cover.jpeg',
        '.a',
        '..',
        'a/b.jpg',
        '',
      ],
    ],
  ]
  for (const [open, code, names] of refusals)
    for (const name of names)
      expect(() => open(name as never), String(name)).toThrow(expect.objectContaining({ code }))
})
