import { randomInt } from 'node:crypto'
import { LRUCache } from 'lru-cache'
import quillDelta from 'quill-delta'
import ShareDB, { type Snapshot } from 'sharedb'
import { CodedError } from '#common/errors.ts'
import { isWithin } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { fileOfSharedText, richText, type Change, type Piece } from '#common/shared-texts.ts'
import { digestOf, type TextLog } from './text-log.ts'

const shared_type = richText(quillDelta.default)

/** What a processor does in about half a second: pieces that are compared. */
const longest_way = 50_000

/** How many were compared already, to make a change fit those that its editor missed. */
const ways = new WeakMap<Change, number>()

export const type = {
  ...shared_type,
  /** A single piece may be split by each of thousands of missed changes, and all of them are compared with the next one. */
  transform(change: Change, other: Change, side: 'left' | 'right'): Change {
    const way = (ways.get(change) ?? 0) + change.ops.length + other.ops.length
    if (way > longest_way) throw new CodedError('changed_meanwhile', 'The text has changed too much since')
    const moved = shared_type.transform(change, other, side)
    ways.set(moved, way)
    return moved
  },
}
ShareDB.types.register(type)

interface Operation {
  v: number
  op?: Change
}

/** What the log holds: whole texts, changes, and what was stored. */
type Line = Snapshot | Operation | Stored
const isText = (line: Line): line is Snapshot => 'data' in line
const isNumbered = (line: Line): line is Snapshot | Operation => 'v' in line

/** Digests of what was last stored of a text, and of what was to be. */
interface Stored {
  stored?: string
  coming?: string
}

interface SharedDocument extends Stored {
  snapshot: Snapshot
  /** The length of the text. */
  text_length: number
  /** The version of the first of its operations. */
  first: number
  /** Written out: thousands of small pieces, each a thing of its own, take up to twenty times as much memory. */
  operations: string[]
  /** Of all of them. */
  length: number
  /** How much text the changes were made to that the log holds since it last held the text as a whole, in letters. */
  repeated: number
}

/**
 * What is kept of the changes of one text, enough for a group's hour, and of all texts that people write now.
 * Whoever is further behind reads the text anew.
 */
const longest_history = 2_000_000
const all_histories = 64_000_000
const longest_log = 8_000_000
/** One person may have hundreds of texts open, each as long as a book. */
const all_texts = 150_000_000
/** Whoever reads the log makes its changes once more, while everybody waits. */
const most_repeated = 20_000_000
/** A change of the look of a whole text touches each of its pieces, which takes as long as hundreds of letters. */
const letters_of_a_piece = 200

/** What the log notes of a text as a whole. */
const wholeOf = ({ snapshot, stored, coming }: SharedDocument) => [snapshot, { stored, coming }]

const shortest_piece = '{"retain":1}'.length
/** Each is compared with all that was missed, and made anew. */
const way_of_a_piece = 4

/** Whatever somebody sent in the place of a text or a change. */
export function piecesOf(text: unknown): (Piece | null)[] {
  const pieces = Array.isArray(text) ? text : (text as { ops?: unknown } | null | undefined)?.ops
  return Array.isArray(pieces) ? pieces : []
}

/**
 * The length of a text or a change, written out, or infinity when it is longer than `most`. Written out as a whole it
 * might not fit into the memory: the same long attribute may stand at each of its letters.
 */
export function lengthOf(text: unknown, most = Infinity): number {
  let length = 0
  const is_longer = piecesOf(text).some((piece) => (length += JSON.stringify(piece).length) > most)
  return is_longer ? Infinity : length
}

/** What somebody missed who names a version; nothing where they name none. */
const changesSince = ({ first, operations }: SharedDocument, version: unknown) =>
  typeof version === 'number' ? operations.slice(Math.max(0, version - first)) : []

type Answer<Value> = (error: Error | null, value?: Value) => void

/**
 * The documents that people write now, or wrote a moment ago; all others rest in the log, and so does what is only open
 * where many have long ones. A document goes on for as long as the stored text is the one that came from it.
 */
export class TextStore extends ShareDB.DB {
  private readonly documents = new LRUCache<string, SharedDocument>({
    maxSize: all_texts,
    sizeCalculation: ({ text_length }) => text_length + 1,
  })
  private readonly log: TextLog

  constructor(log: TextLog) {
    super()
    this.log = log
  }

  /** To be called for the first who comes: whoever changed the file meanwhile did not see the document. */
  open(id: string, text: string) {
    const now = digestOf(text)
    const { stored, coming } = this.get(id)
    if (now === stored || now === coming) return
    this.forget(id)
    this.get(id).stored = now
  }

  /** Takes note of what is stored of a text that people write, or wrote a moment ago. */
  noteStored = (id: string, text: string) => this.note(id, { stored: digestOf(text) })
  noteComing = (id: string, text: string) => this.note(id, { coming: digestOf(text) })

  private note(id: string, stored: Stored) {
    Object.assign(this.documents.get(id) ?? {}, stored)
    if (this.log.lengthOf(id)) this.log.write(id, [stored])
  }

  forget(id: string) {
    this.documents.delete(id)
    this.log.forget(id)
  }

  forgetWithin(path_to_folder: ContentPath) {
    this.restWithin(path_to_folder)
    this.log.forgetWithin(path_to_folder)
  }

