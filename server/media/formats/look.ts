import sharp, { type Metadata } from 'sharp'
import type { Place } from '#common/records.ts'
import { longPath } from './draw.ts'
import { placeIn } from './gps.ts'
import { sizeOfSvg } from './svg.ts'

/** What is known of every picture, and what its format tells. */
export type Look = Pick<Metadata, 'format' | 'width' | 'height' | 'autoOrient' | 'hasAlpha'> &
  Partial<Pick<Metadata, 'compression' | 'isProgressive'>> & { hasColourTables?: boolean; gps?: Place }

/**
 * Cameras describe their colours by a few numbers and curves, scanners and printers by tables: a small picture can hold so many
 * that it takes minutes to draw.
 */
function areTables(colours: Buffer) {
  // behind the names of its parts, the curves of a screen may hold any letters
  const parts = colours[131] ?? 0
  return /[AD]2B/.test(colours.toString('latin1', 132, 132 + 12 * parts))
}

/** The image library goes through all parts of a file before it tells anything: some are made to take it minutes. */
export async function look(source: string): Promise<Look> {
  const drawn = await sizeOfSvg(source)
  if (drawn) return { format: 'svg', ...drawn, autoOrient: drawn, hasAlpha: true }
  const image = sharp(longPath(source), { limitInputPixels: false })
  const { format, width, height, autoOrient, hasAlpha, compression, isProgressive, space, exif, icc } =
    await image.metadata()
  const gps = placeIn(exif)
  const hasColourTables = space === 'cmyk' || (icc && areTables(icc))
  return { format, width, height, autoOrient, hasAlpha, compression, isProgressive, hasColourTables, gps }
}
