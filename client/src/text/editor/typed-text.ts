import type Quill from 'quill'
import type { Range } from 'quill'
import Input from 'quill/modules/input.js'
import { removeRange } from './over-tables.ts'

const Typed = Input as unknown as new (quill: Quill, options: object) => { quill: Quill }

/** What is typed over a selection takes its place as what is pasted does. */
export class TypedText extends Typed {
  deleteRange(range: Range) {
    removeRange(this.quill, range)
  }
}
