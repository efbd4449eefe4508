import type { Fields } from '#common/records.ts'

/** What belongs to the file itself, not to what people say about it. */
const META_KEYS_NOT_COPIED = [
  '$path',
  '$media_filename',
  '$infos',
  '$type',
  '$thumbs',
  '$date_uploaded',
  '$date_modified',
  '$date_created',
]

/** The fields that a file made from a media takes over from it. What was done to the media before stays listed. */
export function getCopyableMediaMeta(media?: Fields, overrides: Fields = {}): Fields {
  if (!media || typeof media !== 'object') return { ...overrides }
  const kept = Object.entries(media).filter(
    ([key, value]) => value !== undefined && !META_KEYS_NOT_COPIED.includes(key),
  )
  const meta = { ...Object.fromEntries(kept), ...overrides }
  if (Object.hasOwn(overrides, '$processing'))
    meta.$processing = withProcessing(media.$processing, overrides.$processing)
  return meta
}

export const withProcessing = (before: unknown, added: unknown): unknown[] =>
  (Array.isArray(before) ? before : []).concat(added)
