import type { MetaFilename } from '#common/publications.ts'
import { paragraphOf } from './paragraph-of.ts'

/** A chapter, or the cover, of which a word or a picture is on no page, or on two. */
export interface IncompletePart {
  /** Absent for the cover. */
  chapter?: MetaFilename
  /** As the book counts them, from 1; 0 for the cover. */
  chapter_number: number
  /** The first word that isn't there, or the file of a picture. */
  what: string
}

const PICTURES = 'img, svg, video, audio, iframe, canvas'

/** In pixels: letters of some typefaces reach a little beyond their boxes. */
const TOLERANCE = 2

/**
 * Compares the pages of a book with its document. What a style hides is as it should be. Elements keep their marks on the
 * pages, `data-ref`, also when they are divided among several.
 */
export function findIncompleteParts(book: HTMLElement, text: DocumentFragment): IncompletePart[] {
  const seen = new Map<string, number>()
  const lost = new Map<string, string>()
  for (const page of book.querySelectorAll('.pagedjs_page')) {
    const paper = page.getBoundingClientRect()
    addParts(seen, page.querySelector('.pagedjs_area')!, (node, ref) => {
      const what = findLost(node, paper)
      if (what && !lost.has(ref)) lost.set(ref, what)
      return !what
    })
  }

  const chapters = [...text.querySelectorAll<HTMLElement>('.chapter')]
  return [...text.querySelectorAll<HTMLElement>('.cover, .chapter')].flatMap((part) => {
    const incomplete = [...addParts(new Map(), part)].find(([ref, size]) => seen.get(ref) !== size)
    if (!incomplete) return []
    const [ref] = incomplete
    const what = lost.get(ref) ?? nameOf(part.querySelector(`[data-ref="${ref}"]`) ?? part)
    return { chapter: part.dataset.chapterMetaFilename, chapter_number: chapters.indexOf(part) + 1, what }
  })
}

/** Whether something of a part is on the pages that are shown. A part that is on none belongs to the whole book. */
export function isPrinted(book: HTMLElement, { chapter }: IncompletePart): boolean {
  const name = chapter ? `[data-chapter-meta-filename=${JSON.stringify(chapter)}]` : '.cover'
  const pages = [...book.querySelectorAll<HTMLElement>('.pagedjs_page')]
  const shown = pages.filter(({ style }) => style.display !== 'none')
  return shown.length === pages.length || shown.some((page) => page.querySelector(name))
}

/**
 * Counts the letters and pictures of each element in a box under its mark. Their order says nothing: in a grid, a text may
 * run on in an area that comes earlier.
 */
function addParts(
  parts: Map<string, number>,
  box: Element,
  isWanted = (_node: Text | Element, _ref: string) => true,
) {
  const nodes = document.createTreeWalker(box, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) =>
    // The words in a drawing belong to it.
    node.parentElement?.matches(PICTURES) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
  )
  for (let node; (node = nodes.nextNode() as Text | HTMLElement | null);) {
    const size = node instanceof Text ? lettersOf(node).length : Number(node.matches(PICTURES))
    const { ref } = (node instanceof Text ? node.parentElement! : node).dataset
    if (size && ref && isWanted(node, ref)) parts.set(ref, (parts.get(ref) ?? 0) + size)
  }
  return parts
}

/** Without hyphens: the engine adds some. */
const lettersOf = ({ data }: Text) => data.replace(/[\s\u2011]+/g, '')

/**
 * What isn't on its paper, or in its area of a grid. Pictures may run over an edge, but nobody wants half a word there.
 * Styles hide things far above or beside the page, and then the whole of a paragraph.
 */
function findLost(node: Text | Element, paper: DOMRect): string | undefined {
  const around = node instanceof Text ? node.parentElement! : node
  const edge = around.closest('.grid-cell')?.getBoundingClientRect() ?? paper
  // Above and below its letters a line is blank.
  const blank = Math.max(TOLERANCE, parseFloat(getComputedStyle(around).fontSize) / 5)
  const isInside = ({ left, top, right, bottom, width, height }: DOMRect) => {
    const [x, y] = node instanceof Text ? [TOLERANCE, blank] : [width / 2, height / 2]
    const is_beside = left + x < edge.left || right - x > edge.right
    return !is_beside && top + y >= edge.top && bottom - y <= edge.bottom
  }
  const isOutside = ({ right, bottom }: DOMRect) => right <= edge.left || bottom <= edge.top
  if (boxesOf(node).every(isInside) || boxesOf(paragraphOf(node)).every(isOutside)) return undefined
  if (!(node instanceof Text)) return nameOf(node)
  const range = document.createRange()
  const word = [...node.data.matchAll(/\S+/g)].find(({ index, 0: word }) => {
    range.setStart(node, index)
    range.setEnd(node, index + word.length)
    return ![...range.getClientRects()].every(isInside)
  })
  return word?.[0] ?? nameOf(node)
}

/** The first word of a text, or the file that a picture was made from. */
function nameOf(node: Node): string {
  const source = node instanceof Element ? node.getAttribute('src') : undefined
  const [file] = /[^/]+$/.exec(source ?? '') ?? []
  if (!file || source!.startsWith('data:')) return node.textContent!.trim().split(/\s/)[0]!
  return decodeURIComponent(file.replace(/(\.\d+\.\w+)?(\?.*)?$/, ''))
}

function boxesOf(node: Node) {
  if (node instanceof Element && node.matches(PICTURES)) return [...node.getClientRects()]
  const range = document.createRange()
  range.selectNodeContents(node)
  return [...range.getClientRects()]
}
