/*
 * Offers the choices of quality for each kind of media and turns a chosen one into words and into
 * a size. A preset either names both sides or only the largest one, and `sizeFor` then needs the
 * source to find the other. Bitrates pass through untouched.
 */
import { t } from '@/core/i18n/index.ts'
import type { Kind } from './conversion.ts'

export interface Size {
  width?: number
  height?: number
}

/** A choice of size and weight; `custom` stands for one's own. */
export interface Preset extends Size {
  key: string
  text: string
  largest_side?: number
  /** In kilobits a second. */
  bitrate?: number
}

/**
 * A function, so that `t` runs whenever a list is built and not once at import.
 */
const custom = (): Preset => ({ key: 'custom', text: `↓ ${t('custom_f')}` })

export function picturePresets(kind: Kind, source: Size): Preset[] {
  const like_source = { key: 'source', text: t('close_to_source'), ...source }
  if (kind === 'image')
    return [
      like_source,
      { key: 'high', text: t('high'), largest_side: 1920 },
      { key: 'medium', text: t('medium'), largest_side: 1280 },
      custom(),
    ]
  // Sound has no picture; its choices come from `soundPresets`.
  if (kind === 'audio') return []
  return [
    { ...like_source, bitrate: 4000 },
    { key: 'high', text: t('high'), width: 1920, height: 1080, bitrate: 4000 },
    { key: 'medium', text: t('medium'), width: 1280, height: 720, bitrate: 2000 },
    { key: 'rough', text: t('rough'), width: 640, height: 360, bitrate: 1000 },
    custom(),
  ]
}

export const soundPresets = (): Preset[] => [
  { key: 'source', text: t('very_high'), bitrate: 256 },
  { key: 'high', text: t('high'), bitrate: 192 },
  { key: 'medium', text: t('medium'), bitrate: 128 },
  custom(),
]

/**
 * Parts without a value drop out, so `custom` yields an empty text.
 */
export const describe = ({ width, height, largest_side, bitrate }: Preset): string =>
  [
    width && height && t('resolution_w_h', { width, height }),
    largest_side && t('resolution_on_largest_side', { resolution: largest_side }),
    bitrate && t('bitrate_kbps', { bitrate }).toLowerCase(),
  ]
    .filter(Boolean)
    .join(', ')

/** The size that a preset gives to a picture. Where that is unknown, the server works out the other side. */
export function sizeFor({ width, height, largest_side }: Omit<Preset, 'key' | 'text'>, source: Size): Size {
  // Fixed sides are handed on whatever the source measures.
  if (!largest_side) return { width, height }
  if (!source.width || !source.height) return { width: largest_side }
  // For 3000 × 4000 and a largest side of 1920 the scale is 0.48, which gives 1440 × 1920.
  const scale = largest_side / Math.max(source.width, source.height)
  return { width: Math.round(source.width * scale), height: Math.round(source.height * scale) }
}
