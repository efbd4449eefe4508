import { execFile } from 'node:child_process'
import { availableParallelism, totalmem } from 'node:os'
import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import sharp, { type Metadata } from 'sharp'
import { CodedError, codeOf } from '#common/errors.ts'
import type { Place } from '#common/records.ts'
import { endWithUs } from '../exit-handler.ts'
import { runtime } from '../runtime.ts'
import { demandRoom } from '../store/disk/free-space.ts'
import { limited } from '../store/disk/queues.ts'
import { patiently } from '../store/disk/patience.ts'
import { demandWanted, untilUnwanted, writeAllAside } from './aside.ts'
import type { Limits } from './formats/draw-process.ts'
import { draw, longPath, type Drawing } from './formats/draw.ts'
import { placeIn } from './formats/gps.ts'
import { demandFewParts } from './formats/parts.ts'
import { sizeOfSvg } from './formats/svg.ts'
import { inMemory } from './run-process.ts'
import { expectToTake, runInTurn } from './turns.ts'

/** Enough for the largest phone photos. */
const MOST_PIXELS = 210_000_000
/** Photos of most cameras have no more, and are read line by line. */
const FEW_PIXELS = 26_000_000
/** Other pictures, such as screenshots, may be held whole, in 18 bytes a pixel: one for each core at once. */
const FEW_AT_ONCE = 6_000_000
/** More than a process for one takes. So started, the system ends it before the server where there is less. */
const MOST_KILOBYTES = 6_000_000

/** Keeps the machine responsive: each job fills one core. */
const lightJob = limited(availableParallelism())
/** Most of the others take a second or two. What takes more begins anew, and then holds up only its like. */
const heavyJob = limited(2)
const heaviestJob = limited(1)
/** A look takes a moment; a file made to take minutes must not hold the threads that read and save for everybody. */
const look = limited(2, 1)
/** The largest photos of phones need 1.5 GB. */
const MOST_BYTES = Math.min(2e9, totalmem() * 0.4)

sharp.cache(false)
// Only a process of its own may open a drawing. The library's own format holds notes without end, and no camera writes it.
sharp.block({ operation: ['VipsForeignLoadSvg', 'VipsForeignLoadVips'] })

/** What is known of every picture, and what its format tells. */
type ImageMetadata = Pick<Metadata, 'format' | 'width' | 'height' | 'autoOrient' | 'hasAlpha'> &
  Partial<Metadata>

/** Fails when a file is no picture, or one too large to be opened. */
export async function checkImage(full_media_path: string): Promise<ImageMetadata> {
  const metadata = await getImageMetadata({ full_media_path })
  demandSize(metadata)
  return metadata
}

function demandSize({ width, height }: Pick<Metadata, 'width' | 'height'>) {
  if (width * height <= MOST_PIXELS) return
  throw new CodedError('image_too_large', `This picture has too many pixels (${width} × ${height})`)
}

type Draw = (wish: Pick<Drawing, 'files' | 'format'>) => Promise<void>

/** Gives what draws a picture with up to so many pixels, when there is a place for it. */
async function withImage(source: string, asked_pixels: number, work: (draw: Draw) => Promise<void>) {
  const { format, compression, isProgressive, width, height } = await checkImage(source)
  const known = { source, kind: compression ?? format, quality: runtime.settings.mediaThumbQuality }
  const workWith = (drawAll: (drawing: Drawing) => Promise<void>) => () => {
    demandWanted()
    return work((wish) => drawAll({ ...known, ...wish }))
  }
  const few = format === 'jpeg' && !isProgressive ? FEW_PIXELS : FEW_AT_ONCE
  const is_light = width * height <= few && asked_pixels <= FEW_PIXELS
  if (/jpeg|png|webp|gif/.test(format) && is_light) return lightJob(workWith(draw))

  // these wait for each other, which must not keep the last place from everybody else
  expectToTake(60)
  demandWanted()
  const apart = (limits: Limits) => workWith((drawing) => drawApart(drawing, limits))
  await heavyJob(apart({ seconds: 5, bytes: MOST_BYTES / 3 })).catch((error) => {
    if (codeOf(error) !== 'image_too_large') throw error
    return heaviestJob(apart({ seconds: 30, bytes: MOST_BYTES }))
  })
}

const program = fileURLToPath(new URL('./formats/draw-process.ts', import.meta.url))

/** A few bytes can ask for days of work, or for all the memory: what does ends only a process of its own. */
function drawApart(drawing: Drawing, limits: Limits) {
  return new Promise<void>((resolve, reject) => {
    const words = [program, JSON.stringify(drawing), JSON.stringify(limits)]
    const { command, args } = inMemory(MOST_KILOBYTES, process.execPath, words)
    const child = execFile(command, args, untilUnwanted(), (error, reason) => {
      if (!error) return resolve()
      // it never began, or nobody wants it any more
      if (typeof error.code === 'string') return reject(error)
      reject(reason ? new Error(reason) : new CodedError('image_too_large', 'This picture takes too much'))
    })
    endWithUs(child)
  })
}

interface ImageSizes {
  full_path: string
  /** From each absolute path to write to the square in which that picture fits. */
  sizes: { new_path: string; resolution: number }[]
  format?: Drawing['format']
  withoutEnlargement?: boolean
}

/** Writes an image in several sizes; it is decoded once, however many there are. */
export async function makeImagesFromPath({
  full_path: source,
  sizes,
  format = 'jpeg',
  withoutEnlargement = false,
}: ImageSizes) {
  const falling = sizes.toSorted((one, other) => other.resolution - one.resolution)
  const paths = falling.map(({ new_path }) => new_path)
  await withImage(source, falling[0]!.resolution ** 2, (draw) =>
    writeAllAside(paths, (asides) => {
      const files = falling.map(({ resolution }, place) => ({
        path: asides[place]!,
        size: { width: resolution, height: resolution, fit: 'inside', withoutEnlargement } as const,
      }))
      return draw({ files, format })
    }),
  )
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
  destination: path,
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
    withImage(source, width * height, async (draw) => {
      // those of a film could fill the disk while others save their words
      await demandRoom(dirname(path), 0)
      await draw({ files: [{ path, size }], format: path.endsWith('.png') ? 'png' : 'jpeg' })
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
  const path = `${destination}.${format}`
  await withImage(source, width * height, (draw) =>
    draw({ files: [{ path, size: { width, height, fit: 'fill' } }], format }),
  )
  return path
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
  return look(() => sharp(longPath(full_media_path), { limitInputPixels: false }).metadata())
}

/** Where a photo was taken, when its camera knew. */
export async function getGPSFromFile(full_path: string): Promise<Place | undefined> {
  return placeIn((await getImageMetadata({ full_media_path: full_path })).exif)
}
