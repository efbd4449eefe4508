import type { MetaFilename } from '#common/publications.ts'

/** The pages that hold a chapter, as the book numbers them. */
export interface ChapterPosition {
  first_page: number
  last_page: number
}

export type ChaptersPositions = Record<MetaFilename, ChapterPosition>

/** The parts of chapters in a book, one on each page over which a chapter spreads. */
export const chapterParts = (box: Element) => [
  ...box.querySelectorAll<HTMLElement>('.chapter[data-chapter-meta-filename]'),
]

export function findChapterPositions(box: HTMLElement): ChaptersPositions {
  const positions: ChaptersPositions = {}
  for (const part of chapterParts(box)) {
    const name = part.dataset.chapterMetaFilename!
    const page = Number(part.closest<HTMLElement>('.pagedjs_page')!.dataset.pageNumber)
    positions[name] = { first_page: positions[name]?.first_page ?? page, last_page: page }
  }
  return positions
}

/** Gives each part the button that opens its chapter; clicks are heard where the book is shown. */
export function addChapterShortcuts(box: HTMLElement) {
  for (const part of chapterParts(box)) {
    const button = document.createElement('button')
    Object.assign(button, {
      type: 'button',
      className: 'editChapterBtn',
      textContent: part.dataset.chapterTitle,
    })
    part.classList.add('clickable')
    part.append(button)
  }
}
