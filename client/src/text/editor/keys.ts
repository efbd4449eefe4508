import type Quill from 'quill'
import { Parchment, type Range } from 'quill'
import { TableCell } from 'quill/formats/table.js'
import type { Context } from 'quill/modules/keyboard.js'
import { removeRange } from './over-tables.ts'

export type EnterHandler = (range: Range, context: Context) => boolean | undefined | void

const carried = [
  'font',
  'size',
  'color',
  'background',
  'bold',
  'italic',
  'underline',
  'strike',
  'script',
  'code',
]
const boxes = ['blockquote', 'warning']

/** What Enter does: it leaves a quote or a warning, and the new line goes on in the look of the last words. */
export function enterKey(onEnter?: EnterHandler) {
  return {
    key: 'Enter',
    handler(this: { quill: Quill }, range: Range, context: Context) {
      const { quill } = this
      if (boxes.some((name) => context.format[name])) {
        quill.deleteText(range.index, range.length, 'user')
        quill.insertText(range.index, '\n', 'user')
        quill.setSelection(range.index + 1, 0, 'user')
        for (const name of boxes) quill.formatLine(range.index + 1, 1, name, false, 'user')
        return false
      }
      if (onEnter) return onEnter(range, context)

      if (range.length > 0) removeRange(quill, range)
      if (quill.getFormat(range.index).table) return false
      quill.keyboard.handleEnter({ index: range.index, length: 0 }, context)
      for (const name of carried) {
        const value = context.format[name]
        if (value && quill.scroll.query(name, Parchment.Scope.INLINE)) quill.format(name, value, 'silent')
      }
      return false
    },
  }
}

/** In short texts such as captions, Tab goes on to the next field; in long ones it indents. */
export const tabKey = { key: 'Tab', handler: () => true }

/** Where any number began a list, "24. December" would become "1. December". */
export const listKeys = {
  'list autofill': { prefix: /^\s*?(1\.|-|\*|\[ ?\]|\[x\])$/ },
  /** Many also type the number that the list already shows. */
  'number of an item': {
    key: ' ',
    collapsed: true,
    format: { list: 'ordered' },
    prefix: /^\d+\.$/,
    handler(this: { quill: Quill }, { index }: Range, { line, offset, prefix }: Context) {
      const items = line.domNode.parentElement!.querySelectorAll(
        ':scope > [data-list=ordered]:not([class*=indent])',
      )
      if (offset > prefix.length || items[Number.parseInt(prefix, 10) - 1] !== line.domNode) return true
      this.quill.deleteText(index - offset, offset, 'user')
      return false
    },
  },
}

/** Without these, a text that began with a table would keep an empty cell for ever. */
export const emptyingKeys = {
  emptied: {
    key: ['Backspace', 'Delete'],
    collapsed: false,
    handler(this: { quill: Quill }, range: Range) {
      const { quill } = this
      if (range.index > 0 || range.length < quill.getLength() - 1) removeRange(quill, range)
      else {
        quill.setContents([], 'user')
        quill.setSelection(0, 0, 'silent')
      }
      return false
    },
  },
  'table backspace': {
    key: 'Backspace',
    format: ['table'],
    collapsed: true,
    offset: 0,
    handler(this: { quill: Quill }) {
      if (this.quill.getLength() === 1) this.quill.setContents([], 'user')
      return false
    },
  },
}

const isInTable = (quill: Quill, index: number) => quill.getLine(index)[0] instanceof TableCell

/** The words above and below a table don't slip into its cells when somebody removes what parts them. */
export const besideTableKeys = {
  'backspace below table': {
    key: 'Backspace',
    collapsed: true,
    empty: false,
    offset: 0,
    handler(this: { quill: Quill }, { index }: Range) {
      if (index === 0 || !isInTable(this.quill, index - 1)) return true
      this.quill.setSelection(index - 1, 0, 'user')
      return false
    },
  },
  'delete above table': {
    key: 'Delete',
    collapsed: true,
    empty: false,
    suffix: /^$/,
    handler(this: { quill: Quill }, { index }: Range) {
      if (!isInTable(this.quill, index + 1)) return true
      this.quill.setSelection(index + 1, 0, 'user')
      return false
    },
  },
}
