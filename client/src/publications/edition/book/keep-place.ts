import { chapterParts } from './chapter-positions.ts'

/**
 * Remembers what a reader has in front of them: call it before a book is laid out anew. The answer tells how far the
 * same part of the same chapter has moved since, in pixels of the screen.
 */
export function notePlace(former: HTMLElement, window: DOMRect) {
  const page = [...former.querySelectorAll('.pagedjs_page')].find((page) => {
    const { right, bottom } = page.getBoundingClientRect()
    return bottom > window.top && right > window.left
  })
  const [part] = page ? chapterParts(page) : []
  const name = part?.dataset.chapterMetaFilename
  const place = name ? partsOf(former, name).indexOf(part!) : -1
  const before = page?.getBoundingClientRect()

  return (box: HTMLElement) => {
    const parts = name ? partsOf(box, name) : []
    const now = (parts[place] ?? parts.at(-1))?.closest('.pagedjs_page')?.getBoundingClientRect()
    return before && now ? { x: now.left - before.left, y: now.top - before.top } : { x: 0, y: 0 }
  }
}

const partsOf = (box: HTMLElement, name: string) =>
  chapterParts(box).filter(({ dataset }) => dataset.chapterMetaFilename === name)
