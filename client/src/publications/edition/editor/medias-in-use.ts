/*
 * Collects the project medias that a book shows and sorts them into three groups: on the cover, in
 * the opened chapter, and in the others. Every group passes through ofProject, which drops medias
 * that have no name within the project. A media shown in several places is listed for each of
 * them.
 */
import { lastSegment } from '#common/paths.ts'
import type { ChapterRecord, MetaFilename, PublicationRecord } from '#common/publications.ts'
import type { SourceMedia } from '#common/records.ts'
import { t } from '@/core/i18n/index.ts'
import type { PresentMedias } from '../../modules/MediaPicker.vue'
import { typeOf } from '../document/chapter-contents.ts'
import { coverFileOf } from '../document/edition-document.ts'

const ofProject = (medias: readonly SourceMedia[] = []) =>
  medias.flatMap(({ meta_filename_in_project }) => meta_filename_in_project ?? [])

/**
 * A text chapter carries its medias itself. In a grid, the first media of an area may name a file
 * of the publication, such as a text; then the medias of that file count, otherwise those of the
 * area.
 */
function mediasOf(chapter: ChapterRecord, { $path, $files = [] }: PublicationRecord): MetaFilename[] {
  if (typeOf(chapter) === 'text') return ofProject(chapter.source_medias)
  return (chapter.grid_areas ?? []).flatMap(({ source_medias }) => {
    const text = source_medias?.[0]?.meta_filename
    const file = text && $files.find((file) => file.$path === `${$path}/${text}`)
    return ofProject(file ? file.source_medias : source_medias)
  })
}

/** The project's medias that a book shows already, for those who pick more. */
export function mediasInUse({
  publication,
  chapters,
  opened,
}: {
  publication: PublicationRecord
  chapters: readonly ChapterRecord[]
  /**
   * The bare name of the chapter, not its path: it is compared with the last segment of $path.
   */
  opened?: MetaFilename
}): PresentMedias[] {
  const isOpened = ({ $path }: ChapterRecord) => lastSegment($path) === opened
  const used = (shown: readonly ChapterRecord[]) => shown.flatMap((chapter) => mediasOf(chapter, publication))
  const [blue, orange] = ['var(--c-bleuvert)', 'var(--c-orange)']
  return [
    {
      label: t('on_the_cover'),
      medias: ofProject(coverFileOf(publication)?.source_medias?.slice(0, 1)),
      color: blue,
    },
    { label: t('in_this_section'), medias: used(chapters.filter(isOpened)), color: orange },
    {
      label: t('in_another_section'),
      medias: used(chapters.filter((chapter) => !isOpened(chapter))),
      color: blue,
    },
  ]
}
