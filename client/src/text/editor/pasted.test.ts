/*
 * Feeds pieces of HTML to the clipboard module and checks what text, table rows and spaces come
 * out. The cases share one editor, made once before them, and only convert, so its contents stay
 * as they are. What comes out is a delta, which `read` flattens into strings, leaving out every
 * look but the row a cell belongs to.
 */
import Quill from 'quill'
import { beforeAll, expect, it } from 'vitest'
import { PastedMarkup } from './pasted.ts'

let quill: Quill
beforeAll(() => {
  // Has to come before the editor is made, which takes its clipboard from what is registered then.
  Quill.register('modules/clipboard', PastedMarkup, true)
  quill = new Quill(document.createElement('div'), { modules: { table: true } })
})

/** The text as lines; the cells of a row stand in one. */
function read(html: string) {
  const lines: string[] = []
  let row: unknown
  let words = ''
  // The closing paragraph takes the loss of the final line break, which the conversion cuts off:
  // "End" stays in `words` and is never pushed.
  for (const { insert, attributes } of quill.clipboard.convert({ html: `${html}<p>End</p>`, text: '' }).ops)
    for (const piece of String(insert).split(/(\n)/)) {
      if (piece !== '\n') words += piece
      else {
        // Cells of a row carry the same `table` value on their line breaks, so "Ana" and then "9"
        // become "Ana | 9". Plain lines have none and must not join.
        if (attributes?.table && attributes.table === row) lines.push(`${lines.pop()} | ${words}`)
        else lines.push(words)
        row = attributes?.table
        words = ''
      }
    }
  return lines
}

it.each([
  [
    'headings',
    '<table><thead><tr><th>Name</th><th>Age</th></tr></thead><tbody><tr><td>Ana</td><td>9</td></tr></tbody></table>',
    ['Name | Age', 'Ana | 9'],
  ],
  [
    'several lines in a cell',
    '<table><tr><td><p>Ana</p><p><b>B.</b></p></td><td>9<br>or 10</td></tr><tr><td><ul><li>x</li><li>y</li></ul></td><td></td></tr></table>',
    ['Ana B. | 9 or 10', 'x y | '],
  ],
  [
    'wide and high cells, and a title',
    '<table><caption>Class</caption><tr><th colspan="2">Pupils</th><th>Age</th></tr><tr><td rowspan="2">A</td><td>Ana</td><td>9</td></tr><tr><td>Ben</td><td>8</td></tr></table>',
    ['Class', 'Pupils |  | Age', 'A | Ana | 9', ' | Ben | 8'],
  ],
  [
    'a table in a table',
    '<table><tr><td><table><tr><td>a</td><td>b</td></tr></table></td><td>c</td></tr></table>',
    ['a b | c'],
  ],
  [
    'one of the editor’s own',
    '<table><tbody><tr><td data-row="row-1">a</td><td data-row="row-1"><br></td></tr></tbody></table>',
    ['a | '],
  ],
])('reads a table with %s', (_what, html, lines) => expect(read(html)).toEqual(lines))

it.each([
  ['a web page', '<pre><code>if x:\n    go()\n</code></pre>'],
  [
    'a program',
    '<div style="white-space: pre;"><div><span>if</span><span> x:</span></div><div>    go()</div></div>',
  ],
  ['a part of a web page', '<span style="white-space: pre-wrap">if x:\n    go()</span>'],
])('keeps the indentation of code from %s', (_where, html) =>
  expect(read(html).filter(Boolean)).toEqual(['if x:', '    go()']),
)

// Breaks at either end are trimmed, but one too many between "One" and "Two" would fail.
it.each([
  [
    'Look here:<span>\n</span><a href="https://x.example">https://x.example</a>',
    'Look here: https://x.example',
  ],
  ['<p>a <b>bold</b><!-- -->\n<i><span>word</span></i></p>', 'a bold word'],
  ['<p>One</p>\n<!-- -->\n<p>\n<span>Two</span>\n<br>\n</p>\n', 'One\nTwo'],
])('keeps words apart in %j', (html, text) => expect(read(html).join('\n').trim()).toBe(text))
