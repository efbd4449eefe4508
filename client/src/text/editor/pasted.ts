import type { Range } from 'quill'
import Clipboard from 'quill/modules/clipboard.js'
import { getRandomString } from '@/core/values/strings.ts'
import { dropEndlessLooks } from './long-texts.ts'
import { removeRange, replaceRange } from './over-tables.ts'

/** What the editor takes for a line of its own, and so, within a table, for a cell. */
const lines =
  'address, article, blockquote, center, dd, div, dl, dt, figure, figcaption, footer, h1, h2, h3, h4, h5, h6, header, hr, li, main, nav, ol, p, pre, section, table, tbody, td, tfoot, th, thead, tr, ul'

/** Reads texts and tables of other programs as the editor can hold them. */
export class PastedMarkup extends Clipboard {
  override normalizeHTML(page: Document) {
    super.normalizeHTML(page)
    keepSpaces(page)
    keepGaps(page)
    dropEndlessLooks(page, lines)
    for (const table of page.querySelectorAll('table')) if (table.isConnected) simplify(table)
  }

  override onCaptureCopy(event: ClipboardEvent, is_cut = false) {
    const range = event.defaultPrevented ? null : this.quill.getSelection()
    super.onCaptureCopy(event)
    if (is_cut && range) removeRange(this.quill, range)
  }

  override onPaste(range: Range, pasted: { text?: string; html?: string }) {
    const { quill } = this
    const { table: _cell, ...formats } = quill.getFormat(range.index)
    const change = replaceRange(quill, range, this.convert(pasted, formats))
    quill.updateContents(change, 'user')
    quill.setSelection(change.transformPosition(range.index), 'silent')
    quill.scrollSelectionIntoView()
  }
}

/** A gap between words may be a line's end of the source, alone in an element: the clipboard would leave it out. */
function keepGaps(page: Document) {
  const texts = page.createTreeWalker(page.body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    const is_gap =
      !text.data.trim() && hasWordsBeside(text, 'previousSibling') && hasWordsBeside(text, 'nextSibling')
    if (is_gap) text.data = text.data.replaceAll('\n', ' ')
  }
}

/** Whether its line goes on in this direction, in whatever element. */
function hasWordsBeside(node: Node, way: 'previousSibling' | 'nextSibling'): boolean {
  const beside = node[way]
  if (beside instanceof Comment) return hasWordsBeside(beside, way)
  const line_ends = `${lines}, br, body`
  if (beside) return !(beside instanceof Element && beside.matches(line_ends))
  return !node.parentElement!.matches(line_ends) && hasWordsBeside(node.parentElement!, way)
}

/** Programs for code, and web pages, show each space by a style alone, which is not read. */
function keepSpaces(page: Document) {
  for (const element of page.querySelectorAll<HTMLElement>('[style*="white-space"]')) {
    if (!element.style.whiteSpace.startsWith('pre') || element.closest('pre')) continue
    const texts = page.createTreeWalker(element, NodeFilter.SHOW_TEXT)
    const found: Text[] = []
    while (texts.nextNode()) found.push(texts.currentNode as Text)
    for (const text of found) {
      const [first, ...others] = text.data
        .replace(/\n$/, '')
        .replaceAll('\t', '    ')
        .replaceAll(' ', '\u00a0')
        .split('\n')
      text.replaceWith(first!, ...others.flatMap((line) => [page.createElement('br'), line]))
    }
  }
}

/** Each cell becomes one line, and each row has a cell for each column. */
function simplify(table: HTMLTableElement) {
  const page = table.ownerDocument
  if (table.caption) {
    const title = page.createElement('p')
    title.append(...table.caption.childNodes)
    table.caption.remove()
    table.before(title)
  }
  for (const [place, row] of [...table.rows].entries()) {
    const name = `row-${getRandomString(6)}`
    for (const cell of [...row.cells]) {
      const one = page.createElement('td')
      one.dataset.row = cell.dataset.row ?? name
      one.append(...cell.childNodes)
      joinLines(one)
      cell.replaceWith(one)
      for (let more = cell.colSpan; more > 1; more--) one.after(emptyCell(one))
      for (const below of [...table.rows].slice(place + 1, place + (cell.rowSpan || 1)))
        below.insertBefore(page.createElement('td'), below.cells[one.cellIndex] ?? null)
    }
  }
}

function emptyCell(beside: HTMLElement) {
  const cell = beside.ownerDocument.createElement('td')
  cell.dataset.row = beside.dataset.row
  return cell
}

function joinLines(cell: HTMLElement) {
  for (const line of cell.querySelectorAll(lines)) line.replaceWith(' ', ...line.childNodes, ' ')
  for (const end of cell.querySelectorAll('br')) end.replaceWith(' ')
  cell.normalize()
  if (!cell.textContent.trim()) cell.replaceChildren()
}
