import type { ContentPath } from '#common/records.ts'

/** One spelling for each path, however a caller wrote it. The empty text names no room. */
export function normalizeRoomPath(room: unknown): ContentPath {
  if (typeof room !== 'string') return ''
  return room
    .replaceAll('\\', '/')
    .trim()
    .replace(/^\/+|\/+$/g, '')
    .replace(/\/{2,}/g, '/')
}
