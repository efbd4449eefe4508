import { Delta, type Op } from 'quill'

/** A word, a sign, a space, the end of a line or a media, with its look. */
export type Piece = Op & { insert: NonNullable<Op['insert']> }

/** How one text became another: what was put before each of its pieces, and which of them stayed, as they look now. */
export interface Changes {
  added: Piece[][]
  stayed: (Piece | undefined)[]
}

// where languages write without spaces, each sign is a word
const words =
  /(?=[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}])\p{L}|(?:(?![\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}])[\p{L}\p{M}\p{N}])+|[^]/gu

export const piecesOf = ({ ops }: Delta): Piece[] =>
  ops.flatMap(({ insert = '', attributes }) => {
    const pieces = typeof insert === 'string' ? (insert.match(words) ?? []) : [insert]
    return pieces.map((piece) => (attributes ? { insert: piece, attributes } : { insert: piece }))
  })

export const isWord = ({ insert }: Piece) => typeof insert !== 'string' || /[\p{L}\p{N}]/u.test(insert)
export const countWords = (pieces: Piece[]) => pieces.filter(isWord).length
const keyOf = ({ insert }: Piece) => (typeof insert === 'string' ? insert : JSON.stringify(insert))
export const isSame = (one: Piece | undefined, other: Piece | undefined) =>
  one !== undefined && other !== undefined && keyOf(one) === keyOf(other)

/** Characters that stand for pieces, so that texts are compared word by word. */
const [first_sign, last_sign] = [0x100, 0xd7ff]

function signsFor(...texts: Piece[][]): string[] | undefined {
  const signs = new Map<string, string>()
  for (const piece of texts.flat()) {
    const key = keyOf(piece)
    if (!signs.has(key)) signs.set(key, String.fromCharCode(first_sign + signs.size))
  }
  if (signs.size > last_sign - first_sign) return undefined
  return texts.map((pieces) => pieces.map((piece) => signs.get(keyOf(piece))).join(''))
}

interface Step {
  /** Pieces of the former text, and of the next one. */
  from: number
  to: number
  next_from: number
  next_to: number
}

/** Where the next text differs from the former one. */
export function stepsBetween(former: Piece[], next: Piece[]): Step[] {
  const signs = signsFor(former, next)
  if (!signs) return [{ from: 0, to: former.length, next_from: 0, next_to: next.length }]
  const [was, is] = signs.map((text) => new Delta().insert(text)) as [Delta, Delta]
  const steps: Step[] = []
  let [place, next_place] = [0, 0]
  for (const { insert, delete: removed = 0, retain } of was.diff(is).ops) {
    if (typeof retain === 'number') {
      place += retain
      next_place += retain
      continue
    }
    let step = steps.at(-1)
    if (step?.to !== place || step.next_to !== next_place)
      steps.push((step = { from: place, to: place, next_from: next_place, next_to: next_place }))
    step.to = place += removed
    step.next_to = next_place += typeof insert === 'string' ? insert.length : 0
  }
  return steps
}

export function changesBetween(former: Piece[], next: Piece[]): Changes {
  const added: Piece[][] = Array.from({ length: former.length + 1 }, () => [])
  const stayed: Changes['stayed'] = []
  const steps = slideLeft(joinAcrossChance(stepsBetween(former, next), former, next), former, next)
  let next_place = 0
  for (const { from, to, next_from, next_to } of [...steps, undefined].map((step) => step ?? end())) {
    while (stayed.length < from) stayed.push(next[next_place++])
    added[from]!.push(...next.slice(next_from, next_to))
    while (stayed.length < to) stayed.push(undefined)
    next_place = next_to
  }
  return { added, stayed }

  function end(): Step {
    const [from, next_from] = [former.length, next.length]
    return { from, to: from, next_from, next_to: next_from }
  }
}

/** A space or an “and” between two new sentences was there before by chance: the sentences belong together. */
function joinAcrossChance(steps: Step[], former: Piece[], next: Piece[]): Step[] {
  const joined: Step[] = []
  const weigh = ({ from, to, next_from, next_to }: Step) =>
    Math.max(countWords(former.slice(from, to)), countWords(next.slice(next_from, next_to)))
  for (const step of steps) {
    const last = joined.at(-1)
    const between = last ? countWords(former.slice(last.to, step.from)) : 0
    if (last && between < Math.min(weigh(last), weigh(step)))
      Object.assign(last, { to: step.to, next_to: step.next_to })
    else joined.push({ ...step })
  }
  return joined
}

/** “x ” before a word and “ x” after the one before it are the same: one place for both lets them be compared. */
function slideLeft(steps: Step[], former: Piece[], next: Piece[]): Step[] {
  let border = 0
  for (const step of steps) {
    while (
      step.from === step.to &&
      step.from > border &&
      isSame(former[step.from - 1], next[step.next_to - 1])
    ) {
      step.from = --step.to
      step.next_from--
      step.next_to--
    }
    border = step.to
  }
  return steps
}
