import type { ModuleRecord } from '#common/publications.ts'
import type { ContentPath } from '#common/records.ts'

/** Something that has its place on a map. */
export interface MapPin {
  longitude: number
  latitude: number
  /** What stands there; without it the pin can't be opened. */
  path?: ContentPath
  color?: string
  /** Written in the pin. */
  index?: number
  /** Written beside it. */
  label?: string
  /** `text` is a ring with its label; all others are a bubble or a picture whose foot stands on the place. */
  pin_preview?: 'icon' | 'media_preview' | 'text'
  first_media_thumb?: string
  /** Shown when the pin opens. */
  module?: ModuleRecord
}
