import type { Colour } from '../../core/values/colours.ts'

export type Filter = 'brightness' | 'contrast' | 'hue' | 'saturation' | 'lightness' | 'dotscreen'

interface FilterScale {
  /** Leaves the picture alone. */
  normal: number
  min: number
  max: number
  /** With which the filter begins, where `normal` lies outside its scale. */
  first?: number
}

/** What can be done with the colours of the picture, in the order in which it is done. */
export const filters: Record<Filter, FilterScale> = {
  brightness: { normal: 1, min: 0, max: 2 },
  contrast: { normal: 1, min: 0, max: 3 },
  hue: { normal: 0, min: -0.5, max: 0.5 },
  saturation: { normal: 0, min: -1, max: 1 },
  lightness: { normal: 0, min: -1, max: 1 },
  dotscreen: { normal: 0, min: 3, max: 20, first: 10 },
}
export const filter_names = Object.keys(filters) as Filter[]

/** Everything that changes the live picture. */
export interface Effects {
  flip_horizontally: boolean
  flip_vertically: boolean
  zoom: number
  /** One colour gives way to another, or to an image. */
  chroma_key: boolean
  key_color: Colour
  similarity: number
  smoothness: number
  replacement_mode: 'color' | 'image'
  replacement_color: Colour
  replacement_image?: Blob
  filters: Record<Filter, number>
  /** The next press on the picture chooses the key colour. */
  enable_pick_color_from_video: boolean
  /** False once the device has shown that it can't. */
  is_supported: boolean
}

const WHITE = { r: 255, g: 255, b: 255 }
const untouched = () => ({
  flip_horizontally: false,
  flip_vertically: false,
  zoom: 1,
  chroma_key: false,
  filters: Object.fromEntries(filter_names.map((name) => [name, filters[name].normal])) as Effects['filters'],
})

export const createEffects = (): Effects => ({
  ...untouched(),
  key_color: WHITE,
  similarity: 0.4,
  smoothness: 0.35,
  replacement_mode: 'color',
  replacement_color: { r: 252, g: 75, b: 96 },
  enable_pick_color_from_video: false,
  is_supported: true,
})

/** Colours and images stay chosen for the next time. */
export const disableAllEffects = (effects: Effects) => Object.assign(effects, untouched())

export function areActive(effects: Effects): boolean {
  const { flip_horizontally, flip_vertically, zoom, chroma_key, is_supported } = effects
  const is_filtered = filter_names.some((name) => effects.filters[name] !== filters[name].normal)
  return is_supported && (flip_horizontally || flip_vertically || zoom !== 1 || chroma_key || is_filtered)
}

const share = (control: number) => Math.min(1, Math.max(0, Number(control) || 0))

/** What the two sliders of the overlay mean for the picture. */
export function getChromaKeyTuning({ similarity, smoothness }: Pick<Effects, 'similarity' | 'smoothness'>) {
  const s = share(similarity)
  const m = share(smoothness)
  return {
    similarity: 0.02 + 0.13 * s,
    smoothness: 0.02 + 0.18 * m,
    spill: 0.05 + 0.2 * m,
    luma_weight: 0.18 + 0.5 * s,
  }
}
