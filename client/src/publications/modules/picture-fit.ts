import type { MediaType } from '#common/records.ts'
import type { ShownMedia } from './useModuleMedias.ts'

export type Fit = 'cover' | 'contain'

const without_fit: (MediaType | undefined)[] = ['stl', 'obj', 'text', 'table', 'other', undefined]
const tenths = (ratio: number) => Math.round(ratio * 10)

/** Whether it matters how a tile's media fills it, so that editors are offered the choice. */
export function fitsOf({
  media: { _linked_media: media },
  is_alone,
  is_in_page,
  box,
}: {
  media: ShownMedia
  is_alone: boolean
  is_in_page: boolean
  /** Height divided by width of a module that has a size of its own. */
  box?: number
}): boolean {
  const ratio = media?.$infos?.ratio
  if (without_fit.includes(media?.$type)) return false
  if (!is_in_page) return !is_alone && ratio !== 1
  return !(is_alone && box && ratio && tenths(box) === tenths(ratio))
}

/** Slides have a frame of one shape, which square pictures never fill. */
export const slideFits = ({ _linked_media: media }: ShownMedia) =>
  ['image', 'video', 'stl', 'pdf'].includes(media?.$type ?? '') && media?.$infos?.ratio !== 1
