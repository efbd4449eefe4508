/*
 * Collects what will come out wrong in a book as translated labels: first unreadable styles, then
 * the cover, then the chapters in their order. For a chapter it looks up the medias named in its
 * main text and in its grid areas, and adds the overflows and incomplete parts of the last layout.
 * Lookups go through `find`, which starts at the folder of the publication.
 */
import { lastSegment } from '#common/paths.ts'
import type { ChapterRecord, GridArea, MetaFilename, PublicationRecord } from '#common/publications.ts'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { t } from '@/core/i18n/index.ts'
import { getSourceMedia } from '@/core/medias/source-medias.ts'
import { mainTextOf, typeOf } from '../document/chapter-contents.ts'
import { mentionsIn, type Mention } from '../document/medias-in-text.ts'
import { findNamedMedia, isWebAddress } from '../document/references.ts'
import { explainIncomplete, type LayoutFaults } from './layout-faults.ts'

/** Something that won't come out right. */
export interface Issue {
  /** Absent for the cover and the styles. */
  chapter?: MetaFilename
  label: string
}

/** Texts that have been read, since each is read once until it changes. */
const read = new WeakMap<FileRecord, { text: string; mentions: Mention[] }>()

/**
 * A cheap test before parsing: a text with neither a tag such as `(image:` nor `![` counts as
 * naming nothing.
 */
const MAY_NAME_MEDIAS = /\((image|video|audio|pdf|embed):|!\[/

function mentionsOf(file: FileRecord): Mention[] {
  const text = file.$content ?? ''
  if (!MAY_NAME_MEDIAS.test(text)) return []
  // The key is the record, whose content may change, so the text is compared too before the stored
  // mentions are used again.
  if (read.get(file)?.text !== text) read.set(file, { text, mentions: mentionsIn(text) })
  return read.get(file)!.mentions
}

/** What the chapters name and isn't there, and what the last layout made of them, in the order of the book. */
export function findIssues({
  chapters,
  publication,
  faults: { overflows, incomplete, unreadable },
}: {
  chapters: readonly ChapterRecord[]
  publication: PublicationRecord
  faults: LayoutFaults
}): Issue[] {
  const find = (source_media: SourceMedia) => getSourceMedia({ source_media, folder_path: publication.$path })
  // A record may exist and still be marked as missing, which counts as absent.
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
    // A text that is there is searched in turn for what it names; any other file that is there
    // lacks nothing.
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
    // Areas count only while the chapter is a grid, even if it still has some.
    const areas = typeOf(chapter) === 'grid' ? (chapter.grid_areas ?? []) : []
    return [
      ...missing.map((reference) => t('edition_error_media_not_found', { reference })),
      ...areas.flatMap((area) => missingInArea(area, chapter)),
      ...overflows
        .filter(({ chapter: name }) => name === lastSegment(chapter.$path))
        .map(({ cell_id }) => t('edition_error_text_overflow_on_cell', { cell_id })),
    ]
  }

  function issuesOf(chapter: ChapterRecord, place: number): Issue[] {
    const name = lastSegment(chapter.$path)
    const chapter_number = place + 1
    // The same reference named twice gives one label. Sorting goes by wording, not by the place in
    // the text.
    const details = [...new Set(detailsOf(chapter))].sort((one, other) => one.localeCompare(other))
    const labels = details.map((error_detail) =>
      t('edition_error_on_chapter', { chapter_number, error_detail }),
    )
    // An area that overflows says it more precisely.
    const part = overflows.some(({ chapter }) => chapter === name)
      ? undefined
      : incomplete.find(({ chapter }) => chapter === name)
    // The number counted here comes after the spread, so it wins over the one in `part`.
    if (part) labels.push(explainIncomplete({ ...part, chapter_number }))
    return labels.map((label) => ({ chapter: name, label }))
  }

  // A part without a chapter number belongs to the cover; only the first such part is told.
  const cover = incomplete.find(({ chapter_number }) => !chapter_number)
  return [
    ...unreadable.map((rule) => ({ label: t('edition_error_unreadable_style', { rule }) })),
    ...(cover ? [{ label: explainIncomplete(cover) }] : []),
    ...chapters.flatMap(issuesOf),
  ]
}
