import { AttributeMap, Delta, type Op } from 'quill'
import { pair, type Likeness } from './pairs.ts'
import { isWord, keyOf, lengthOf, paragraph, paragraphsOf, type Paragraph, type Piece } from './pieces.ts'

interface Versions<Text> {
  before: Text
  mine: Text
  theirs: Text
}

/**
 * Brings together what was written here and elsewhere since both started from the text `before`. Words stay in their
 * paragraph: where it isn't clear which ones belong together, both stand whole. What one side removed is gone, unless
 * the other side has changed it. What both have added stands once: one of them had it from the other.
 */
export function mergeTexts({ before, mine, theirs }: Versions<Delta>): Delta {
  const texts = { before: paragraphsOf(before), mine: paragraphsOf(mine), theirs: paragraphsOf(theirs) }
  return deltaOf(piecesOf(merge(texts, paragraphs)))
}

/** Whether all that stood in a former text is still in this one; begun words may have been finished since. */
export function hasAll(text: Delta, former: Delta): boolean {
  const missing = (removed: Piece[], added: Piece[]) =>
    removed.filter((piece) => !added.some((word) => isBegun(piece, word)))
  const lost = walk<Paragraph, object>(
    paragraphsOf(former),
    paragraphsOf(text),
    paragraphs,
    (was, is) => walk(was.pieces, is.pieces, pieces, () => [], missing),
    (removed) => removed,
  )
  return lost.length === 0
}

/** The change that makes the next text of the former one: words that are in both stay, and a cursor between them. */
export function changeBetween(former: Delta, next: Delta): Delta {
  const replace = (removed: Piece[], added: Piece[]): Op[] => [
    ...added,
    ...removed.map((piece) => ({ delete: lengthOf(piece) })),
  ]
  const keep = (was: Piece, is: Piece): Op[] => [
    { retain: lengthOf(was), attributes: AttributeMap.diff(was.attributes, is.attributes) },
  ]
  const changes = walk(
    paragraphsOf(former),
    paragraphsOf(next),
    paragraphs,
    (was, is) => walk(was.pieces, is.pieces, pieces, keep, replace),
    (removed, added) => replace(piecesOf(removed), piecesOf(added)),
  )
  return deltaOf(changes).chop()
}

const piecesOf = (some: Paragraph[]) => some.flatMap(({ pieces }) => pieces)
const deltaOf = (ops: Op[]) => ops.reduce((delta, op) => delta.push(op), new Delta())

/** A text is a list of paragraphs, and each of them one of pieces. Both are merged alike. */
interface Level<Item> extends Likeness<Item> {
  /** What became of an item that is still there on both sides. */
  join: (item: Versions<Item>) => Item
  /** Whether one may be the first letters of the other. */
  isBegun: (item: Item, whole: Item) => boolean
  /** What both sides have put in one place. */
  unite: (theirs: Item[], mine: Item[]) => Item[]
}

function merge<Item extends object>({ before, mine, theirs }: Versions<Item[]>, level: Level<Item>): Item[] {
  const [own, other] = [changesOf(before, mine, level), changesOf(before, theirs, level)]
  const merged: Item[] = []
  let [added, added_here]: Item[][] = [[], []]
  for (const [n, item] of [...before, undefined].entries()) {
    added.push(...other.added[n]!)
    added_here.push(...own.added[n]!)
    const [their_item, my_item] = [other.kept[n], own.kept[n]]
    if (item && !(their_item && my_item)) {
      // one that stands behind what became of a begun one is another that begins alike
      const isNew = (now: Item, before: Item[]) =>
        level.keyOf(now) !== level.keyOf(item) || before.some((whole) => level.isBegun(item, whole))
      if (their_item && isNew(their_item, other.added[n]!)) added.push(their_item)
      if (my_item && isNew(my_item, own.added[n]!)) added_here.push(my_item)
      continue
    }
    merged.push(...level.unite(added, added_here))
    ;[added, added_here] = [[], []]
    if (item) merged.push(level.join({ before: item, mine: my_item!, theirs: their_item! }))
  }
  return merged
}

/** What was put before each item and after the last one, and what has become of each. */
function changesOf<Item>(before: Item[], now: Item[], level: Level<Item>) {
  const pairs = pair(before, now, level)
  let place = 0
  const added = [...pairs, now.length].map((at) => {
    if (at === undefined) return []
    const some = now.slice(place, at)
    place = at + 1
    return some
  })
  return { added, kept: pairs.map((at) => (at === undefined ? undefined : now[at])) }
}

