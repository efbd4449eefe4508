import { lastSegment } from '#common/paths.ts'
import type { ChapterRecord, GridArea, MetaFilename, PublicationRecord } from '#common/publications.ts'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { t } from '@/core/i18n/index.ts'
import { getSourceMedia } from '@/core/medias/source-medias.ts'
import { mainTextOf, typeOf } from '../document/chapter-contents.ts'
import { mentionsIn, type Mention } from '../document/medias-in-text.ts'
import { findNamedMedia, isWebAddress } from '../document/references.ts'
import type { Overflow } from './overflows.ts'

/** Something that won't come out right. */
export interface Issue {
  chapter: MetaFilename
  chapter_number: number
  label: string
}

/** Texts that have been read, since each is read once until it changes. */
const read = new WeakMap<FileRecord, { text: string; mentions: Mention[] }>()

const MAY_NAME_MEDIAS = /\((image|video|audio|pdf|embed):|!\[/

function mentionsOf(file: FileRecord): Mention[] {
  const text = file.$content ?? ''
  if (!MAY_NAME_MEDIAS.test(text)) return []
  if (read.get(file)?.text !== text) read.set(file, { text, mentions: mentionsIn(text) })
  return read.get(file)!.mentions
}

/** What the chapters name and isn't there, and the cells that overflow, in the order of the book. */
export function findIssues({
  chapters,
  publication,
  overflows,
}: {
  chapters: readonly ChapterRecord[]
  publication: PublicationRecord
  overflows: readonly Overflow[]
}): Issue[] {
  const find = (source_media: SourceMedia) => getSourceMedia({ source_media, folder_path: publication.$path })
  const isThere = (media?: FileRecord) => media !== undefined && media.$status !== 'missing'

  const missingIn = (file: FileRecord, beside?: SourceMedia[]) =>
    mentionsOf(file)
      .filter(({ source }) => !isWebAddress(source) && !isThere(findNamedMedia({ source, beside, find })))
      .map(({ tag, source }) => (tag ? `${tag}: ${source}` : source))

  function missingInArea({ id = '?', source_medias }: GridArea, chapter: ChapterRecord) {
    const source_media = source_medias?.[0]
    if (!source_media) return []
    const name = source_media.meta_filename_in_project
    const file =
      find(source_media) ?? findNamedMedia({ source: name ?? '', beside: chapter.source_medias, find })
    const missing = isThere(file)
      ? file!.$type === 'text'
        ? missingIn(file!, file!.source_medias)
        : []
      : [name ?? source_media.meta_filename ?? t('unknown_media_reference')]
    return missing.map((reference) => t('edition_error_media_not_found_on_cell', { cell_id: id, reference }))
  }

  function detailsOf(chapter: ChapterRecord) {
    const text = mainTextOf(publication, chapter)
    const missing = text ? missingIn(text, chapter.source_medias) : []
    const areas = typeOf(chapter) === 'grid' ? (chapter.grid_areas ?? []) : []
    return [
      ...missing.map((reference) => t('edition_error_media_not_found', { reference })),
      ...areas.flatMap((area) => missingInArea(area, chapter)),
      ...overflows
        .filter(({ chapter: name }) => name === lastSegment(chapter.$path))
        .map(({ cell_id }) => t('edition_error_text_overflow_on_cell', { cell_id })),
    ]
  }

  return chapters.flatMap((chapter, place) => {
    const chapter_number = place + 1
    return [...new Set(detailsOf(chapter))]
      .sort((one, other) => one.localeCompare(other))
      .map((error_detail) => ({
        chapter: lastSegment(chapter.$path),
        chapter_number,
        label: t('edition_error_on_chapter', { chapter_number, error_detail }),
      }))
  })
}
