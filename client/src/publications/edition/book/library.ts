import { Previewer } from 'pagedjs'
import { confine, confineRule } from '../styles/confine.ts'
import { breakExactly } from './exact-breaks.ts'
import { typingRests } from './typing-rests.ts'

/**
 * Rules of the library's own sheet for what goes on on another page. They reach all paragraphs of a chapter that does, and
 * take their initials away or tear their last lines apart.
 */
const TOO_WIDE = ['[data-split-from] > *::first-letter', "[data-align-last-split-element='justify']"]

/** It takes these out of each sheet to break pages itself. Browsers need them where a page has columns. */
const GIVEN_BACK = `
  .chapterContent [data-break-before='avoid'] { break-before: avoid }
  .chapterContent [data-break-after='avoid']:not(:has(+ .full-page)) { break-after: avoid }`

/** It looks for its rules about these again. */
const OWN_MARK = /^\[data-ref="[\w-]+"\]:not\(\[data-split-from\]\)$/

/**
 * The library that lays out pages, for one run. Nothing else uses it: it knows just this page, and puts its styles into
 * the head. Whatever we replace in it stands here, in the order in which it counts.
 */
export function openLibrary(name: string, withWeights: (styles: string) => string) {
  const previewer = new Previewer()
  const { polisher, chunker } = previewer

  // Rules reach the pages of this run and nothing else: neither those before them, which are still read, nor our tools.
  const insert = polisher.insert.bind(polisher)
  polisher.insert = (styles) => {
    const own = TOO_WIDE.reduce((sheet, selector) => sheet.replaceAll(selector, '[--none]'), styles)
    const sheet = insert(withWeights(own) + GIVEN_BACK)
    confine(sheet, name)
    return sheet
  }
  // It also writes rules around words and marks of the book, which may hold others.
  const setUp = polisher.setup.bind(polisher)
  polisher.setup = () => {
    const sheet = setUp()
    const insertRule = sheet.insertRule.bind(sheet)
    sheet.insertRule = (rule, place) => {
      const at = insertRule(rule, place)
      if (!OWN_MARK.test((sheet.cssRules[at] as CSSStyleRule).selectorText)) confineRule(sheet, at, name)
      return at
    }
    return sheet
  }

  // It would load every typeface that the page knows, and not wait for the right ones: those that its sheets bring.
  chunker.loadFonts = async () => {
    const rules = polisher.inserted.flatMap(({ sheet }) => [...sheet!.cssRules])
    if (!rules.some((rule) => rule instanceof CSSFontFaceRule)) return
    const book = document.createElement('div')
    book.append(chunker.source.cloneNode(true))
    chunker.pagesArea.append(book)
    book.getBoundingClientRect()
    await document.fonts.ready
    book.remove()
  }

  // Whoever writes goes first, before each page.
  chunker.q.tick = (next) => void typingRests().then(next)

  // Its own search for the end of a page loses words.
  const beginPage = breakExactly(chunker)
  chunker.hooks.onPageLayout.register((_page, begin, layout) => {
    const addEmptyCells = layout.rebuildTableFromBreakToken.bind(layout)
    layout.findBreakToken = beginPage({ begin, layout, addEmptyCells })
    // It was done at each cut: without its last cells, a table has other columns.
    layout.rebuildTableFromBreakToken = () => {}
  })

  // Pages that are finished stay as they are: they would cut off words when they are drawn in another size.
  chunker.on('renderedPage', (page) => page.removeListeners())

  return previewer
}
