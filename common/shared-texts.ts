import { joinPath } from './paths.ts'
import type { ContentPath } from './records.ts'

/** What the editors of a shared text and the relay between them agree on. */
export const shared_texts = 'collaborative_texts'
export const relay_path = '/isSharedb'
export const relay_query = 'path_to_meta'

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

/** A change of a text, or a whole text: what is written, kept and removed in turn. */
export interface Change {
  ops: { insert?: unknown }[]
  /** The editor that it comes from. */
  by?: string
}
interface Delta<Self> extends Change {
  compose(next: Self): Self
  transform(other: Self, has_priority?: boolean): Self
}

/** The type of the documents, for either half's own copy of the delta library. */
export function richText<Text extends Delta<Text>>(Delta: new (ops: Text['ops']) => Text) {
  const read = (value: Change | Text['ops']) => new Delta(Array.isArray(value) ? value : value.ops)

  function asText(delta: Text): Text {
    if (delta.ops.every(({ insert }) => insert !== undefined)) return delta
    throw new Error('The change does not fit the text')
  }

  /**
   * Of two who write at one place, the same always comes first: if the first to arrive did, their letters would mix.
   */
  const isFirst = (one: Change, other: Change, otherwise: boolean) =>
    one.by && other.by && one.by !== other.by ? one.by < other.by : otherwise

  return {
    name: 'rich-text',
    uri: 'http://sharejs.org/types/rich-text/v1',
    create: (text: Change) => asText(read(text)),
    apply: (text: Change, change: Change) => asText(read(text).compose(read(change))),
    compose: (first: Change, next: Change): Change => ({
      ops: read(first).compose(read(next)).ops,
      by: first.by,
    }),
    transform: (change: Change, other: Change, side: 'left' | 'right'): Change => ({
      ops: read(other).transform(read(change), isFirst(other, change, side === 'left')).ops,
      by: change.by,
    }),
    serialize: (text: Text) => text.ops,
    deserialize: (text: Change) => read(text),
  }
}
