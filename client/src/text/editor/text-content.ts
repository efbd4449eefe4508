import type Quill from 'quill'
import { Delta, Parchment, type Op } from 'quill'
import { markupOf, type SaveFormat } from '../stored-markup.ts'

/** A stored text as the editor holds it. */
export function readText(quill: Quill, text: string, save_format: SaveFormat): Delta {
  if (save_format === 'raw') return new Delta().insert(text.replace(/\r\n?/g, '\n').replace(/\n?$/, '\n'))
  const read = quill.clipboard.convert({ html: disguiseSpaces(markupOf(text)), text: '' })
  const delta = asHeld(quill, JSON.parse(showSpaces(JSON.stringify(read.ops))))
  return endsLine(delta) ? delta : delta.insert('\n')
}

/**
 * The reader gives the look of a line to its words, too, and the editor to its end alone. Where the two differ, the
 * editor compares whole texts letter by letter, which takes half a minute on a tablet.
 */
function asHeld(quill: Quill, ops: Op[]) {
  const held = new Delta()
  for (const { insert = '', attributes = {} } of ops)
    for (const piece of typeof insert === 'string' ? (insert.match(/\n|[^\n]+/g) ?? []) : [insert]) {
      const is_word = typeof piece === 'string' && piece !== '\n'
      const scope = is_word ? Parchment.Scope.INLINE : Parchment.Scope.BLOCK
      const look = Object.entries(attributes).filter(([name]) => quill.scroll.query(name, scope))
      held.insert(piece, Object.fromEntries(look))
    }
  return held
}

function endsLine({ ops }: Delta) {
  const last = ops.at(-1)?.insert
  return typeof last === 'string' && last.endsWith('\n')
}

/** The editor's text as it is stored. A text without words is empty, but not one that holds a media. */
export function writeText(quill: Quill, save_format: SaveFormat): string {
  const text = quill.getText()
  const is_empty = text === '' || text === '\n'
  if (save_format === 'raw') return is_empty ? '' : text
  if (is_empty && quill.getContents().ops.every(({ insert }) => typeof insert === 'string')) return ''
  return cleanMarkup(quill.root)
}

/** Without the marks of somebody's cursor or selection. */
function cleanMarkup(root: HTMLElement): string {
  if (!root.querySelector('.ql-cursor, .is--selected, .is--focused')) return root.innerHTML
  const copy = root.cloneNode(true) as HTMLElement
  for (const cursor of copy.querySelectorAll('.ql-cursor')) removeCursor(cursor)
  for (const card of copy.querySelectorAll('.ql-mediacard')) {
    card.querySelector('.ql-mediacard-options')?.remove()
    const input = card.querySelector('input')
    if (input?.defaultValue) input.replaceWith(input.defaultValue)
    else input?.parentElement?.remove()
  }
  for (const name of ['is--selected', 'is--focused'])
    for (const element of copy.querySelectorAll(`.${name}`)) {
      element.classList.remove(name)
      if (!element.className) element.removeAttribute('class')
    }
  return copy.innerHTML
}

/** Formats that wait at the cursor for the next word go with it; a line that is empty then keeps its height. */
function removeCursor(cursor: Element) {
  const line = cursor.closest('p, h1, h2, h3, li, td, blockquote, div')!
  let empty = cursor
  while (empty.parentElement !== line && empty.parentElement!.textContent === cursor.textContent)
    empty = empty.parentElement!
  empty.remove()
  if (!line.textContent) line.append(document.createElement('br'))
}

/** The editor's reader folds spaces as a browser does, while stored texts show each of them. */
const [space, fixed_space] = ['\ue000', '\ue001']
const between_lines = 'body, ol, ul, table, tbody, tr, .ql-code-block-container'

function disguiseSpaces(markup: string): string {
  const { body } = new DOMParser().parseFromString(markup, 'text/html')
  const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    const is_source_layout =
      text.data.includes('\n') || (!text.data.trim() && text.parentElement!.matches(between_lines))
    if (!is_source_layout) text.data = text.data.replaceAll(' ', space).replaceAll('\u00a0', fixed_space)
  }
  return body.innerHTML
}

const showSpaces = (text: string) => text.replaceAll(space, ' ').replaceAll(fixed_space, '\u00a0')
