/*
 * Checks, address by address, which kind webFile finds and which name slugFrom gives. The two
 * parse separately: without a protocol an address can still have a kind, while its name falls back
 * to 'imported-file'.
 */
import { expect, test } from 'vitest'
import { slugFrom, webFile } from './web-file.ts'

test.each([
  ['https://a.org/x/photo.final.JPG?size=big#top', 'image', 'photo.final'],
  ['a.org/film.mp4', 'video', 'imported-file'],
  ['https://a.org/setup.exe', 'executable', 'setup'],
  ['https://a.org/notes.xyz', 'other', 'notes'],
  ['https://a.org/download', undefined, 'download'],
  ['photo.jpg', undefined, 'imported-file'],
  ['javascript:alert(1)//a.pdf', undefined, 'a'],
  ['ftp://a.org/a.pdf', undefined, 'a'],
])('%s names a file of the kind %s', (typed, kind, slug) =>
  expect([webFile(typed)?.kind, slugFrom(typed)]).toEqual([kind, slug]),
)
