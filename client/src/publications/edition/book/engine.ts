import { usePublicationFonts } from '@/core/page/publication-fonts.ts'
import { handleAllChains } from '../grids/text-flow.ts'
import { confine } from '../styles/confine.ts'
import { readSheet } from '../styles/read-sheet.ts'
import { adaptSheet, withoutUnreadable } from './any-style.ts'
import { linkToChapters } from './chapter-links.ts'
import { findIncompleteParts, type IncompletePart } from './incomplete-parts.ts'
import { openLibrary } from './library.ts'
import { typingRests } from './typing-rests.ts'

export interface Layout {
  /** Holds all pages; it may be moved to another place. */
  box: HTMLElement
  total: number
  /** In pixels of CSS. */
  page_width: number

  incomplete: IncompletePart[]
  /** The selectors of styles that the pages had to be laid out without. */
  unreadable: string[]
  /** Takes the styles of these pages away, once nobody sees them any more. */
  forget: () => void
}

/** The style sheets of books hang on these. */
const book_classes = 'edition book'

let number_of_layouts = 0

/**
 * Lays a document out into pages, in a place that nobody sees but that has a size. Only one layout may run at a time.
 * Nothing else uses the library: it knows just this page, and puts its styles into the head.
 */
export async function layOut({
  document_html,
  styles,
  place,
  onProgress,
}: {
  document_html: string
  styles: string
  place: HTMLElement
  /** After each page: how much of the text is on pages now, up to 1. */
  onProgress?: (share: number) => void
}): Promise<Layout> {
  const name = `layout-${++number_of_layouts}`
  const box = Object.assign(document.createElement('div'), { className: name })
  place.replaceChildren(box)
  let forget = () => {}
  try {
    // It finds breaks and named pages only by rules that aren't nested, and in a document that has these classes itself.
    const css = readSheet(styles)
    const source = `<div class="${book_classes}">${document_html || '<div></div>'}</div>`
    await loadTypefaces({ document_html, css, box, name })
    await typingRests()
    const { result, unreadable } = await withoutUnreadable(css, {
      layOut: (css) => setPages({ source, css, box, name, onProgress }),
      read: async (css) => (await setPages({ source: '<p>a</p>', css, box, name })).forget(),
    })
    forget = result.forget
    await typingRests()
    handleAllChains(box)
    const page_width = box.querySelector('.pagedjs_page')!.getBoundingClientRect().width
    if (!page_width || !showsSomething(box, result.text)) throw new Error('The styles of this book hide it')
    return { ...result, box, page_width, unreadable, incomplete: findIncompleteParts(box, result.text) }
  } catch (error) {
    forget()
    box.remove()
    throw error
  }
}

/** Sets a document in pages, with a sheet. */
async function setPages({
  source,
  css,
  box,
  name,
  onProgress = () => {},
}: {
  source: string
  css: string
  box: HTMLElement
  name: string
  onProgress?: (share: number) => void
}) {
  const book = document.createRange().createContextualFragment(source)
  linkToChapters(book)
  // Nobody can do so on paper.
  for (const part of book.querySelectorAll('details')) part.open = true
  const sheet = adaptSheet(css, book)

  const library = openLibrary(name, sheet.withWeights)
  const { length } = book.textContent
  let done = 0
  library.chunker.on('renderedPage', ({ wrapper }) => {
    done += wrapper?.textContent.length ?? 0
    onProgress(Math.min(1, done / length))
  })
  const forget = () => library.polisher.destroy()
  box.replaceChildren()
  try {
    const { total, source: text } = await library.preview(book, [{ [document.baseURI]: sheet.css }], box)
    return { total, text, forget }
  } catch (error) {
    forget()
    throw error
  }
}

const showsSomething = (box: HTMLElement, text: DocumentFragment) =>
  !text.textContent.trim() ||
  [...box.querySelectorAll<HTMLElement>('.pagedjs_area')].some(
    (page) => page.innerText.trim() || page.querySelector('img')?.getClientRects().length,
  )

/** The chapters that were set with these styles already. */
const set_before = { css: '', chapters: new Set<string>() }

/**
 * Sets each new chapter once, so that the browser loads what it needs: words are measured in their own typefaces. One at
 * a time, since somebody may be writing.
 */
async function loadTypefaces({
  document_html,
  css,
  box,
  name,
}: {
  document_html: string
  css: string
  box: HTMLElement
  name: string
}) {
  await usePublicationFonts()
  if (set_before.css !== css) Object.assign(set_before, { css, chapters: new Set() })
  const { chapters } = set_before
  const sheet = Object.assign(document.createElement('style'), { textContent: css })
  const page = Object.assign(document.createElement('div'), { className: book_classes })
  box.replaceChildren(sheet, page)
  confine(sheet, name)
  for (const chapter of document.createRange().createContextualFragment(document_html).children) {
    const markup = chapter.outerHTML
    if (chapters.has(markup)) continue
    await typingRests()
    page.replaceChildren(chapter.cloneNode(true))
    page.getBoundingClientRect()
    chapters.add(markup)
  }
  await document.fonts.ready
  box.replaceChildren()
}
