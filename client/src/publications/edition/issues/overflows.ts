import type { MetaFilename } from '#common/publications.ts'

/** A cell of a grid whose text doesn't fit, nor into those after it. */
export interface Overflow {
  chapter: MetaFilename
  cell_id: string
}

export const findOverflows = (book: HTMLElement): Overflow[] =>
  [...book.querySelectorAll<HTMLElement>('.has--textOverflow')].flatMap((cell) => {
    const { gridAreaId = '?', gridAreaIsChainIndex: chain_index } = cell.dataset
    const chapter = cell.closest<HTMLElement>('.chapter')?.dataset.chapterMetaFilename
    return chapter ? { chapter, cell_id: `${gridAreaId}${Number(chain_index) || ''}` } : []
  })
