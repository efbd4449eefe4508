import { joinPath } from './paths.ts'
import type { ContentPath } from './records.ts'

/** What the editors of a shared text and the relay between them agree on. */
export const shared_texts = 'collaborative_texts'
export const relay_path = '/isSharedb'
/** For the same messages by requests, where no web socket gets through. */
export const polled_path = `${relay_path}/requests`
export const relay_query = 'path_to_meta'
/** Up to which move the writer had heard who means the text at that path (`known_folder_header`). */
export const heard_query = 'heard'

/** Only editors say it of a text that they save: `yes` when those who share it lack some of it, or else `no`. */
export const apart_header = 'x-apart'

/**
 * The relay asks the writers of a text to store it before they lose it: their right ends, or it goes elsewhere. The
 * same word answers once that is done.
 */
export const store_now = 'store'

/** Why the relay ends a connection: for good, unless only the password of the instance or a new login is missing. */
export const closings = {
  password_missing: 4401,
  not_allowed: 4403,
  removed: 4404,
  too_long: 4413,
  login_ended: 4440,
} as const

/** The bytes that the API takes in one request. A longer text could be written together, but never saved. */
export const longest_body = 4 * 1024 * 1024

/** The id of a text's document: the path of its file, always written the same way. It stands in addresses as it is. */
export const sharedTextId = (path: ContentPath) => encodeURIComponent(joinPath(...path.split('/')))

/** The file whose text an id names, however the id was escaped on its way. */
export function fileOfSharedText(id: string): ContentPath | undefined {
  try {
    return joinPath(...decodeURIComponent(id).split('/')) || undefined
  } catch {
    return undefined
  }
}

export interface Piece {
  insert?: string | Record<string, unknown>
  retain?: number | Record<string, unknown>
  delete?: number
  attributes?: Record<string, unknown>
}

/** A change of a text, or a whole text: what is written, kept and removed in turn. */
export interface Change {
  ops: Piece[]
  /** The editor in which it was written, whichever page brings it. */
  by?: string
}
type Look = Piece['attributes']
interface Delta<Self> extends Change {
  compose(next: Self): Self
  retain(length: number, attributes?: Look): Self
  push(piece: Piece): Self
  chop(): Self
}
interface Pieces {
  hasNext(): boolean
  next(length?: number): Piece
  peekLength(): number
  peekType(): string
}
interface DeltaLibrary<Text> {
  new (ops: Piece[]): Text
  OpIterator: new (ops: Piece[]) => Pieces
  AttributeMap: { transform(one: Look, other: Look, has_priority: boolean): Look }
}

/** What is written at the place that was reached. */
function nextWords(pieces: Pieces) {
  const words: Piece[] = []
  while (pieces.peekType() === 'insert') words.push(pieces.next())
  return words
}
const lengthOf = (words: Piece[]) =>
  words.reduce((length, { insert }) => length + (typeof insert === 'string' ? insert.length : 1), 0)
/** Whether it goes on with the word before it. */
const isBegun = ([first]: Piece[]) => typeof first?.insert === 'string' && /^\S/.test(first.insert)

/** Lists of empty things take twenty times the memory of what is written out. */
const isPlain = (value: unknown) => value === null || typeof value !== 'object'
/** Of the others, some would end the editing for all who write there, and each number takes up to twelve kilobytes. */
const hasOnly = (names: Set<string>, values: Look | null) =>
  !values || Object.keys(values).every((name) => names.has(name) && isPlain(values[name]))

const shown_medias = ['image', 'video', 'audio', 'text']
const parts_of_card = new Set(['type', 'meta_filename', 'src', 'alt', 'content', 'caption'])

/** A media, or a line across the page. Editors fail on anything else that stands among the letters. */
function isEmbed(insert: Piece['insert'] | null) {
  const [[name, value] = [], ...others] = Object.entries(insert ?? {})
  if (name !== 'media') return name === 'divider' && isPlain(value) && !others.length
  const card = value as Record<string, unknown> | null
  const is_shown = shown_medias.includes(card?.type as string) && Boolean(card!.meta_filename)
  return is_shown && !others.length && hasOnly(parts_of_card, card)
}

