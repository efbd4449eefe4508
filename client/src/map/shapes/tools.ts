/*
 * Lists the drawing tools with their icons, labels, hints and keys, as data that useDrawing
 * searches for the hint to show.
 */
import type { MessageKey } from '@/core/i18n/index.ts'
import type { IconName } from '@/core/icon-names.ts'

/**
 * The freehand kind exists only as a tool: what it draws is stored as a LineString.
 */
export type Tool = 'FreehandLineString' | 'LineString' | 'Polygon' | 'Circle' | 'Select'

interface ToolLook {
  key: Tool
  icon: IconName
  label: MessageKey
  /** Before the first point, and after it. */
  tips?: [MessageKey, MessageKey?]
  /** Chooses it on the keyboard. */
  shortcut: string
}

/**
 * The hint is taken by index, 0 before the first point and 1 after it. With a single entry there
 * is none once drawing has begun, and Select has none at all.
 */
export const tools: ToolLook[] = [
  {
    key: 'FreehandLineString',
    icon: 'pen',
    label: 'freehand',
    tips: ['click_drag_to_draw_line'],
    shortcut: '1',
  },
  {
    key: 'LineString',
    icon: 'slash-lg',
    label: 'lines',
    tips: ['click_to_place_first_point', 'click_to_continue_drawing'],
    shortcut: '2',
  },
  {
    key: 'Polygon',
    icon: 'pentagon',
    label: 'polygon',
    tips: ['click_to_start_drawing', 'click_to_continue_drawing'],
    shortcut: '3',
  },
  { key: 'Circle', icon: 'circle', label: 'circle', tips: ['click_to_place_center'], shortcut: '4' },
  { key: 'Select', icon: 'hand-index-thumb', label: 'select', shortcut: ' ' },
]
