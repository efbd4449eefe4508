import type { FileRecord } from '#common/records.ts'
import type { Look } from './rows.ts'

export type TileMode = 'table' | 'tiny' | 'medium'

/** How the library can look. */
export const tile_modes: Record<TileMode, Look> = {
  table: { row_height: 64, gap: 6, is_list: true },
  tiny: { row_height: 140, gap: 6 },
  medium: { row_height: 260, gap: 12, below: 28 },
}

const usual: Partial<Record<string, number>> = {
  audio: 3 / 2,
  pdf: 1 / Math.SQRT2,
  url: 16 / 9,
  video: 16 / 9,
}

/** The same medias on a map, in place of tiles. */
export type LibraryMode = TileMode | 'map'
export const library_modes = [...(Object.keys(tile_modes) as TileMode[]), 'map'] as const

/** Width divided by height. Panoramas and strips lose their ends, so that the others keep their room. */
export function proportionOf({ $type, $infos }: FileRecord) {
  const known = $infos?.ratio ? 1 / $infos.ratio : undefined
  const found = known ?? usual[$type ?? ''] ?? 1
  // an archive may say that its type is `constructor`: what is no number would hide all other medias
  return Math.min(2.4, Math.max(0.56, found)) || 1
}
