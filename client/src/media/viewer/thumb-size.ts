import type { FileInfos } from '#common/records.ts'

/** How large a thumbnail is, known before it has loaded: it fits into a square of its resolution. */
export function thumbSize({ width, height }: FileInfos = {}, resolution: number) {
  if (!width || !height) return {}
  const scale = Math.min(1, resolution / Math.max(width, height))
  return { width: Math.round(width * scale), height: Math.round(height * scale) }
}
