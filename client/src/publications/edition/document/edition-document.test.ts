import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, reactive } from 'vue'
import type { ChapterRecord, PublicationRecord } from '#common/publications.ts'
import type { FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { pictureAttributes, type ViewMode } from './figures.ts'
import { useEditionDocument } from './useEditionDocument.ts'

// It needs the parser of a real browser, in which it has a test of its own. So has drawing.
vi.mock('./sanitize-text.ts', () => ({ sanitizeText: (markup: string) => markup }))
vi.mock('./qr-code.ts', () => ({ drawQRCode: () => '' }))

const project = 'spaces/s/projects/p'
const path = `${project}/publications/book`

const photo: FileRecord = {
  ...{ $path: `${project}/hen.jpg.meta.txt`, $type: 'image', $media_filename: 'hen.jpg' },
  $thumbs: { 1600: 'hen.jpg.1600.jpeg' },
  $infos: { width: 4000, height: 3000 },
}
const film: FileRecord = {
  ...{ $path: `${project}/run.mp4.meta.txt`, $type: 'video', $media_filename: 'run.mp4' },
  $credits: '<p>Zoé &amp; Tom</p>',
}

beforeEach(() => {
  api.store[project] = { $path: project, $files: [photo, film] }
})

/** A book whose chapters each have the text given, and its document as a page would hold it. */
function makeBook(
  chapters: (Partial<ChapterRecord> & { text?: string })[],
  { view_mode = 'web' as ViewMode, files = [] as FileRecord[] } = {},
) {
  const $files = chapters.flatMap(({ text, ...chapter }, i): FileRecord[] => [
    { $path: `${path}/${i}`, main_text_meta: `text-${i}`, ...chapter },
    { $path: `${path}/text-${i}`, $type: 'text', content_type: 'markdown', $content: text },
  ])
  const sections_list = chapters.map((_chapter, i) => ({ meta_filename: String(i) }))
  const publication = reactive<PublicationRecord>({
    $path: path,
    sections_list,
    $files: [...$files, ...files],
  })
  api.store[path] = publication
  const edition = effectScope().run(() =>
    useEditionDocument(
      () => publication,
      () => view_mode,
    ),
  )!
  const draw = () => new DOMParser().parseFromString(edition.content_html.value, 'text/html').body
  return { publication, edition, draw }
}

test('chapters keep their order, their titles whatever they hold, and begin where they should', () => {
  const title = '<b> & "--> hens'
  const { draw } = makeBook([
    { section_title: title, text: 'a', column_count: 2 },
    { section_title: 'empty', text: '\n' },
    { section_type: 'gallery', section_title: 'photos' },
    { section_type: 'gallery', section_starts_on_page: 'left' },
  ])
  const chapters = [...draw().querySelectorAll<HTMLElement>('.chapter')]
  expect(chapters.map(({ dataset }) => dataset.startsOnPage)).toEqual(['in_flow', 'in_flow', 'page', 'left'])
  expect(chapters.map((chapter) => chapter.querySelector('h1')?.textContent)).toEqual([
    title,
    'empty',
    undefined,
    undefined,
  ])
  expect(chapters[0]!.dataset.chapterTitle).toBe(title)
  expect(chapters[0]!.querySelector('.chapterContent')!.getAttribute('style')).toBe('--column-count: 2')
  expect(chapters[1]!.querySelector('.chapterContent')).toBeNull()
})

test('pictures are shown in the size that paper needs; what it can’t play becomes a code', () => {
  const text = '(image: ../hen.jpg.meta.txt size: full)\n(video: run.mp4.meta.txt)\n![](./gone.jpg)'
  const web = makeBook([{ text }]).draw()
  const picture = web.querySelector('img')!
  expect([picture.getAttribute('src'), picture.width, picture.height]).toEqual([
    `./thumbs/${project}/hen.jpg.1600.jpeg`,
    ...[1600, 1200],
  ])
  expect(web.querySelector('video')!.getAttribute('src')).toMatch(`/${project}/run.mp4`)
  expect(web.textContent).toContain('Media not found')
  const book = makeBook([{ text }], { view_mode: 'book' }).draw()
  expect(book.querySelector('.full-page img')).not.toBeNull()
  expect(book.querySelector('._isqrcode a')!.getAttribute('href')).toBe(
    `${location.origin}/_previewmedia?path_to_meta=${film.$path}`,
  )
  expect(book.querySelector('.mediaSourceCredits')!.textContent).toBe('Zoé & Tom')
})

test('the days of a diary are those that were written, and items that all have the same number are counted', () => {
  const { draw } = makeBook([{ text: '31. May\n\n1. June\n\n3. June\n\n---\n\n1. red\n1. brown' }])
  expect([...draw().querySelectorAll('li')].map((item) => item.getAttribute('value'))).toEqual([
    '31',
    '1',
    '3',
    null,
    null,
  ])
})

test('readers, who don’t hold the project, find its medias beside the text', () => {
  delete api.store[project]
  const source_medias = [
    { meta_filename_in_project: 'hen.jpg.meta.txt', _media: photo },
    { meta_filename_in_project: 'gone', _media: { $path: 'gone', $status: 'missing' } },
  ]
  const { draw } = makeBook([
    { text: '(image: ../hen.jpg.meta.txt)(image: gone)', source_medias },
    { section_type: 'gallery', source_medias: [...source_medias, { meta_filename: 'nothing' }] },
  ])
  const [text, gallery] = draw().querySelectorAll<HTMLElement>('.chapter')
  for (const chapter of [text!, gallery!])
    expect([
      chapter.querySelectorAll('img').length,
      chapter.querySelectorAll('.media-missing').length,
    ]).toEqual([1, 1])
  expect(gallery!.querySelector<HTMLElement>('.gallery-content')!.dataset.numberOfMedias).toBe('2')
})

test('a story’s texts and medias become one text', () => {
  const own: FileRecord[] = [
    { $path: `${path}/words`, $type: 'text', $content: '<p>Once <b>upon</b></p>' },
    {
      $path: `${path}/module`,
      source_medias: [
        { meta_filename: 'words' },
        ...['hen.jpg', 'run.mp4'].map((name) => ({ meta_filename_in_project: `${name}.meta.txt` })),
      ],
    },
  ]
  const { draw } = makeBook([{ section_type: 'story', modules_list: ['module'] }], { files: own })
  const chapter = draw().querySelector('.chapterContent')!
  expect(chapter.querySelector('p')!.textContent).toBe('Once upon')
  expect(chapter.querySelectorAll('.media-container > .media').length).toBe(2)
})

test('a cover shows its title and picture', () => {
  const cover = {
    $path: `${path}/cover`,
    cover_type: 'front',
    $content: '*Hens*',
    source_medias: [{ meta_filename_in_project: 'hen.jpg.meta.txt' }],
  }
  const { draw } = makeBook([], { files: [cover] })
  const section = draw().querySelector<HTMLElement>('section.cover')!
  expect([section.dataset.layoutMode, section.querySelector('.coverTitle em')?.textContent]).toEqual([
    'normal',
    'Hens',
  ])
  expect(section.querySelector('.coverImage img')).not.toBeNull()
})

test('only the text that changed is rendered again', () => {
  const { publication, edition } = makeBook([{ text: 'a' }, { text: '(image: ../hen.jpg.meta.txt)' }])
  const contents = () => edition.content_nodes.value.chapters.map(({ content }) => content)
  const [, second] = contents()
  let reads = 0
  const text = publication.$files!.find(({ $path }) => $path.endsWith('text-1'))!
  Object.defineProperty(text, 'content_type', { get: () => (reads++, 'markdown') })
  publication.$files![1]!.$content = 'b'
  api.store[project] = { $path: project, $files: [photo, film, { ...photo, $path: `${project}/new` }] }
  expect(contents()).toEqual(['<p>b</p>\n', second])
  expect(reads).toBe(0)
})

test.each([
  ['an animation moves', 'a.gif', 900, { 1600: 'a.gif.1600.jpeg' }, /\/a\.gif"/],
  [
    'one that would stop the page stands still',
    'a.gif',
    12_000,
    { 1600: 'a.gif.1600.jpeg' },
    /\.1600\.jpeg"/,
  ],
  ['what the server could not draw is left out', 'a.png', 23_000, 'no_preview', /^(?!.*src)/],
] as const)('in a book, %s', (_what, $media_filename, width, $thumbs, shown) => {
  const media = { $path: `${project}/a.meta.txt`, $type: 'image', $media_filename } as const
  expect(pictureAttributes({ ...media, $thumbs, $infos: { width, height: width } })).toMatch(shown)
})
