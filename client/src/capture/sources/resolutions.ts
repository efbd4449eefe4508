import type { MessageKey } from '@/core/i18n/index.ts'

export interface Resolution {
  label: MessageKey
  width: number
  height: number
  detail?: string
  ratio?: string
}

/** The sizes of picture that are offered for cameras. */
export const predefined_resolutions: Resolution[] = [
  { label: 'very_high', detail: '4K(UHD)', width: 3840, height: 2160, ratio: '16:9' },
  { label: 'high', detail: '1080p(FHD)', width: 1920, height: 1080, ratio: '16:9' },
  { label: 'medium', detail: '720p(HD)', width: 1280, height: 720, ratio: '16:9' },
  { label: 'low', detail: 'VGA', width: 640, height: 480, ratio: '4:3' },
]
export const MEDIUM = predefined_resolutions[2]!

export const isCustom = ({ label }: Resolution) => label === 'custom_f'

/** Cameras of phones that are held upright tell their sides the other way round. */
export function hasSize({ width = 0, height = 0 }: MediaTrackSettings, wanted: Resolution) {
  const sides = (a: number, b: number) => `${Math.max(a, b)}×${Math.min(a, b)}`
  return sides(width, height) === sides(wanted.width, wanted.height)
}
