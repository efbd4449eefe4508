import sharp, { type Metadata } from 'sharp'
import type { Place } from '#common/records.ts'
import { longPath } from './draw.ts'
import { placeIn } from './gps.ts'
import { sizeOfSvg } from './svg.ts'

/** What is known of every picture, and what its format tells. */
export type Look = Pick<Metadata, 'format' | 'width' | 'height' | 'autoOrient' | 'hasAlpha'> &
  Partial<Pick<Metadata, 'compression' | 'isProgressive'>> & { gps?: Place }

/** The image library goes through all parts of a file before it tells anything: some are made to take it minutes. */
export async function look(source: string): Promise<Look> {
  const drawn = await sizeOfSvg(source)
  if (drawn) return { format: 'svg', ...drawn, autoOrient: drawn, hasAlpha: true }
  const image = sharp(longPath(source), { limitInputPixels: false })
  const { format, width, height, autoOrient, hasAlpha, compression, isProgressive, exif } =
    await image.metadata()
  const gps = placeIn(exif)
  return { format, width, height, autoOrient, hasAlpha, compression, isProgressive, gps }
}
