import ShareDB, { type Snapshot } from 'sharedb'
import { CodedError } from '#common/errors.ts'

interface Operation {
  v: number
  m?: unknown
}

interface SharedDocument {
  snapshot: Snapshot
  /** The version of the first of its operations. */
  first: number
  operations: Operation[]
  /** The length of each of them, and of all. */
  lengths: number[]
  length: number
}

/** What is kept of the changes of one text, and of all texts together. Whoever is further behind reads it anew. */
const longest_history = 16_000_000
const all_histories = 4 * longest_history

/**
 * Tells whether a text or a change, written out, is longer than that. Written out as a whole it might not fit into the
 * memory: the same long attribute may stand at each of its letters.
 */
export function isLonger(text: unknown, most: number): boolean {
  const pieces = Array.isArray(text) ? text : (text as { ops?: unknown } | undefined)?.ops
  if (!Array.isArray(pieces)) return false
  let length = 0
  return pieces.some((piece) => (length += JSON.stringify(piece).length) > most)
}

type Answer<Value> = (error: Error | null, value?: Value) => void

/**
 * The documents that somebody edits. Versions never repeat, not even after a restart: an editor that comes back to
 * another document of the same text is refused and starts again, where it would silently differ.
 */
export class TextStore extends ShareDB.DB {
  private documents = new Map<string, SharedDocument>()
  private next_version = Date.now()

  ids = () => [...this.documents.keys()]

  forget(id: string) {
    const { v } = this.documents.get(id)?.snapshot ?? { v: 0 }
    this.next_version = Math.max(this.next_version, v + 1)
    this.documents.delete(id)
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
    const document = held ?? { first: operation.v, operations: [], lengths: [], length: 0, snapshot }
    document.snapshot = snapshot
    this.documents.set(id, document)
    this.keep(document, operation)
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
