import { availableParallelism } from 'node:os'
import { dirname, toNamespacedPath } from 'node:path'
import sharp, { type Metadata, type ResizeOptions, type Sharp } from 'sharp'
import { CodedError } from '#common/errors.ts'
import type { Place } from '#common/records.ts'
import { runtime } from '../runtime.ts'
import { demandRoom } from '../store/disk/free-space.ts'
import { limited } from '../store/disk/queues.ts'
import { patiently } from '../store/disk/patience.ts'
import { demandWanted, writeAside } from './aside.ts'
import { placeIn } from './formats/gps.ts'
import { decodeHeic } from './formats/heic.ts'
import { demandFewParts } from './formats/parts.ts'
import { drawSvg, sizeOfSvg } from './formats/svg.ts'
import { expectToTake, runInTurn } from './turns.ts'

/** Windows opens paths of more than 260 signs only in this form, which Node.js itself uses. */
const longPath = toNamespacedPath

export type ImageFormat = 'jpeg' | 'png'

/** Enough for the largest phone photos; a small file that unfolds into more could take all the memory. */
const MOST_PIXELS = 210_000_000
/** Phones' HEIC photos have no more, and each takes 12 bytes for a moment, whatever it holds. */
const MOST_PIXELS_OF_HEIC = 110_000_000
const MOST_BYTES = 1_000_000_000
const MANY_BYTES = 100_000_000

/** Keeps the machine responsive: each job fills one core. */
const imageJob = limited(availableParallelism())

/** For pictures that take much memory. */
const oneByOne = limited(1)

sharp.cache(false)
// Only a process of its own may open a drawing.
sharp.block({ operation: ['VipsForeignLoadSvg'] })

/** What is known of every picture, and what its format tells. */
type ImageMetadata = Pick<Metadata, 'format' | 'width' | 'height' | 'autoOrient' | 'hasAlpha'> &
  Partial<Metadata>

/** Fails when a file is no picture, or one too large to be opened. */
export async function checkImage(full_media_path: string): Promise<ImageMetadata> {
  const metadata = await getImageMetadata({ full_media_path })
  demandSize(metadata)
  if (unfolded(metadata) > MOST_BYTES)
    throw new CodedError('image_too_large', 'This picture would take too much memory')
  return metadata
}

/** The bytes that a picture takes at once. Those that come line by line count as if they came whole. */
function unfolded(metadata: ImageMetadata): number {
  const { format, compression, width, height, channels = 4, depth, isProgressive } = metadata
  if (format === 'svg') return 0
  // The lines of a plain photo come already reduced, while a progressive one keeps two bytes for each value.
  if (format === 'jpeg') return isProgressive ? width * height * 3 * 2 : 0
  // the decoder of AVIF keeps several copies: 6 kB took 4 GB
  return width * height * channels * (depth === 'ushort' ? 2 : 1) * (compression === 'av1' ? 5 : 1)
}

function demandSize({ width, height, compression }: Pick<Metadata, 'width' | 'height' | 'compression'>) {
  if (width * height <= (compression === 'hevc' ? MOST_PIXELS_OF_HEIC : MOST_PIXELS)) return
  throw new CodedError('image_too_large', `This picture has too many pixels (${width} × ${height})`)
}

/** The picture turned upright and in the given size, with its colours as screens show them. */
async function openImage(
  source: string,
  { format, compression }: ImageMetadata,
  size: ResizeOptions,
): Promise<Sharp> {
  if (format === 'svg') return sharp(await drawSvg({ source, size }))
  if (format === 'heif' && compression === 'hevc') {
    const { data, ...raw } = await decodeHeic(source)
    return sharp(data, { raw: { ...raw, channels: 4 } }).resize(size)
  }
  return sharp(longPath(source), { failOn: 'none' }).autoOrient().resize(size)
}

/** Works on an image in the given size, when there is a core for it. */
async function withImage<Result>(
  source: string,
  size: ResizeOptions,
  work: (image: Sharp) => Promise<Result>,
): Promise<Result> {
  const metadata = await checkImage(source)
  const job = async () => {
    const image = await openImage(source, metadata, size)
    // HEIC photos are decoded by now: behind hundreds of others they would take much memory.
    return imageJob(async () => {
      demandWanted()
      return work(image)
    })
  }
  if (unfolded(metadata) <= MANY_BYTES) return job()
  // they wait for each other, which must not keep the last place from everybody else
  expectToTake(60)
  demandWanted()
  return oneByOne(job)
}

