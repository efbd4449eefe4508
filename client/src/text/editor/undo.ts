import { Delta } from 'quill'
import History, { type StackItem } from 'quill/modules/history.js'

type Step = StackItem & { is_behind?: boolean }

const isBegun = (words: unknown) => /^\S/.test(String(words ?? ''))

/** What a change writes right at a place, if anything. */
function writtenAt(place: number, change: Delta) {
  const begin = change.transformPosition(place, true)
  return new Delta(change.filter((op) => !op.delete)).slice(begin, begin + 1).ops[0]?.insert
}

export class Undo extends History {
  /**
   * Whoever brings words back goes on behind them. The editor would select them, and the next letter would take them away
   * again, with what friends have written among them.
   */
  protected override restoreSelection({ delta, range }: StackItem) {
    const brings_words = delta.ops.some(({ insert }) => insert && insert !== '\n')
    super.restoreSelection({ delta, range: brings_words ? null : range })
  }

  /**
   * The editor puts all that comes back behind what friends wrote there. The rest of a word stays with its beginning,
   * unless a friend goes on with a word there, and a picture keeps its line.
   */
  override transform(change: Delta) {
    for (const stack of [this.stack.undo, this.stack.redo]) {
      let theirs = change
      for (const step of stack.toReversed() as Step[]) {
        const { delta, range } = step
        const [first, second] = delta.ops
        const words = first?.insert ?? second?.insert
        const friends_words = writtenAt(Number(first?.retain ?? 0), theirs)
        step.is_behind ||= isBegun(friends_words)
        const is_first =
          friends_words !== undefined && (typeof words === 'object' || (isBegun(words) && !step.is_behind))
        step.delta = theirs.transform(delta, !is_first)
        if (range) {
          const index = theirs.transformPosition(range.index)
          step.range = { index, length: theirs.transformPosition(range.index + range.length) - index }
        }
        theirs = delta.transform(theirs, is_first)
        if (!step.delta.length()) stack.splice(stack.indexOf(step), 1)
      }
    }
  }
}
