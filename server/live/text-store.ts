import quillDelta from 'quill-delta'
import ShareDB, { type Snapshot } from 'sharedb'
import { CodedError } from '#common/errors.ts'
import { richText, type Change } from '#common/shared-texts.ts'
import type { Operation, TextLog } from './text-log.ts'

export const type = richText(quillDelta.default)
ShareDB.types.register(type)

interface SharedDocument {
  snapshot: Snapshot
  /** The version of the first of its operations. */
  first: number
  operations: Operation[]
  /** The length of each of them, and of all. */
  lengths: number[]
  length: number
  /** How many times in a row nobody was found writing in it. */
  rests: number
}

const newDocument = (snapshot: Snapshot, first: number): SharedDocument => ({
  snapshot,
  first,
  operations: [],
  lengths: [],
  length: 0,
  rests: 0,
})

/** What is kept of the changes of one text, and of all texts together. Whoever is further behind reads it anew. */
const longest_history = 16_000_000
const all_histories = 4 * longest_history

const shortest_piece = '{"retain":1}'.length

/** Whatever somebody sent in the place of a text or a change. */
export function piecesOf(text: unknown): unknown[] {
  const pieces = Array.isArray(text) ? text : (text as { ops?: unknown } | null | undefined)?.ops
  return Array.isArray(pieces) ? pieces : []
}

/**
 * Tells whether a text or a change, written out, is longer than that. Written out as a whole it might not fit into the
 * memory: the same long attribute may stand at each of its letters.
 */
export function isLonger(text: unknown, most: number): boolean {
  let length = 0
  return piecesOf(text).some((piece) => (length += JSON.stringify(piece).length) > most)
}

type Answer<Value> = (error: Error | null, value?: Value) => void

/**
 * The documents that somebody edits or has just edited. Versions never repeat, not even after a restart: an editor that
 * comes back to another document of the same text is refused and starts again, where it would silently differ.
 */
export class TextStore extends ShareDB.DB {
  private documents = new Map<string, SharedDocument>()
  private next_version = Date.now()
  private readonly log: TextLog

  constructor(log: TextLog) {
    super()
    this.log = log
    for (const { snapshot, operations } of log.read()) {
      const document = newDocument(snapshot, snapshot.v)
      this.documents.set(snapshot.id, document)
      for (const operation of operations) {
        const { op } = operation as { op?: Change }
        if (op) snapshot.data = type.apply(snapshot.data, op)
        snapshot.v = operation.v + 1
        this.keep(document, operation)
      }
      this.next_version = Math.max(this.next_version, snapshot.v + 1)
    }
  }

  ids = () => [...this.documents.keys()]

  /** How many pieces must be compared before a change to an older version of a text fits the newest one. */
  wayOf(id: string, version: number | null | undefined, pieces: number): number {
    const { first, lengths } = this.documents.get(id) ?? { first: 0, lengths: [] }
    const missed = lengths.slice(Math.max(0, (version ?? Infinity) - first))
    return missed.reduce((way, length) => way + pieces + length / shortest_piece, 0)
  }

  forget(id: string) {
    const { v } = this.documents.get(id)?.snapshot ?? { v: 0 }
    this.next_version = Math.max(this.next_version, v + 1)
    if (this.documents.delete(id)) this.log.forget(id)
  }

  /** Counts how long each text rests, and forgets those that nobody will come back to. */
  tidy(isEdited: (id: string) => boolean, longest_rest: number) {
    let length = 0
    for (const [id, document] of [...this.documents].toReversed()) {
      document.rests = isEdited(id) ? 0 : document.rests + 1
      length += document.length
      if (document.rests > (length > all_histories ? 0 : longest_rest)) this.forget(id)
    }
  }

  override getSnapshot(
    _collection: string,
    id: string,
    fields: { $submit?: boolean } | undefined,
    options: { metadata?: boolean } | undefined,
    answer: Answer<Snapshot>,
  ) {
    const blank = { id, v: this.next_version, type: null, data: undefined, m: null }
    const snapshot = this.documents.get(id)?.snapshot ?? blank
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
    const { first, operations } = this.documents.get(id) ?? { first: this.next_version, operations: [] }
    const [start, end] = [(from ?? first) - first, (to ?? first + operations.length) - first]
    if (start < 0 || end < start || end > operations.length)
      answer(new CodedError('not_found', 'The document of these versions is gone'))
    else
      answer(
        null,
        operations.slice(start, end).map((operation) => ({ ...operation })),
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
    const held = this.documents.get(id)
    if (operation.v !== (held?.snapshot.v ?? this.next_version)) return answer(null, false)
    const document = held ?? newDocument(snapshot, operation.v)
    document.snapshot = snapshot
    this.documents.set(id, document)
    this.keep(document, operation)
    this.log.add(snapshot, operation)
    answer(null, true)
  }

  private keep(document: SharedDocument, operation: Operation) {
    const { length } = JSON.stringify(operation)
    document.operations.push({ ...operation })
    document.lengths.push(length)
    document.length += length
    const most = Math.min(longest_history, all_histories / this.documents.size)
    while (document.length > most) {
      document.operations.shift()
      document.length -= document.lengths.shift()!
      document.first++
    }
  }
}
