import { chapterParts } from './chapter-positions.ts'

/**
 * Remembers what a reader has in front of them: call it before a book is laid out anew. The answer tells how far the
 * same part of the same chapter has moved since, in pixels of the screen.
 */
export function notePlace(former: HTMLElement, window: DOMRect) {
  const parts = chapterParts(former)
  const part = parts.find((part) => {
    const { right, bottom } = part.getBoundingClientRect()
    return bottom > window.top && right > window.left
  })
  const of_chapter = parts.filter(({ dataset }) => isSame(dataset, part?.dataset))
  const place = of_chapter.indexOf(part!)
  const before = part?.getBoundingClientRect()

  return (box: HTMLElement) => {
    const now = chapterParts(box).filter(({ dataset }) => isSame(dataset, part?.dataset))
    const moved = (now[place] ?? now.at(-1))?.getBoundingClientRect()
    return before && moved ? { x: moved.left - before.left, y: moved.top - before.top } : { x: 0, y: 0 }
  }
}

const isSame = (one: DOMStringMap, other?: DOMStringMap) =>
  one.chapterMetaFilename === other?.chapterMetaFilename
