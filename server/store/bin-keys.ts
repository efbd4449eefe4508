import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import type { ContentPath } from '#common/records.ts'
import { caseless } from './records/names.ts'
import { binName } from './schema.ts'

/** Drawn anew at each start, from which the time is counted: somebody may set the clock back by years. */
const secret = randomBytes(32)
const MINUTE = 60_000

/** Such as `spaces/s/projects/_bin`; of several around a path, the outermost. */
export function binAround(path: ContentPath): ContentPath | undefined {
  const names = path.split('/')
  const place = names.findIndex((name) => caseless(name) === caseless(binName()))
  return place === -1 ? undefined : names.slice(0, place + 1).join('/')
}

/**
 * Opens everything in a bin for an hour, as a part of addresses: browsers ask for pictures without a login. It stays
 * the same for some minutes, so that pictures aren't loaded again whenever the list of the bin is.
 */
export function keyOfBin(path_to_bin: ContentPath): string {
  const until = (Math.ceil(performance.now() / (10 * MINUTE)) + 6) * 10 * MINUTE
  return sign(path_to_bin, until)
}

export function opensBin(path_to_bin: ContentPath, key: unknown): boolean {
  const until = parseInt(String(key))
  if (!(until > performance.now())) return false
  const [given, expected] = [String(key), sign(path_to_bin, until)].map((text) => Buffer.from(text))
  return given!.length === expected!.length && timingSafeEqual(given!, expected!)
}

function sign(path_to_bin: ContentPath, until: number): string {
  const signature = createHmac('sha256', secret).update(`${until} ${caseless(path_to_bin)}`)
  return `${until}.${signature.digest('base64url')}`
}
