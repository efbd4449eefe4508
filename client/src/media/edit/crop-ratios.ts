import type { MessageKey } from '@/core/i18n/index.ts'

/** The proportions on offer, width divided by height. Those without a key show their name. */
export const crop_ratios: { name: string; key?: MessageKey; ratio?: number }[] = [
  { name: 'original', key: 'original' },
  { name: 'square', key: 'square', ratio: 1 },
  { name: '16 / 9' },
  { name: '4 / 3' },
  { name: '3 / 4' },
  { name: '2 / 3' },
  { name: '3 / 2' },
  { name: 'A_portrait', key: 'A_portrait', ratio: 21 / 29.7 },
  { name: 'A_landscape', key: 'A_landscape', ratio: 29.7 / 21 },
  { name: 'custom', key: 'custom' },
]

/** The number behind a name or a text such as `3 / 2`; nothing when there is none, which leaves the frame free. */
export function ratioOf(text: string): number | undefined {
  const known = crop_ratios.find(({ name }) => name === text)?.ratio
  if (known) return known
  const [width, height, ...more] = text.split('/').map((side) => (side.trim() ? Number(side) : NaN))
  const ratio = width! / height!
  return more.length === 0 && Number.isFinite(ratio) ? ratio : undefined
}

interface Size {
  width: number
  height: number
}

/**
 * The largest frame of these proportions that holds nothing but picture, also when that was turned; without any, it
 * keeps those of what one sees.
 */
export function largestFrame({ width, height }: Size, degrees = 0, ratio?: number): Size {
  const angle = (degrees * Math.PI) / 180
  const cos = Math.abs(Math.cos(angle))
  const sin = Math.abs(Math.sin(angle))
  ratio ??= (width * cos + height * sin) / (width * sin + height * cos)
  const high = Math.min(width / (ratio * cos + sin), height / (ratio * sin + cos))
  // Whole pixels: a frame that is short of one by a hair loses it.
  return { width: Math.round(high * ratio), height: Math.round(high) }
}
