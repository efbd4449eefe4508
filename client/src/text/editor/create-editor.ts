import Quill, { type Delta } from 'quill'
import { default_formats } from '#common/shared-texts.ts'
import type { SaveFormat } from '../stored-markup.ts'
import type { CardEditable } from './card-editable.ts'
import './editor.css'
import { keptFormats } from './formats.ts'
import { besideTableKeys, emptyingKeys, enterKey, listKeys, tabKey, type EnterHandler } from './keys.ts'
import { equipTooltip, keepEscape } from './link-tooltip.ts'
import { keepPickersInView } from './pickers.ts'
import { LOAD } from './shared-text.ts'
import { readText, writeText } from './text-content.ts'
import { typedIn } from '../typed-ahead.ts'
import { makeToolbar, finishPickers, nameOwnSize, toolbarHandlers } from './toolbar.ts'

interface Options {
  formats?: string[]
  label?: string
  placeholder: string
  save_format: SaveFormat
  pickEmoji: () => void
  /** Called where the editor itself notices no change. */
  onMarkup: () => void
  onEnter?: EnterHandler
}

/** Makes a read-only editor with its toolbar inside an empty element. */
export function createEditor(
  host: HTMLElement,
  { formats = default_formats, save_format, onEnter, ...options }: Options,
) {
  const toolbar = makeToolbar(formats)
  const area = document.createElement('div')
  host.append(toolbar, area)
  const kept = keptFormats(formats)
  const has_table = formats.includes('table')
  const is_short = !formats.includes('list') && save_format === 'html'
  const quill = new Quill(area, {
    theme: 'snow',
    readOnly: true,
    formats: kept,
    placeholder: options.placeholder,
    bounds: area,
    modules: {
      toolbar: { container: toolbar, handlers: toolbarHandlers(options) },
      keyboard: {
        bindings: {
          enter: enterKey(onEnter),
          ...listKeys,
          ...emptyingKeys,
          ...besideTableKeys,
          ...(is_short && { tab: tabKey }),
        },
      },
      history: { userOnly: true },
      cardEditable: { onRatio: options.onMarkup },
      table: has_table,
    },
  })
  finishPickers(toolbar)
  quill.on('editor-change', () => quill.selection.lastRange && nameOwnSize(toolbar))
  const roles = {
    role: 'textbox',
    'aria-multiline': 'true',
    'aria-label': options.label || options.placeholder,
  }
  for (const [name, value] of Object.entries(roles)) quill.root.setAttribute(name, value)
  let letPickersGo = keepPickersInView(toolbar)
  const tooltip = area.querySelector<HTMLElement>('.ql-tooltip')!
  equipTooltip(tooltip)
  keepEscape(tooltip, () => tooltip.classList.contains('ql-editing'))
  keepEscape(toolbar, () => toolbar.querySelector('.ql-expanded') !== null)

  quill.root.addEventListener('focus', ({ relatedTarget }) => {
    // Who comes back from a dialog goes on at the same letter: the browser would begin at the first one. Who taps, or
    // chooses a word by a long press, wants that.
    if (!quill.selection.mouseDown && getSelection()?.isCollapsed)
      quill.setSelection(quill.selection.savedRange, 'silent')
    const typed = typedIn(relatedTarget)
    // The editor is still about to begin.
    if (typed) queueMicrotask(() => addAtEnd(typed))
  })
  // Undo takes the cursor back to where it was before a change. The editor counts that place along, and gets lost.
  quill.on('text-change', () =>
    queueMicrotask(() => (quill.history.currentRange = quill.selection.lastRange)),
  )
  // On slow phones it takes note of the cursor within a word that they are still composing.
  quill.on('selection-change', (_range, before) => {
    if (quill.composition.isComposing) quill.history.currentRange = before
  })
  function addAtEnd(text: string) {
    quill.insertText(quill.getLength() - 1, text, 'user')
    quill.setSelection(quill.getLength(), 0, 'silent')
  }

  /** A menu that somebody opened while the editor was loading would close without the focus. */
  function takeFocus(): boolean {
    if (document.activeElement?.matches('._dropDown > [aria-expanded=true]')) return false
    quill.focus()
    return true
  }

  return {
    quill,
    toolbar,
    tooltip,
    read: (text: string) => readText(quill, text, save_format),
    write: () => writeText(quill, save_format),

    /** How these contents are stored, which the editor doesn't show. */
    writeAs(contents: Delta) {
      const other = new Quill(document.createElement('div'), { formats: kept, modules: { table: has_table } })
      other.setContents(contents)
      return writeText(other, save_format)
    },
    load: (text: string) => quill.setContents(readText(quill, text, save_format), LOAD),

    /** Puts the cursor behind the last word. */
    focusEnd() {
      if (takeFocus()) quill.setSelection(quill.getLength(), 0, 'silent')
    },
    takeFocus,

    /** Ends what is going on in the text, so that it can be read and taken away. */
    rest() {
      ;(quill.getModule('cardEditable') as CardEditable).leave?.()
      quill.blur()
      // the editor takes in the last word of a phone a moment later, and none while it is disabled
      queueMicrotask(() => quill.disable())
    },

    remove() {
      letPickersGo()
      toolbar.remove()
      tooltip.remove()
      area.remove()
    },

    /** Brings back what was removed. */
    returnTo(host: HTMLElement) {
      host.append(toolbar, area)
      area.append(tooltip)
      letPickersGo = keepPickersInView(toolbar)
    },
  }
}
