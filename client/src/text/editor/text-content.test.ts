import Quill from 'quill'
import { expect, it } from 'vitest'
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
  const read = readText(quill, text, 'html')
  quill.setContents(read)
  expect(read).toEqual(quill.getContents())
})
