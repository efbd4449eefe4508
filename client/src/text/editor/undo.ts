import type { Delta } from 'quill'
import History, { type StackItem } from 'quill/modules/history.js'

type Step = StackItem & { is_rest?: boolean }

export class Undo extends History {
  /**
   * Whoever brings words back goes on behind them. The editor would select them, and the next letter would take them away
   * again, with what friends have written among them.
   */
  protected override restoreSelection({ delta, range }: StackItem) {
    const brings_words = delta.ops.some(({ insert }) => insert && insert !== '\n')
    super.restoreSelection({ delta, range: brings_words ? null : range })
  }

  override record(change: Delta, before: Delta) {
    super.record(change, before)
    this.judge(this.stack.undo.at(-1))
  }

  override change(from: 'undo' | 'redo', to: 'undo' | 'redo') {
    super.change(from, to)
    this.judge(this.stack[to].at(-1))
  }

  /** Takes note of whether the newest step brings back the rest of a word, or a word whose space still stands. */
  private judge(step?: Step) {
    const [first, second] = step?.delta.ops ?? []
    const place = first?.insert ? 0 : Number(first?.retain)
    if (place && /^\S/.test(String(second?.insert ?? '')))
      step!.is_rest ??= this.quill.getText(place - 1, 1) !== '\n'
  }

  /** The rest of a word stays with its beginning. The editor puts all that comes back behind what friends wrote there. */
  override transform(change: Delta) {
    for (const stack of [this.stack.undo, this.stack.redo]) {
      let theirs = change
      for (const step of stack.toReversed() as Step[]) {
        const { delta, range, is_rest } = step
        step.delta = theirs.transform(delta, !is_rest)
        if (range) {
          const index = theirs.transformPosition(range.index)
          step.range = { index, length: theirs.transformPosition(range.index + range.length) - index }
        }
        theirs = delta.transform(theirs, is_rest)
        if (!step.delta.length()) stack.splice(stack.indexOf(step), 1)
      }
    }
  }
}
