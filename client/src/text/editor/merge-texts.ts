import { AttributeMap, Delta } from 'quill'
import { changesBetween, countWords, isWord, piecesOf, stepsBetween, type Piece } from './word-changes.ts'

/**
 * Brings together what was written here and elsewhere since both started from the text `before`, word by word. What
 * one side removed is gone; where both wrote in one place, both stay. Words that are there already, since others had
 * them from here, stand once.
 */
export function mergeTexts({ before, mine, theirs }: Record<'before' | 'mine' | 'theirs', Delta>): Delta {
  const base = piecesOf(before)
  const own = changesBetween(base, piecesOf(mine))
  const other = changesBetween(base, piecesOf(theirs))
  const merged = new Delta()
  const write = (pieces: Piece[]) => pieces.forEach((piece) => merged.push(piece))

  let [added, added_here]: Piece[][] = [[], []]
  for (const [place, piece] of [...base, undefined].entries()) {
    added = added.concat(other.added[place]!)
    added_here = added_here.concat(own.added[place]!)
    const [theirs_now, mine_now] = [other.stayed[place], own.stayed[place]]
    if (piece && !(theirs_now && mine_now)) continue
    write(bothOf(added, added_here))
    ;[added, added_here] = [[], []]
    if (piece) write([{ ...piece, ...lookOf(piece, theirs_now!, mine_now!) }])
  }
  return merged
}

function lookOf(before: Piece, theirs: Piece, mine: Piece) {
  const own_change = AttributeMap.diff(before.attributes, mine.attributes)
  return { attributes: AttributeMap.compose(theirs.attributes, own_change, false) }
}

/** What others and what somebody here wrote in one place. */
function bothOf(theirs: Piece[], mine: Piece[]): Piece[] {
  if (!theirs.length) return mine
  if (!mine.length) return theirs
  const steps = stepsBetween(theirs, mine)
  const differing = steps.flatMap(({ from, to }) => theirs.slice(from, to))
  const common = countWords(theirs) - countWords(differing)
  if (2 * common < Math.min(countWords(theirs), countWords(mine))) return apart(theirs, mine)

  const both: Piece[] = []
  let place = 0
  for (const { from, to, next_from, next_to } of steps) {
    both.push(...theirs.slice(place, from))
    const [only_theirs, only_mine] = [theirs.slice(from, to), mine.slice(next_from, next_to)]
    both.push(...(common && isBegun(only_theirs, only_mine) ? only_mine : apart(only_theirs, only_mine)))
    place = to
  }
  return [...both, ...theirs.slice(place)]
}

/** Whether others have just the first letters of a word from here. */
function isBegun([begun, ...more]: Piece[], [whole]: Piece[]) {
  if (more.length || typeof begun?.insert !== 'string' || typeof whole?.insert !== 'string') return false
  return whole.insert.startsWith(begun.insert)
}

function apart(theirs: Piece[], mine: Piece[]): Piece[] {
  const [last, first] = [theirs.at(-1), mine[0]]
  const would_stick = last && first && isWord(last) && isWord(first)
  return [...theirs, ...(would_stick ? [{ insert: ' ' }] : []), ...mine]
}
