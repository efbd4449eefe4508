/*
 * Holds the page sizes on offer for each layout mode, as plain data.
 */
import type { MessageKey } from '@/core/i18n/index.ts'

/** Pages are measured in millimetres for print, in pixels for the screen. */
export type LayoutMode = 'print' | 'screen'

export interface PageFormat {
  key: string
  text: MessageKey
  width: number
  height: number
}

/**
 * Portrait and landscape are separate entries with their sides swapped, 148 × 210 against 210 ×
 * 148. `text` is a message key and may differ from `key`, as `desktop_1080` does from
 * `desktop1080`.
 */
export const page_formats: Record<LayoutMode, PageFormat[]> = {
  print: [
    { key: 'A4_portrait', text: 'A4_portrait', width: 210, height: 297 },
    { key: 'A4_landscape', text: 'A4_landscape', width: 297, height: 210 },
    { key: 'A5_portrait', text: 'A5_portrait', width: 148, height: 210 },
    { key: 'A5_landscape', text: 'A5_landscape', width: 210, height: 148 },
  ],
  screen: [
    { key: 'recommended', text: 'recommended', width: 960, height: 700 },
    { key: 'desktop1080', text: 'desktop_1080', width: 1920, height: 1080 },
    { key: 'desktop720', text: 'desktop_720', width: 1280, height: 720 },
  ],
}
