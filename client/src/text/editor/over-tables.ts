import type Quill from 'quill'
import { Delta, Parchment, type Range } from 'quill'
import { TableCell } from 'quill/formats/table.js'
import { deleteRange } from 'quill/modules/keyboard.js'

/**
 * Empties a range, and puts in its place what was pasted. A table goes only as a whole, for the end of a cell is a
 * line's end: without it the next cells would move up, below the wrong headings.
 */
export function replaceRange(quill: Quill, { index, length }: Range, pasted = new Delta()): Delta {
  const last = length > 0 ? tableAt(quill, index + length) : undefined
  const covers_last = last !== undefined && index <= last.start && index + length === last.end - 1
  const end = index + length + (covers_last ? 1 : 0)
  const stays = (at: number) => {
    const table = tableAt(quill, at)
    return table !== undefined && (table.start < index || table.end > end)
  }

  const emptied = new Delta().retain(index)
  for (let at = index; at < end;) {
    const [line, offset] = quill.getLine(at)
    const next_line = at - offset + line!.length()
    const next = Math.min(next_line, end)
    if (next === next_line && (stays(at) || stays(next))) emptied.delete(next - at - 1).retain(1)
    else emptied.delete(next - at)
    at = next
  }

  const fitting = stays(index) ? inOneLine(quill, pasted) : covers_last ? asLines(pasted) : pasted
  const [line, offset] = quill.getLine(index)
  const begins_with_table = pasted.ops[0]?.attributes?.table !== undefined
  const apart = new Delta()
  if (begins_with_table && offset > 0 && !stays(index)) apart.insert('\n', line!.formats())
  return emptied.compose(new Delta().retain(index).concat(apart).concat(fitting))
}

/** Takes away what is selected, however many cells it touches. */
export function removeRange(quill: Quill, range: Range) {
  const lines = quill.getLines(range)
  if (lines.length < 2 || !lines.some((line) => line instanceof TableCell))
    return deleteRange({ quill, range })
  quill.updateContents(replaceRange(quill, range), 'user')
  quill.setSelection(range.index, 0, 'silent')
}

function tableAt(quill: Quill, index: number) {
  const [line] = quill.getLine(index)
  if (!(line instanceof TableCell)) return undefined
  const table = line.table()
  const start = table.offset(quill.scroll)
  return { start, end: start + table.length() }
}

const endsLine = ({ ops }: Delta) => String(ops.at(-1)?.insert).endsWith('\n')
const asLines = (text: Delta) => (endsLine(text) ? text : text.insert('\n'))

/** The words alone, as a cell can hold them. */
function inOneLine(quill: Quill, text: Delta) {
  const line = new Delta()
  const { ops } = endsLine(text) ? text.slice(0, text.length() - 1) : text
  for (const { insert, attributes = {} } of ops) {
    const looks = Object.entries(attributes).filter(([name]) =>
      quill.scroll.query(name, Parchment.Scope.INLINE),
    )
    if (typeof insert === 'string') line.insert(insert.replace(/\s*\n\s*/g, ' '), Object.fromEntries(looks))
  }
  return line
}
