import { Delta, type Op } from 'quill'

const lengthOf = ({ insert }: Op) => (typeof insert === 'string' ? insert.length : 1)

/**
 * Brings together what was written here and elsewhere since both started from the text `before`. Words that one side
 * has in common with the other stand once; what one side wrote or removed and the other left alone stays as it is.
 */
export function mergeTexts({ before, mine, theirs }: Record<'before' | 'mine' | 'theirs', Delta>): Delta {
  const own = before.diff(mine)
  if (!own.length()) return theirs

  const is_new = own.reduce<boolean[]>((marks, op) => {
    const length = op.insert === undefined ? Number(op.retain ?? 0) : lengthOf(op)
    return marks.concat(Array(length).fill(op.insert !== undefined))
  }, [])
  const is_mine = (place: number) => is_new[place] ?? false

  const additions = new Delta()
  let place = 0
  for (const op of theirs.diff(mine).ops) {
    if (op.insert === undefined) {
      additions.retain(Number(op.retain ?? op.delete))
      place += Number(op.retain ?? 0)
    } else {
      const written = mine.slice(place, place + lengthOf(op))
      for (let offset = 0; offset < written.length(); offset++)
        if (is_mine(place + offset)) additions.push(written.slice(offset, offset + 1).ops[0]!)
      place += lengthOf(op)
    }
  }

  const others = new Delta(own.ops.filter(({ insert }) => insert === undefined))
  const changes = before.diff(theirs).transform(others, true)
  return theirs.compose(additions.compose(additions.transform(changes, true)))
}
