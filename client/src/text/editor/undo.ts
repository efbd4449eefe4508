import History, { type StackItem } from 'quill/modules/history.js'

/**
 * Whoever brings words back goes on behind them. The editor would select them, and the next letter would take them away
 * again, with what friends have written among them.
 */
export class Undo extends History {
  protected override restoreSelection({ delta, range }: StackItem) {
    const brings_words = delta.ops.some(({ insert }) => insert && insert !== '\n')
    super.restoreSelection({ delta, range: brings_words ? null : range })
  }
}