function encode(image: Sharp, format: ImageFormat): Sharp {
  return format === 'png' ? image.png() : image.jpeg({ quality: runtime.settings.mediaThumbQuality })
}

interface ImageSizes {
  full_path: string
  /** From each absolute path to write to the square in which that picture fits. */
  sizes: { new_path: string; resolution: number }[]
  format?: ImageFormat
  withoutEnlargement?: boolean
}

/** Writes an image in several sizes; it is decoded once, however many there are. */
export async function makeImagesFromPath({
  full_path,
  sizes,
  format = 'jpeg',
  withoutEnlargement = false,
}: ImageSizes) {
  const largest = Math.max(...sizes.map(({ resolution }) => resolution))
  const fit = { fit: 'inside', withoutEnlargement } as const
  await withImage(full_path, { width: largest, height: largest, ...fit }, async (image) => {
    if (format === 'jpeg') image.flatten({ background: 'white' })
    const { data, info } = await image.raw().toBuffer({ resolveWithObject: true })
    const raw = { width: info.width, height: info.height, channels: info.channels }

    for (const { new_path, resolution } of sizes) {
      const copy = sharp(data, { raw }).resize(resolution, resolution, fit)
      await writeAside(new_path, (aside) => encode(copy, format).toFile(longPath(aside)))
    }
  })
}

interface ImageSize extends Omit<ImageSizes, 'sizes'> {
  new_path: string
  resolution: number
}

export async function makeImageFromPath({ new_path, resolution, ...image }: ImageSize) {
  await makeImagesFromPath({ ...image, sizes: [{ new_path, resolution }] })
}

/** Writes an upright picture of exactly that size, black where it doesn't reach; the name's ending is the format. */
export async function convertAndCopyImage({
  source,
  destination,
  width,
  height,
}: {
  source: string
  destination: string
  width: number
  height: number
}) {
  const size = { width, height, fit: 'contain', background: 'black' } as const
  const make = () =>
    withImage(source, size, async (image) => {
      // those of a film could fill the disk while others save their words
      await demandRoom(dirname(destination), 0)
      image.flatten({ background: 'white' })
      await encode(image, destination.endsWith('.png') ? 'png' : 'jpeg').toFile(longPath(destination))
    })
  await runInTurn(make)
}

export interface Copy {
  source: string
  /** Without its extension, which the format decides. */
  destination: string
  image_width?: number
  image_height?: number
}

/** Writes an upright copy in the asked size, stretched when both sides are given, and gives its path. */
export async function saveImage({ source, destination, image_width, image_height }: Copy): Promise<string> {
  const { hasAlpha, compression, autoOrient } = await checkImage(source)
  const format = hasAlpha && compression !== 'hevc' ? 'png' : 'jpeg'
  const ratio = autoOrient.height / autoOrient.width
  const width = Math.round(image_width || (image_height ? image_height / ratio : autoOrient.width))
  const height = Math.round(image_height || width * ratio)
  demandSize({ width, height })
  return withImage(source, { width, height, fit: 'fill' }, async (image) => {
    await encode(image, format).toFile(longPath(`${destination}.${format}`))
    return `${destination}.${format}`
  })
}

export async function getImageMetadata({
  full_media_path,
}: {
  full_media_path: string
}): Promise<ImageMetadata> {
  // the first look at a picture that may just have been made, and be held by a virus scanner
  const drawn = await patiently(() => sizeOfSvg(full_media_path), ['EBUSY'])
  if (drawn) return { format: 'svg', ...drawn, autoOrient: drawn, hasAlpha: true }
  await demandFewParts(full_media_path)
  return sharp(longPath(full_media_path), { limitInputPixels: false }).metadata()
}

/** Where a photo was taken, when its camera knew. */
export async function getGPSFromFile(full_path: string): Promise<Place | undefined> {
  return placeIn((await getImageMetadata({ full_media_path: full_path })).exif)
}
