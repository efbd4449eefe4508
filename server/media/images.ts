import { stat } from 'node:fs/promises'
import { availableParallelism, totalmem } from 'node:os'
import { dirname } from 'node:path'
import { LRUCache } from 'lru-cache'
import { CodedError, codeOf } from '#common/errors.ts'
import type { Place } from '#common/records.ts'
import { runtime } from '../runtime.ts'
import { demandRoom } from '../store/disk/free-space.ts'
import { limited } from '../store/disk/queues.ts'
import { patiently } from '../store/disk/patience.ts'
import { demandWanted, writeAllAside } from './aside.ts'
import { apart } from './formats/apart.ts'
import type { Drawing } from './formats/draw.ts'
import type { Look } from './formats/look.ts'
import type { Limits } from './formats/picture-process.ts'
import { expectToTake, runInTurn } from './turns.ts'

/** Enough for the largest phone photos. */
const MOST_PIXELS = 210_000_000
/** Copies of no more are written in a moment. */
const FEW_PIXELS = 26_000_000
/** The largest panoramas of phones. Some larger JPEGs take seconds, though they hold few bytes and are read line by line. */
const FEW_BY_LINE = 70_000_000
/** Screenshots and the like may be held whole, in 18 bytes a pixel: one for each core at once. */
const FEW_AT_ONCE = 6_000_000

const cores = availableParallelism()
/** Each job fills one core: a teacher who brings a class's photos may have them all, and one place more is for others. */
const lightJob = limited(cores + 1)
/** Most of the others take a second or two. */
const heavyJob = limited(3)
const heaviestJob = limited(1)
/** A look takes a moment. Whoever sends a file that is made to take minutes waits for it before their next one. */
const lookJob = limited(2)
const longLookJob = limited(1)
const lookOfPerson = limited(Infinity, 1)

/** Light ones need up to 250 MB, and 120 MB more in a process that has drawn hundreds. */
const FEW_BYTES = 4e8
/** The largest photos of phones need 1.5 GB. */
const MOST_BYTES = Math.min(2e9, totalmem() * 0.4)
/** To look at a photo takes a fiftieth of a second, to draw it half a second, and ten times as much on a slow laptop. */
const LOOK: Limits = { seconds: 0.5, bytes: FEW_BYTES }
const LONG_LOOK: Limits = { seconds: 3, bytes: FEW_BYTES }
const LIGHT: Limits = { seconds: 10, bytes: FEW_BYTES }
/** A phone's HEIC photo takes 3 seconds. */
const HEAVY: Limits = { seconds: 20, bytes: Math.max(FEW_BYTES, MOST_BYTES / 3) }
/** A phone's photo of 48 million pixels takes 8 seconds, and several times as much on a slow laptop. */
const HEAVIEST: Limits = { seconds: 50, bytes: MOST_BYTES }

const tookTooMuch = (error: unknown) => codeOf(error) === 'image_too_large'

/** What takes more than most, or was ended by somebody else, begins anew, and then holds up only its like. */
const orLonger = <Made>(made: Promise<Made>, makeAgain: () => Promise<Made>) =>
  made.catch((error) => {
    if (tookTooMuch(error)) return makeAgain()
    throw error
  })

/** Fails when a file is no picture, or one too large to be opened. */
export async function checkImage(full_media_path: string): Promise<Look> {
  const metadata = await getImageMetadata({ full_media_path })
  demandSize(metadata)
  return metadata
}

function demandSize({ width, height }: Pick<Look, 'width' | 'height'>) {
  if (width * height <= MOST_PIXELS) return
  throw new CodedError('image_too_large', `This picture has too many pixels (${width} × ${height})`)
}

type Draw = (wish: Pick<Drawing, 'files' | 'format'>) => Promise<void>

/** Gives what draws a picture with up to so many pixels, when there is a place for it. */
async function withImage(source: string, asked_pixels: number, work: (draw: Draw) => Promise<void>) {
  const { format, compression, isProgressive, hasColourTables, width, height } = await checkImage(source)
  const known = { source, kind: compression ?? format, quality: runtime.settings.mediaThumbQuality }
  const within = (limits: Limits, is_light = false) => {
    // these wait for each other, which must not keep the last place from everybody else
    if (!is_light) expectToTake(60)
    demandWanted()
    return () => {
      demandWanted()
      return work((wish) => apart({ picture: { ...known, ...wish }, limits, is_light }))
    }
  }
  const few = format === 'jpeg' && !isProgressive ? FEW_BY_LINE : FEW_AT_ONCE
  const is_small = /jpeg|png|webp|gif/.test(format) && width * height <= few
  const is_light = is_small && !hasColourTables && asked_pixels <= FEW_PIXELS
  const heavy = () => heavyJob(within(HEAVY))
  const made = is_light ? orLonger(lightJob(within(LIGHT, true)), heavy) : heavy()
  await orLonger(made, () => heaviestJob(within(HEAVIEST)))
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

/** What the last pictures told, or why they didn't: each is asked three times while it arrives. */
const looks = new LRUCache<string, Promise<Look>>({ max: 1000, ttl: 600_000 })

/** Format, sizes and place of a picture. */
export async function getImageMetadata({
  full_media_path: picture,
}: {
  full_media_path: string
}): Promise<Look> {
  const { dev, ino, size, mtimeNs } = await stat(picture, { bigint: true })
  const key = [dev, ino, size, mtimeNs].join()
  const known = looks.get(key)
  if (known)
    return known.catch((error) => {
      if (tookTooMuch(error)) throw error
      // it was moved before anybody looked
      return getImageMetadata({ full_media_path: picture })
    })
  const within = (limits: Limits, is_light: boolean) => () => apart<Look>({ picture, limits, is_light })
  const longLook = () => longLookJob(within(LONG_LOOK, false))
  // one that may just have been made may be held by a virus scanner
  const look = patiently(() => lookOfPerson(() => orLonger(lookJob(within(LOOK, true)), longLook)), ['EBUSY'])
  looks.set(key, look)
  look.catch((error) => tookTooMuch(error) || looks.delete(key))
  return look
}

/** Where a photo was taken, when its camera knew. */
export async function getGPSFromFile(full_path: string): Promise<Place | undefined> {
  return (await getImageMetadata({ full_media_path: full_path })).gps
}
