import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { notices } from '../notices.ts'
import { caseless } from './records/names.ts'
import { binName } from './schema.ts'

/** Drawn anew at each start, from which the time is counted: somebody may set the clock back by years. */
const secret = randomBytes(32)
const MINUTE = 60_000

/** How often a folder has come to each address: by this, a place is told from a former one there. */
const arrivals = new Map<ContentPath, number>()
notices.on('folderArrives', (path_to_folder) => {
  const place = caseless(path_to_folder)
  arrivals.set(place, (arrivals.get(place) ?? 0) + 1)
})
const countArrivals = (place: ContentPath): number =>
  place === ROOT ? 0 : (arrivals.get(place) ?? 0) + countArrivals(parentPath(place))

/**
 * Opens one place for an hour, or until another one has its address, as a part of addresses: browsers ask for the pictures of
 * a bin without a login, and the server has none for the pages that it prints. It stays the same for some minutes, so that
 * pictures aren't loaded again whenever the list of the bin is.
 */
export function keyOf(path: ContentPath): string {
  const until = (Math.ceil(performance.now() / (10 * MINUTE)) + 6) * 10 * MINUTE
  return sign(path, until)
}

export function isKeyOf(path: ContentPath, key: unknown): boolean {
  const until = parseInt(String(key))
  if (!(until > performance.now())) return false
  const [given, expected] = [String(key), sign(path, until)].map((text) => Buffer.from(text))
  return given!.length === expected!.length && timingSafeEqual(given!, expected!)
}

function sign(path: ContentPath, until: number): string {
  const place = caseless(path)
  const signature = createHmac('sha256', secret).update(`${until} ${countArrivals(place)} ${place}`)
  return `${until}.${signature.digest('base64url')}`
}

/** Such as `spaces/s/projects/_bin`; of several around a path, the outermost. */
export function binAround(path: ContentPath): ContentPath | undefined {
  const names = path.split('/')
  const place = names.findIndex((name) => caseless(name) === caseless(binName()))
  return place === -1 ? undefined : names.slice(0, place + 1).join('/')
}