  /** A folder has moved: its texts have new addresses, and are still the same documents. */
  move(from: ContentPath, to: ContentPath) {
    this.restWithin(from)
    // somebody may have opened one there before it came, and both would be noted as one
    this.restWithin(to)
    this.log.move(from, to)
  }

  private restWithin(path_to_folder: ContentPath) {
    for (const id of [...this.documents.keys()])
      if (isWithin(fileOfSharedText(id)!, path_to_folder)) this.documents.delete(id)
  }

  /** Leaves to the log what nobody edits. */
  rest(edited: Set<string>) {
    for (const id of [...this.documents.keys()]) if (!edited.has(id)) this.documents.delete(id)
  }

  /**
   * How long a text is, and how much must be compared before a change to an older version of it fits the newest one. Of one
   * that rests, the log is read, in a tenth of the time.
   */
  lettersOf(id: string, version: unknown, pieces: number): number {
    const document = this.documents.peek(id)
    if (!document) return this.log.lengthOf(id) / 10
    const way_of_mine = way_of_a_piece * pieces * shortest_piece
    return changesSince(document, version).reduce(
      (letters, { length }) => letters + way_of_mine + length,
      document.text_length,
    )
  }

  /** Reading a long one from the log takes a moment. */
  get(id: string): SharedDocument {
    const known = this.documents.get(id)
    if (known) return known
    const document = this.read(id) ?? this.begin(id)
    this.documents.set(id, document)
    return document
  }

  /**
   * Versions never repeat: an editor that comes back to another document of the same text is refused and starts again,
   * where it would silently differ.
   */
  private begin(id: string): SharedDocument {
    const v = randomInt(2 ** 47)
    const snapshot = { id, v, type: null, data: undefined, m: null }
    return { snapshot, text_length: 0, first: v, operations: [], length: 0, stored: '', repeated: 0 }
  }

  private read(id: string): SharedDocument | undefined {
    let [has_text, history] = [false, 0]
    const lines = this.log.read(id, (line, length) => {
      if (isText(line as Line)) has_text = true
      else history += length
      return has_text && history > longest_history
    }) as Line[]
    const place_of_text = lines.findLastIndex(isText)
    if (place_of_text < 0) return undefined
    const snapshot = lines[place_of_text] as Snapshot
    const { v: noted } = snapshot
    const document = { ...this.begin(id), snapshot, first: lines.find(isNumbered)!.v }
    for (const [place, line] of lines.entries()) {
      if (!isNumbered(line)) Object.assign(document, line)
      if (!isNumbered(line) || isText(line)) continue
      this.keep(document, line)
      if (place < place_of_text) continue
      if (line.op) snapshot.data = type.apply(snapshot.data, line.op)
      snapshot.v = line.v + 1
    }
    document.text_length = lengthOf(snapshot.data)
    // who opens it next makes none of the changes once more
    if (snapshot.v > noted) this.log.write(id, wholeOf(document))
    return document
  }

  override getSnapshot(
    _collection: string,
    id: string,
    fields: { $submit?: boolean } | undefined,
    options: { metadata?: boolean } | undefined,
    answer: Answer<Snapshot>,
  ) {
    const { snapshot } = this.get(id)
    const with_metadata = fields?.$submit || options?.metadata
    answer(null, { ...snapshot, m: with_metadata && snapshot.m ? { ...snapshot.m } : null })
  }

  override getOps(
    _collection: string,
    id: string,
    from: number | null,
    to: number | null,
    _options: unknown,
    answer: Answer<Operation[]>,
  ) {
    const { first, operations } = this.get(id)
    const [start, end] = [(from ?? first) - first, (to ?? first + operations.length) - first]
    if (start < 0 || end < start || end > operations.length)
      answer(new CodedError('not_found', 'The document of these versions is gone'))
    else
      answer(
        null,
        operations.slice(start, end).map((operation) => JSON.parse(operation)),
      )
  }

  override commit(
    _collection: string,
    id: string,
    operation: Operation,
    snapshot: Snapshot,
    _options: unknown,
    answer: Answer<boolean>,
  ) {
    const former = this.get(id)
    if (operation.v !== former.snapshot.v) return answer(null, false)
    const text_length = lengthOf(snapshot.data)
    const noted = this.log.lengthOf(id)
    const begins_anew = !former.snapshot.type || !noted || noted > longest_log
    const repeated = former.repeated + text_length + letters_of_a_piece * piecesOf(snapshot.data).length
    const is_much = repeated > most_repeated
    const document = { ...former, snapshot, text_length, repeated: begins_anew || is_much ? 0 : repeated }
    if (begins_anew) this.log.write(id, wholeOf(document), 'anew')
    else this.log.write(id, is_much ? [operation, ...wholeOf(document)] : [operation])
    this.keep(document, operation)
    // measures it anew
    this.documents.set(id, document)
    answer(null, true)
  }

  private keep(document: SharedDocument, operation: Operation) {
    const written = JSON.stringify(operation)
    document.operations.push(written)
    document.length += written.length
    const most = Math.min(longest_history, all_histories / this.documents.size)
    while (document.length > most) {
      document.length -= document.operations.shift()!.length
      document.first++
    }
  }
}
