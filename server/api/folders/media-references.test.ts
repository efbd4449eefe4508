/*
 * Feeds `renameProjectMedias` records of many shapes and compares the fields that come back, then
 * looks at the set that `projectMediasOf` gathers by way of the same function. Each row holds a
 * file and only those fields that must differ afterwards, so an empty object stands for a file in
 * which nothing is renamed.
 */
import { expect, test } from 'vitest'
import type { FileRecord } from '#common/records.ts'
import { projectMediasOf, renameProjectMedias } from './media-references.ts'

/** What was `a` is `a-1` in the new project, and what was `a-1` is `a-1-1`. */
const rename = (name: string) => name.replace('.jpg', '-1.jpg')
/**
 * `a` renamed twice would give `a11`, so a name that passes through `rename` more than once can't
 * go unnoticed.
 */
const a = 'a.jpg.meta.txt'
const a1 = 'a-1.jpg.meta.txt'
const a11 = 'a-1-1.jpg.meta.txt'
const [old_a, old_a1] = [{ meta_filename_in_project: a }, { meta_filename_in_project: a1 }]
const [new_a, new_a1] = [{ meta_filename_in_project: a1 }, { meta_filename_in_project: a11 }]
/**
 * A name under `meta_filename` belongs to the publication itself and has to come back as it was.
 */
const own = { meta_filename: a }

// The caption equals the name of a media, yet only entries of `source_medias` count, so it is
// missing from the expected fields.
test.each<[string, Partial<FileRecord>, Partial<FileRecord>]>([
  [
    'a module',
    { caption: a, source_medias: [{ ...old_a, objectFit: 'contain' }, old_a1, own] },
    { source_medias: [{ ...new_a, objectFit: 'contain' }, new_a1, own] },
  ],
  [
    'an old module',
    {
      source_medias: [
        { path: `spaces/s/projects/p/${a}` },
        { path: `spaces/s/projects/p/publications/x/${a}` },
      ],
    },
    { source_medias: [new_a, { path: `spaces/s/projects/p/publications/x/${a}` }] },
  ],
  ['a view on a map', { map_base_media_filename: a }, { map_base_media_filename: a1 }],
  [
    'an area of a grid',
    { grid_areas: [{ id: 'x', source_medias: [old_a] }] },
    { grid_areas: [{ id: 'x', source_medias: [new_a] }] },
  ],
  [
    'a text of a book',
    { $content: `Look (image: ${a} caption: "Hen"), (image: ./${a}) and ![](../${a1}).` },
    { $content: `Look (image: ${a1} caption: "Hen"), (image: ./${a}) and ![](../${a11}).` },
  ],
  [
    'a table',
    { $content: JSON.stringify([[{ source_medias: [own, old_a] }]]) },
    { $content: JSON.stringify([[{ source_medias: [own, new_a] }]]) },
  ],
  ['a text of a story', { $content: '<p>{Hens} are a.jpg</p>' }, {}],
  ['a text of one long word', { $content: 'a'.repeat(100_000) }, {}],
  ['a table that makes no sense', { $content: '[[{"source_medias":[null,{"path":5}]}]]' }, {}],
  ['one of endless levels', { $content: '['.repeat(9000) + ']'.repeat(9000) }, {}],
])('%s names the copies of the project’s medias', (_holder, file, changed) => {
  expect(renameProjectMedias({ $path: 'x', ...file }, rename)).toEqual(changed)
})

test('each media is copied once, and the story’s own came with it', () => {
  const source_medias = [old_a1, own, old_a, old_a1]
  // `a1` is met first and again at the end: the set keeps its first place and ignores the
  // repetition.
  expect([...projectMediasOf({ $path: 'x', source_medias } as FileRecord)]).toEqual([a1, a])
})
