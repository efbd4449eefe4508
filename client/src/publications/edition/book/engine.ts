import { Previewer } from 'pagedjs'
import { usePublicationFonts } from '@/core/page/publication-fonts.ts'
import { handleAllChains } from '../grids/text-flow.ts'
import { confine, readSheet } from '../styles/confine.ts'
import { breakExactly } from './exact-breaks.ts'
import { typingRests } from './typing-rests.ts'

export interface Layout {
  /** Holds all pages; it may be moved to another place. */
  box: HTMLElement
  total: number
  /** In pixels of CSS. */
  page_width: number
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
}: {
  document_html: string
  styles: string
  place: HTMLElement
}): Promise<Layout> {
  const name = `layout-${++number_of_layouts}`
  const box = Object.assign(document.createElement('div'), { className: name })
  place.replaceChildren(box)
  const previewer = new Previewer()
  const forget = () => previewer.polisher.destroy()

  // Rules reach these pages and nothing else: neither those before them, which are still read, nor our tools.
  const { polisher, chunker } = previewer
  const insert = polisher.insert.bind(polisher)
  polisher.insert = (styles) => insert(confine(styles, `.${name}`))

  // It would load every typeface that the page knows, and not wait for the right ones.
  chunker.loadFonts = () => Promise.resolve()

  breakExactly(chunker)
  chunker.q.tick = (next) => void typingRests().then(next)

  // Pages that are finished stay as they are: they would cut off words when they are drawn in another size.
  chunker.on('renderedPage', (page) => page.removeListeners())

  try {
    // It finds breaks and named pages only by rules that aren't nested, and in a document that has these classes itself.
    const css = readSheet(styles)
    const source = `<div class="${book_classes}">${document_html || '<div></div>'}</div>`
    await loadTypefaces({ document_html, css, box, name })
    await typingRests()
    const { total, source: text } = await previewer.preview(source, [{ [document.baseURI]: css }], box)
    await typingRests()
    if (!holdsText(box, text)) throw new Error('The styles of this book lose its text')
    handleAllChains(box)
    const page_width = box.querySelector('.pagedjs_page')!.getBoundingClientRect().width
    return { box, total, page_width, forget }
  } catch (error) {
    forget()
    box.remove()
    throw error
  }
}

/** With margins wider than the page, or with huge letters, words or whole chapters are missing without an error. */
function holdsText(box: HTMLElement, text: DocumentFragment) {
  const pages = [...box.querySelectorAll<HTMLElement>('.pagedjs_area')]
  const isHidden = (element: Element) => element.closest('[data-undisplayed]') !== null
  const hidden = [...text.querySelectorAll('[data-undisplayed]')].filter(
    ({ parentElement }) => !parentElement || !isHidden(parentElement),
  )
  const all = lettersIn(text)
  const wanted = all - lettersIn(...hidden)
  const shows_something = pages.some((page) => page.innerText.trim() || page.querySelector('img'))
  const has_all_chapters = [...text.querySelectorAll<HTMLElement>('.chapter')].every(
    (chapter) => isHidden(chapter) || box.querySelector(`[data-ref="${chapter.dataset.ref}"]`),
  )
  return !all || (shows_something && has_all_chapters && lettersIn(...pages) >= wanted / 2)
}

const lettersIn = (...nodes: Node[]) =>
  nodes.reduce((sum, { textContent }) => sum + textContent!.replace(/\s/g, '').length, 0)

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
  const sheet = Object.assign(document.createElement('style'), { textContent: confine(css, `.${name}`) })
  const page = Object.assign(document.createElement('div'), { className: book_classes })
  box.replaceChildren(sheet, page)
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
