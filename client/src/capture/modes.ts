import type { IconName } from '@/core/icon-names.ts'

/** The ways to capture, in the order in which they are offered; their names are keys of their texts. */
export const mode_icons = {
  photo: 'camera-fill',
  video: 'camera-video-fill',
  stopmotion: 'film',
  audio: 'mic-fill',
  vecto: 'pentagon',
  lines: 'slash-lg',
} satisfies Record<string, IconName>

export type CaptureMode = keyof typeof mode_icons
export type DrawingMode = 'vecto' | 'lines'
export const isDrawing = (mode: CaptureMode): mode is DrawingMode => mode === 'vecto' || mode === 'lines'
export const all_modes = Object.keys(mode_icons) as CaptureMode[]

/** The mode beside another, round and round. */
export function modeBeside(modes: CaptureMode[], mode: CaptureMode, by: -1 | 1): CaptureMode | undefined {
  const place = modes.indexOf(mode)
  if (place === -1) return modes.at(by === 1 ? 0 : -1)
  return modes.at((place + by) % modes.length)
}
