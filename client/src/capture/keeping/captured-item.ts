import type { ContentPath } from '#common/records.ts'
import { getRandomString } from '@/core/values/strings.ts'
import type { CaptureMode } from '../modes.ts'

export type CaptureKind = 'image' | 'video' | 'audio' | 'svg'

/** What was captured, until it is saved or dropped. */
export interface CapturedItem {
  mode: CaptureMode
  type: CaptureKind
  rawData: Blob
  /** For a sound, the address of a picture of it. */
  preview?: string
  /** Who was logged in when it began. */
  by?: ContentPath
}

const extensions: Record<string, string> = {
  'image/jpeg': 'jpeg',
  'image/svg+xml': 'svg',
  'video/webm': 'webm',
  'video/mp4': 'mp4',
  'audio/webm': 'weba',
  'audio/mp4': 'm4a',
}
const extensionOf = ({ rawData }: CapturedItem) => extensions[rawData.type] ?? 'webm'

/** The name under which somebody keeps it on their own device. */
export const downloadName = (item: CapturedItem) =>
  `${item.type === 'svg' ? item.mode : item.type}.${extensionOf(item)}`

/** A name that no other capture has, also of another device. */
export function uniqueName(item: CapturedItem) {
  const characters = getRandomString()
  return `${item.type}-${Date.now()}-${characters}.${extensionOf(item)}`
}
