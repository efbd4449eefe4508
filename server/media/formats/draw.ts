import { readFile } from 'node:fs/promises'
import { toNamespacedPath } from 'node:path'
import sharp, { type ResizeOptions, type Sharp } from 'sharp'

export interface Drawing {
  source: string
  /** What the source holds: `svg`, `hevc`, or anything that needs no care. */
  kind?: string
  /** The largest comes first. */
  files: { path: string; size: ResizeOptions }[]
  format: 'jpeg' | 'png'
  quality: number
}

sharp.cache(false)
// The library's own format holds notes without end, and no camera writes it. Phones' photos for bright screens are JPEGs like
// others: what else reads them may tell other colours than are drawn.
sharp.block({ operation: ['VipsForeignLoadSvg', 'VipsForeignLoadVips', 'VipsForeignLoadUhdr'] })

/** Windows opens paths of more than 260 signs only in this form, which Node.js itself uses. */
export const longPath = toNamespacedPath

async function open({ source, kind }: Drawing): Promise<Sharp> {
  if (kind === 'hevc') {
    const { default: decode } = await import('heic-decode')
    const { data, width, height } = await decode({ buffer: await readFile(source) })
    return sharp(data, { raw: { width, height, channels: 4 } })
  }
  if (kind === 'svg') sharp.unblock({ operation: ['VipsForeignLoadSvg'] })
  // Opened by its path, an SVG may show what stands in the files around it.
  return sharp(kind === 'svg' ? await readFile(source) : longPath(source), { failOn: 'none' }).autoOrient()
}

/** Writes a picture upright in the given sizes, with its colours as screens show them. It is opened once. */
export async function draw(drawing: Drawing) {
  const { files, format, quality } = drawing
  const image = await open(drawing)
  if (format === 'jpeg') image.flatten({ background: 'white' })
  let again = () => image
  if (files.length > 1) {
    const { data, info } = await image.resize(files[0]!.size).raw().toBuffer({ resolveWithObject: true })
    const { width, height, channels } = info
    again = () => sharp(data, { raw: { width, height, channels } })
  }
  for (const { path, size } of files) {
    const copy = again().resize(size)
    // to look for the shortest code would take 6 bytes for each pixel
    const optimiseCoding = Number(size.width) <= 4000
    await (format === 'png' ? copy.png() : copy.jpeg({ quality, optimiseCoding })).toFile(longPath(path))
  }
}
