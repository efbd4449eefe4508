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
