/*
 * Builds the OpenLayers styles for a drawing, whether stored or still being sketched. Missing or
 * unreadable values fall back to defaults, and a selected drawing gets two dashed outlines beneath
 * its own line.
 */
import { asArray, isStringColor } from 'ol/color.js'
import { Fill, Stroke, Style, Text } from 'ol/style.js'
import type { Drawing } from '#common/publications.ts'
import { createRing, map_font } from '../pins/pin-styles.ts'

export const default_width = 3
export const default_fill_opacity = 0.2

interface Options {
  /** Of drawings that have none. */
  color?: string
  is_selected?: boolean
  /** Stands beside the pointer that draws. */
  tip?: string
}

export function createShapeStyles(drawing: Partial<Drawing>, { color = '#000', is_selected, tip }: Options) {
  // A width of 0 or one that isn't a number also becomes the default.
  const width = Number(drawing.stroke_width) || default_width
  const zIndex = drawing.z_index || 1
  const outline = (color: string, wider: number, lineDash: number[]) =>
    new Style({ zIndex, stroke: new Stroke({ color, width: width + wider, lineDash }) })

  // Styles of equal zIndex are painted in this order, so the widest comes first: at width 3, grey
  // dashes of 11, white ones of 7, then the line itself.
  return [
    ...(is_selected ? [outline('rgba(128, 128, 128, 0.6)', 8, [10, 5]), outline('white', 4, [8, 4])] : []),
    new Style({
      zIndex,
      fill: new Fill({ color: fillOf(drawing) }),
      stroke: new Stroke({ color: colorOr(color, drawing.stroke_color), width }),
      image: createRing(color),
      text: tip ? writeTip(tip) : undefined,
    }),
  ]
}

function fillOf({ fill_color, fill_opacity = default_fill_opacity }: Partial<Drawing>) {
  // Returned before the opacity is applied, which would otherwise make it a visible colour.
  if (fill_color === 'transparent') return 'transparent'
  const [red, green, blue] = asArray(colorOr('white', fill_color))
  // Any alpha within the colour is dropped; fill_opacity alone decides, and 0 is kept because only
  // undefined takes the default.
  return [red!, green!, blue!, fill_opacity]
}

/** One colour that nobody can read would keep all drawings from being shown. */
const colorOr = (usual: string, wanted?: string) => (wanted && isStringColor(wanted) ? wanted : usual)

const writeTip = (text: string) =>
  new Text({
    text,
    font: map_font,
    fill: new Fill({ color: 'black' }),
    backgroundFill: new Fill({ color: 'rgba(255, 255, 255, .85)' }),
    padding: [2, 2, 2, 2],
    textAlign: 'left',
    offsetX: 15,
  })
