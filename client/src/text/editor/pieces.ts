import type { Delta, Op } from 'quill'

/** A word with the space before it and the signs around it, the end of a line, or a media. With its look. */
export type Piece = Op & { insert: NonNullable<Op['insert']> }

// where languages write without spaces, each sign is a word
const words =
  /\n|[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}]|[^\S\n]*[^\s\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}]+|[^\S\n]+/gu
const letters = /[\p{L}\p{M}\p{N}]+/u

export const isWord = ({ insert }: Piece) => typeof insert !== 'string' || letters.test(insert)
export const keyOf = ({ insert }: Piece) => (typeof insert === 'string' ? insert : JSON.stringify(insert))

export interface Paragraph {
  /** With the end of its line. */
  pieces: Piece[]
  key: string
  /** How often each word is in it. */
  words: Map<string, number>
  /** In words. */
  length: number
}

/** A media is a paragraph, and so is a table. */
export function paragraphsOf({ ops }: Delta): Paragraph[] {
  const paragraphs: Piece[][] = [[]]
  for (const { insert = '', attributes } of ops)
    for (const text of typeof insert === 'string' ? (insert.match(words) ?? []) : [insert]) {
      const piece = attributes ? { insert: text, attributes } : { insert: text }
      const last = paragraphs.at(-1)!
      last.push(piece)
      if (typeof text === 'string' && text !== '\n') continue
      const former = paragraphs.at(-2)
      if (attributes?.table && former?.at(-1)?.attributes?.table) former.push(...paragraphs.pop()!)
      paragraphs.push([])
    }
  return paragraphs.filter(({ length }) => length).map(paragraph)
}

export function paragraph(pieces: Piece[]): Paragraph {
  const keys = pieces.filter(isWord).map((piece) => letters.exec(keyOf(piece))![0])
  const words = new Map<string, number>()
  for (const key of keys) words.set(key, (words.get(key) ?? 0) + 1)
  return { pieces, key: pieces.map(keyOf).join(''), words, length: keys.length }
}

export const lengthOf = ({ insert }: Piece) => (typeof insert === 'string' ? insert.length : 1)
