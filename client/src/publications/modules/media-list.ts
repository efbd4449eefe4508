import type { SourceMedia } from '#common/records.ts'
import { sourceKey } from '@/core/medias/source-medias.ts'
import { stepsByKeys } from '@/kit/lists/order.ts'

/**
 * Steps that change the medias of a module. A step finds an entry by its key, which stays true when somebody else
 * changes the list meanwhile.
 */
type Entries = readonly SourceMedia[]
type Change = (entries: Entries) => Entries | undefined

/** A media that is shown twice has two keys. */
export function keysOf(entries: Entries): string[] {
  const seen = new Map<string, number>()
  return entries.map((entry) => {
    const name = sourceKey(entry) || 'nothing'
    const turn = (seen.get(name) ?? 0) + 1
    seen.set(name, turn)
    return turn === 1 ? name : `${name} ${turn}`
  })
}

export const addMedias =
  (medias: Entries): Change =>
  (entries) => [...entries, ...medias]

export const { moveBefore: moveMedia, without: removeMedia } = stepsByKeys(keysOf)

/** Merges options into the entries that are still there. */
export const setMediaOptions =
  (options: ReadonlyMap<string, Partial<SourceMedia>>): Change =>
  (entries) => {
    const keys = keysOf(entries)
    return entries.map((entry, place) => ({ ...entry, ...options.get(keys[place]!) }))
  }
