import type { Fields } from '#common/records.ts'
import { stepsBy } from '@/kit/lists/order.ts'

/** A picture of an animation: the name of its meta file, and for how many frames it is shown. */
export interface Entry {
  m: string
  d: number
}

export const LONGEST = 3600

/** The list as it is stored; older ones hold bare names. */
export function readList({ images_list }: Fields): readonly Entry[] {
  const entries = Array.isArray(images_list) ? images_list : []
  const named = entries.map((entry) => (typeof entry === 'string' ? { m: entry } : entry))
  const found = new Map(named.map(({ m, d }): [string, Entry] => [m, { m, d: Number(d) || 1 }]))
  return [...found.values()]
}

export const writeList = (images_list: readonly Entry[]) => ({ images_list })

/** Changes of the list, each made anew from what is stored: several tablets may add to one animation. */
export const { insertBefore, moveBefore, changed, without } = stepsBy(({ m }: Entry) => m)