const alikeBy = (keyOf: (piece: Piece) => string): Likeness<Piece> => ({
  keyOf,
  compare: (one, other) => (keyOf(one) !== keyOf(other) ? 0 : isWord(one) ? 1 : 0.01),
})
/** The first word of a line has no space before it, until somebody writes in front of it. */
const but_for_spaces = alikeBy((piece) => keyOf(piece).trimStart() || keyOf(piece))
const longer = (one: Piece, other: Piece) => (lengthOf(other) > lengthOf(one) ? other : one)

const pieces: Level<Piece> = {
  ...alikeBy(keyOf),
  isBegun,
  join({ before, mine, theirs }) {
    const own_change = AttributeMap.diff(before.attributes, mine.attributes)
    return { ...before, attributes: AttributeMap.compose(theirs.attributes, own_change, false) }
  },
  unite: (theirs, mine) =>
    areAlike(paragraph(theirs), paragraph(mine))
      ? walk(theirs, mine, but_for_spaces, (theirs, mine) => [longer(theirs, mine)], apart)
      : apart(theirs, mine),
}

const paragraphs: Level<Paragraph> = {
  keyOf: ({ key }) => key,
  compare: areAlike,
  isBegun: ({ key }, whole) => key !== '\n' && whole.key.startsWith(key.trimEnd()),
  join: ({ before, mine, theirs }) =>
    paragraph(merge({ before: withoutEnd(before), mine: mine.pieces, theirs: theirs.pieces }, pieces)),
  unite: (theirs, mine) =>
    walk(
      theirs,
      mine,
      paragraphs,
      (theirs, mine) => [paragraphs.join({ before: paragraph([]), mine, theirs })],
      (theirs, mine) => wholeOf(theirs, mine, paragraphs) ?? [...theirs, ...mine],
    ),
}

const isSpace = (piece: Piece | undefined) => piece !== undefined && /^[^\S\n]+$/.test(keyOf(piece))

/** A space at the end of a line belongs to the word that somebody has typed behind it since. */
const withoutEnd = ({ pieces }: Paragraph) => (isSpace(pieces.at(-2)) ? pieces.toSpliced(-2, 1) : pieces)

/** Goes through two lists at once: `both` is told what is in each of them, `apart` what is only in one or the other. */
function walk<Item, Result>(
  former: Item[],
  next: Item[],
  likeness: Likeness<Item>,
  both: (was: Item, is: Item) => Result[],
  apart: (former: Item[], next: Item[]) => Result[],
): Result[] {
  const results: Result[] = []
  let [place, next_place] = [0, 0]
  for (const [n, at] of pair(former, next, likeness).entries()) {
    if (at === undefined) continue
    results.push(...apart(former.slice(place, n), next.slice(next_place, at)), ...both(former[n]!, next[at]!))
    ;[place, next_place] = [n + 1, at + 1]
  }
  return [...results, ...apart(former.slice(place), next.slice(next_place))]
}

/** The part of the shorter one's words that the other one has, too; nothing when it is less than half. */
function areAlike(one: Paragraph, other: Paragraph): number {
  if (one.key === other.key) return 1 + one.length / 100
  const shorter = one.length < other.length ? one : other
  const longer = shorter === one ? other : one
  let common = 0
  for (const [word, times] of shorter.words) common += Math.min(times, longer.words.get(word) ?? 0)
  const part = common / shorter.length
  return part >= 0.5 ? part : 0
}

/** One side may have just the first letters of what the other has. */
function wholeOf<Item>(
  [their_first, ...theirs]: Item[],
  [my_first, ...mine]: Item[],
  { isBegun }: Level<Item>,
) {
  if (!their_first || !my_first) return undefined
  if (!theirs.length && isBegun(their_first, my_first)) return [my_first, ...mine]
  if (!mine.length && isBegun(my_first, their_first)) return [their_first, ...theirs]
}

function apart(theirs: Piece[], mine: Piece[]): Piece[] {
  const whole = wholeOf(theirs, mine, pieces)
  if (whole) return whole
  const [last, first] = [theirs.at(-1), mine[0]]
  const has_space = first && /^\s/.test(keyOf(first))
  if (has_space && isSpace(last)) return [...theirs.slice(0, -1), ...mine]
  const would_stick = last && first && isWord(last) && isWord(first) && !has_space
  return [...theirs, ...(would_stick ? [{ insert: ' ' }] : []), ...mine]
}

function isBegun(begun: Piece, whole: Piece | undefined) {
  return whole !== undefined && keyOf(whole).startsWith(keyOf(begun))
}
