/*
 * Compares what readText makes of stored markup with what the editor holds, and guards against
 * slowness with long texts. All tests share one editor, so those that depend on its contents set
 * them first.
 */
import Quill from 'quill'
import { expect, it, vi } from 'vitest'
import './formats.ts'
import { readText } from './text-content.ts'

const quill = new Quill(document.createElement('div'), { modules: { table: true } })

it.each([
  '<p>The <strong>deep</strong> sea</p><h2>It <em>is</em></h2><p style="text-align: right">wide</p>',
  '<ol><li data-list="bullet">The <u>fox</u></li><li data-list="ordered" class="ql-indent-1">saw</li></ol>',
  '<blockquote>Who <a href="https://x.example">asks</a></blockquote><div class="u-warning">Look</div><hr><p>out</p>',
  '<table><tbody><tr><td data-row="row-1">a <b>b</b></td><td data-row="row-1"><br></td></tr></tbody></table><p>End</p>',
  '<p><strong>Bold</strong></p><p><br></p><pre>if x:\n  go()</pre><p style="line-height: 2">Two</p>',
])('reads as the editor will hold it: %s', (text) => {
  // A heading's words are read with the look of their line, which the editor keeps at the line's
  // end alone; left on the words, it would make the two differ.
  const read = readText(quill, text, 'html')
  quill.setContents(read)
  expect(read).toEqual(quill.getContents())
})

it('leaves each letter of a long line its colour, and stops no page where somebody stored more than people write', () => {
  const coloured = (letters: number) =>
    `<p>${'<span style="color: #ff0000">a</span><em>b</em>'.repeat(letters / 2)}</p><h2>Sea</h2><hr><p>End</p>`
  expect(readText(quill, coloured(3000), 'html').ops.length).toBeGreaterThan(3000)
  // Without their looks the 10,000 letters join into one insert, together with the next line's
  // word, while the heading and the divider stay.
  expect(readText(quill, coloured(10_000), 'html').ops).toEqual([
    { insert: `${'ab'.repeat(5000)}\nSea` },
    { insert: '\n', attributes: { header: 2 } },
    { insert: { divider: true } },
    { insert: 'End\n' },
  ])
})

it('adds a line without a search through all others', () => {
  quill.setContents([{ insert: 'a\nb\nc\n' }])
  const searched = vi.fn(() => null)
  // The new block is not among the lines, so a walk through them would have to read this.
  Object.defineProperty(quill.scroll.children.head!.next, 'next', { get: searched })
  quill.scroll.children.contains(quill.scroll.create('block'))
  expect(searched).not.toHaveBeenCalled()
})
