import { Delta, type Op } from 'quill'

const lengthOf = ({ insert, retain, delete: removed }: Op) =>
  typeof insert === 'string' ? insert.length : Number(insert ? 1 : (retain ?? removed))

/**
 * Brings together what was written here and elsewhere since both started from the text `before`. Words that are there
 * already, since others had them from here, stand once; what nobody touched on one side follows the other.
 */
export function mergeTexts({ before, mine, theirs }: Record<'before' | 'mine' | 'theirs', Delta>): Delta {
  const own = before.diff(mine)
  if (!own.length()) return theirs

  const shared = new Set<number>()
  let place = 0
  for (const op of theirs.diff(mine).ops) {
    if (op.retain) for (let end = place + lengthOf(op); place < end; place++) shared.add(place)
    else if (op.insert) place += lengthOf(op)
  }
  for (const end = mine.length(); place < end; place++) shared.add(place) // a difference names no equal end

  /** What did not arrive at all is added as a change; of what did in part, the rest follows it. */
  const missing = new Delta()
  const is_rest = new Set<number>()
  place = 0
  for (const op of own.ops) {
    const has_arrived = op.insert !== undefined && shared.has(place)
    if (!has_arrived) missing.push(op)
    if (op.delete) continue
    for (let end = place + lengthOf(op); place < end; place++)
      if (has_arrived && !shared.has(place)) is_rest.add(place)
  }

  const rests = new Delta()
  place = 0
  for (const op of theirs.diff(mine).ops) {
    if (op.insert === undefined) {
      rests.retain(lengthOf(op))
      if (op.retain) place += lengthOf(op)
    } else
      for (let end = place + lengthOf(op); place < end; place++)
        if (is_rest.has(place)) rests.push(mine.slice(place, place + 1).ops[0]!)
  }

  const changes = before.diff(theirs).transform(missing, true)
  return theirs.compose(rests.compose(rests.transform(changes, true)))
}
