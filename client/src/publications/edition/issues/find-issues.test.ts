/*
 * Checks the labels that `findIssues` gives for the second chapter of a small book. Before each
 * test the store gets a project with one image; `issuesOf` then adds a publication with one text,
 * runs the search and cuts off the common beginning. That beginning is English, so the locale has
 * to be set first.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest'
import type { ChapterRecord, GridArea, PublicationRecord } from '#common/publications.ts'
import { api } from '@/core/api.ts'
import { changeLocale } from '@/core/i18n/index.ts'
import { findIssues } from './find-issues.ts'

const project = 'spaces/s/projects/p'
const path = `${project}/publications/book`

beforeAll(() => changeLocale('en'))
beforeEach(() => {
  api.store[project] = { $path: project, $files: [{ $path: `${project}/hen.jpg.meta.txt`, $type: 'image' }] }
})

/** The issues of a book whose second chapter is the given one, without what all of them begin with. */
function issuesOf(chapter: Partial<ChapterRecord>, $content = '', cell_ids: string[] = []) {
  const publication: PublicationRecord = {
    $path: path,
    $files: [{ $path: `${path}/text`, $type: 'text', $content }],
  }
  api.store[path] = publication
  const chapters = [{ $path: `${path}/first` }, { $path: `${path}/second`, ...chapter }]
  const overflows = cell_ids.map((cell_id) => ({ chapter: 'second', cell_id }))
  // An incomplete part comes with the overflows of the same chapter, so the test with cells also
  // shows that it isn't told beside them.
  const incomplete = cell_ids.length ? [{ chapter: 'second', chapter_number: 2, what: 'hen' }] : []
  const issues = findIssues({ chapters, publication, faults: { overflows, incomplete, unreadable: [] } })
  return issues.map(({ label }) => label.replace('Error on chapter 2: ', ''))
}

// In the last row the video is named twice but expected once, and the picture comes first because
// labels are sorted.
test.each([
  ['(image: ../hen.jpg.meta.txt caption: "Ours (all)") ![b](hen.jpg.meta.txt)', []],
  ['(embed: https://films.example/1) ![b](https://x.example/b.png)', []],
  ['(video: ../a.mp4)\n\n(video: ../a.mp4)\n\n![b](./b.png)', ['./b.png', 'video: ../a.mp4']],
])('in %s what is missing is told once', (text, missing) => {
  expect(issuesOf({ main_text_meta: 'text' }, text)).toEqual(
    missing.map((name) => `media not found (${name})`),
  )
})

test('areas tell which of them lacks its media, or room for its text', () => {
  const area = (id: string, meta_filename: string) => ({ id, source_medias: [{ meta_filename }] }) as GridArea
  // B stands before A here, yet A is expected first. The last area has no media at all, which
  // isn't an issue by itself.
  const grid_areas = [area('B', 'gone'), area('A', 'text'), { id: 'A1' } as GridArea]
  expect(issuesOf({ section_type: 'grid', grid_areas }, '(image: cat.jpg)', ['A1'])).toEqual([
    'media not found on cell A (image: cat.jpg)',
    'media not found on cell B (gone)',
    'text overflows on cell A1',
  ])
})
