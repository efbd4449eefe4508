/*
 * Keeps chapters and the text files behind them in step. A text chapter takes two steps, first an
 * uploaded markdown file and then a section that names it in main_text_meta, while the other types
 * need the section alone. Both ways meet in addChapter, which numbers the title after the chapters
 * already listed. Removal goes the other way round, section before text.
 */
import type { ChapterRecord, ChapterType, MetaFilename, PublicationRecord } from '#common/publications.ts'
import { lastSegment } from '#common/paths.ts'
import { api } from '@/core/api.ts'
import { t } from '@/core/i18n/index.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import { mainTextOf } from '../document/chapter-contents.ts'
import { discard } from '../../structure/modules.ts'
import { createSection2, nextNumber, removeSection2 } from '../../structure/sections.ts'

/** With the first number that no chapter's title ends with. */
function titlesAfter(word: string, chapters: readonly ChapterRecord[]) {
  const titles = chapters.map(({ section_title }) => section_title)
  // The blank before the number matters: "Section 12" takes 12 but leaves 2 free.
  const isTaken = (number: number) => titles.some((title) => title?.endsWith(` ${number}`))
  return (listed?: number) => `${word} ${nextNumber(titles.length, isTaken, listed)}`
}

/**
 * Fills the first gap: with chapter-1.txt and chapter-3.txt taken, it gives chapter-2.txt. Texts
 * without a $media_filename block no name.
 */
export function nextFilename(texts: readonly { $media_filename?: string }[]) {
  const taken = new Set(texts.map(({ $media_filename }) => $media_filename))
  let number = 1
  while (taken.has(`chapter-${number}.txt`)) number++
  return `chapter-${number}.txt`
}

interface Place {
  publication: PublicationRecord
  /** In their order. */
  chapters: readonly ChapterRecord[]
}

/** Adds an empty chapter at the end of the book; resolves with its name once it is listed. */
export function createChapter(place: Place, section_type: ChapterType): Promise<MetaFilename> {
  return section_type === 'text'
    ? createTextChapter(place)
    : addChapter(place, t(section_type), { section_type })
}

/**
 * The fields are spread last, so a caller may override the page on which a section starts.
 */
const addChapter = ({ publication, chapters }: Place, word: string, fields: Partial<ChapterRecord>) =>
  createSection2({
    publication,
    additional_meta: { section_starts_on_page: 'page', ...fields },
    titleAfter: titlesAfter(word, chapters),
  })

async function createTextChapter(place: Place) {
  const { publication, chapters } = place
  const texts = chapters.flatMap((chapter) => mainTextOf(publication, chapter) ?? [])
  const { meta_filename: main_text_meta } = await telling(() =>
    api.uploadText({
      path: publication.$path,
      filename: nextFilename(texts),
      additional_meta: { content_type: 'markdown' },
    }),
  )
  // By now the text is stored. If listing the chapter fails, the text is discarded again, since no
  // chapter would name it, and the error goes on to the caller.
  try {
    return await addChapter(place, t('section'), { section_type: 'text', main_text_meta })
  } catch (error) {
    await discard({ publication_path: publication.$path, meta_filenames: [main_text_meta] })
    throw error
  }
}

/** Its text goes last: should something fail before, a chapter that is still listed has lost nothing. */
export async function removeChapter(publication: PublicationRecord, chapter: ChapterRecord) {
  // Looked up while the chapter is still listed, as its path is needed after the removal.
  const text = mainTextOf(publication, chapter)
  await removeSection2({ publication, group: 'sections_list', section: chapter })
  if (text) await discard({ publication_path: publication.$path, meta_filenames: [lastSegment(text.$path)] })
}
