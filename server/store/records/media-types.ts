import path from 'node:path'
import type { MediaType } from '#common/records.ts'

const extensions: Partial<Record<MediaType, string[]>> = {
  image: ['.jpeg', '.jpg', '.png', '.gif', '.svg'],
  video: ['.mp4', '.webm'],
  obj: ['.obj'],
  stl: ['.stl'],
  audio: ['.mp3', '.weba', '.wav', '.aac', '.m4a', '.ogg'],
  text: ['.txt', '.md', '.json', '.csv', '.js', '.ino', '.css'],
  pdf: ['.pdf'],
}

const types = new Map(
  Object.entries(extensions).flatMap(([type, list]) => list.map((ext) => [ext, type as MediaType])),
)

export const typeByExtension = (media_filename: string): MediaType =>
  types.get(path.extname(media_filename).toLowerCase()) ?? 'other'

/** Texts whose content travels with their record; the letter case counts. */
export const hasReadableContent = (media_filename: string) =>
  types.get(path.extname(media_filename)) === 'text'

/** PNG and SVG pictures keep their transparency in what is made from them. */
export const isExtensionLosslessImageFormat = (filename?: string) => /\.(png|svg)$/i.test(filename ?? '')