/** What a text may look like, and so the toolbar of its editor, where that names no formats. */
export const default_formats = [
  'font',
  'header',
  'size',
  'lineheight',
  'bold',
  'italic',
  'underline',
  'strike',
  'link',
  'emoji',
  'blockquote',
  'warning',
  'color',
  'background',
  'list',
  'align',
  'code-block',
  'table',
]
const looks = new Set([...default_formats, 'indent'])
/** Of any other level, no editor can read again what it made: each would start anew without end, and store nothing. */
const isHeading = (level: unknown) => !level || /^[1-6]$/.test(String(level))

const isLength = (value: unknown) => value === undefined || (Number.isSafeInteger(value) && Number(value) > 0)
/** Whether an editor may have made a piece of a change. What is no length reads differently once it was written out. */
export const isPiece = (piece: Piece | null) =>
  hasOnly(looks, piece?.attributes) &&
  isHeading(piece?.attributes?.header) &&
  isLength(piece?.retain) &&
  isLength(piece?.delete) &&
  (typeof (piece?.insert ?? '') === 'string' || isEmbed(piece!.insert))

/** The type of the documents, for either half's own copy of the delta library. */
export function richText<Text extends Delta<Text>>(Delta: DeltaLibrary<Text>) {
  const read = (value: Change | Text['ops']) => new Delta(Array.isArray(value) ? value : value.ops)

  function asText(delta: Text): Text {
    // editors would end the line before a media by themselves, and all later places differ
    const endsLine = (piece?: Piece) => typeof piece?.insert !== 'string' || piece.insert.endsWith('\n')
    const fits = (piece: Piece, place: number) =>
      (typeof piece.insert === 'string' || (isEmbed(piece.insert) && endsLine(delta.ops[place - 1]))) &&
      isPiece(piece)
    if (delta.ops.every(fits)) return delta
    throw new Error('The change does not fit the text')
  }

  /**
   * Makes a change fit the text after the other one. Of two who write at one place, whoever is in the middle of a word
   * comes first, otherwise always the same: if the first to arrive did, their letters would mix.
   *
   * An editor sends one change after the other. Two that cross hold the same words: its page was asleep or had no line, and
   * another one brought them. The later one is refused, and whoever sent it merges.
   */
  function transform(change: Change, other: Change, side: 'left' | 'right'): Change {
    if (change.by && change.by === other.by) throw new Error('Another page has brought these words')
    const is_other_first = change.by && other.by ? other.by < change.by : side === 'left'
    const [mine, theirs] = [new Delta.OpIterator(change.ops), new Delta.OpIterator(other.ops)]
    const moved = new Delta([])
    while (mine.hasNext() || theirs.hasNext()) {
      if (mine.peekType() === 'insert' || theirs.peekType() === 'insert') {
        const [my_words, their_words] = [nextWords(mine), nextWords(theirs)]
        const is_begun = isBegun(their_words)
        const are_theirs_first = is_begun === isBegun(my_words) ? is_other_first : is_begun
        if (are_theirs_first) moved.retain(lengthOf(their_words))
        for (const piece of my_words) moved.push(piece)
        if (!are_theirs_first) moved.retain(lengthOf(their_words))
        continue
      }
      const length = Math.min(mine.peekLength(), theirs.peekLength())
      const [my_piece, their_piece] = [mine.next(length), theirs.next(length)]
      if (their_piece.delete) continue
      if (my_piece.delete) moved.push(my_piece)
      else {
        const { attributes } = my_piece
        moved.retain(length, Delta.AttributeMap.transform(their_piece.attributes, attributes, is_other_first))
      }
    }
    return { ops: moved.chop().ops, by: change.by }
  }

  return {
    name: 'rich-text',
    uri: 'http://sharejs.org/types/rich-text/v1',
    // a piece may hold anything besides
    create: (text: Change) => asText(new Delta([]).compose(read(text))),
    apply(text: Change, change: Change) {
      // editors read no other ones, and compare whose they are
      if (!Array.isArray(change.ops) || typeof (change.by ?? '') !== 'string') throw new Error('Not a change')
      return asText(read(text).compose(read(change)))
    },
    compose: (first: Change, next: Change): Change => ({
      ops: read(first).compose(read(next)).ops,
      by: first.by,
    }),
    transform,
    serialize: (text: Text) => text.ops,
    deserialize: (text: Change) => read(text),
  }
}
