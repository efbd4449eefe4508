import type { InjectionKey } from 'vue'
import type { ModuleRecord } from '#common/publications.ts'
import type { Geometry } from '../ddr/geometry.ts'
import { toPixels } from '../units.ts'

const WITHOUT_SIZE = 300

/** The scale of the page around a module. As a property, each change of it would draw all modules anew. */
export const page_zoom_key = Symbol('page zoom') as InjectionKey<() => number>

/** Where a module lies on its page, in pixels. */
export function geometryOf(module: ModuleRecord, magnification: number): Geometry {
  const length = (stored: unknown, otherwise: number) =>
    typeof stored === 'number' ? toPixels(stored, magnification) : otherwise
  return {
    x: length(module.x, 0),
    y: length(module.y, 0),
    width: length(module.width, WITHOUT_SIZE),
    height: length(module.height, WITHOUT_SIZE),
    rotation: typeof module.rotation === 'number' ? module.rotation : 0,
  }
}

/** In pixels: as far as the slider goes. A page with far wider ones takes minutes to draw. */
const most_blur = 40

/** What a module's frame, or the lines of its shape, take from it. */
export function lookOf(module: ModuleRecord, magnification: number) {
  const pixels = (length?: number) => `${toPixels(length, magnification)}px`
  const { drop_shadow, blur } = module
  const filters = [
    drop_shadow && `drop-shadow(0 4px 20px rgb(0 0 0 / ${drop_shadow}))`,
    blur && `blur(${Math.min(toPixels(blur, magnification), most_blur)}px)`,
  ].filter(Boolean)
  return {
    '--inner-space': pixels(module.margins),
    '--opacity': module.opacity || 1,
    '--corners': pixels(module.border_radius),
    // Paper keeps sharp letters only where there is no filter at all.
    '--filter': filters.join(' ') || 'none',
    '--background': module.background_color || 'transparent',
    '--outline-color': module.outline_color || 'black',
    '--outline-width': pixels(module.outline_width),
  }
}

/** Shapes are drawn in a square that is stretched: in percent of both sides. */
export function shapeCorners({ border_radius }: ModuleRecord, magnification: number, size: Geometry) {
  if (!border_radius) return undefined
  const pixels = toPixels(border_radius, magnification)
  return { x: (100 * pixels) / size.width, y: (100 * pixels) / size.height }
}
