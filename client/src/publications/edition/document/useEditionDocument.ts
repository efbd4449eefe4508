import { computed, type ComputedRef } from 'vue'
import type { ChapterRecord, PublicationRecord } from '#common/publications.ts'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { getSourceMedia, sourceKey } from '@/core/medias/source-medias.ts'
import { getSectionsWithProps } from '../../structure/lookups.ts'
import { contentOf, type Book } from './chapter-contents.ts'
import { chapterNode, documentOf, parseCover, type ContentNodes } from './edition-document.ts'
import type { ViewMode } from './figures.ts'

/**
 * The book that a publication holds, kept up to date. Each text is rendered when somebody first needs it, and again only
 * when it, or a media that it shows, has changed: in a class, every saved word of anybody changes the book.
 */
export function useEditionDocument(publication: () => PublicationRecord, view_mode: () => ViewMode) {
  const book: Book = {
    get publication() {
      return publication()
    },
    get view_mode() {
      return view_mode()
    },
    find: useMediaLookup(() => publication().$path),
  }

  const contents = new WeakMap<ChapterRecord, ComputedRef<string>>()
  function contentNow(chapter: ChapterRecord) {
    if (!contents.has(chapter))
      contents.set(
        chapter,
        computed(() => contentOf(chapter, book)),
      )
    return contents.get(chapter)!.value
  }

  const all_chapters = computed(
    () => getSectionsWithProps({ publication: publication(), group: 'sections_list' }) as ChapterRecord[],
  )
  const cover = computed(() => parseCover(book))
  const content_nodes = computed<ContentNodes>(() => ({
    cover: cover.value,
    chapters: all_chapters.value.map((chapter) => chapterNode(chapter, contentNow)),
  }))
  const content_html = computed(() => documentOf(content_nodes.value))

  return { all_chapters, content_nodes, content_html }
}

/** Finds medias for texts, which hear of a change only when it is one of theirs, not with every new photo of the class. */
function useMediaLookup(folder_path: () => string) {
  const found = new Map<string, ComputedRef<FileRecord | undefined>>()
  return (source_media: SourceMedia) => {
    const key = sourceKey(source_media)
    if (source_media._media || !key) return getSourceMedia({ source_media, folder_path: folder_path() })
    if (!found.has(key))
      found.set(
        key,
        computed(() => getSourceMedia({ source_media, folder_path: folder_path() })),
      )
    return found.get(key)!.value
  }
}
