import { Circle, Fill, Icon, Stroke, Style, Text } from 'ol/style.js'
import { drawPin, PIN_SIZE } from './pin-drawing.ts'
import type { MapPin } from './pin.ts'

export const dark = 'hsl(0, 0%, 15%)'
export const map_font = 'bold 14px/1.2 Fira Mono,sans-serif'

/** Marks a point without covering it. */
export const createRing = (color: string) =>
  new Circle({
    radius: 5,
    stroke: new Stroke({ color, width: 2 }),
    fill: new Fill({ color: 'rgba(255, 255, 255, .5)' }),
  })

/** How far a pin reaches from its place, in pixels: there it can be tapped. */
export interface Reach {
  beside: number
  above: number
  below: number
}

const usual_reach: Reach = { beside: PIN_SIZE / 2, above: PIN_SIZE, below: 0 }
const reaches: Partial<Record<string, Reach>> = {
  media_preview: { beside: 25, above: 50, below: 0 },
}
export function reachOf({ pin_preview, label = '' }: MapPin): Reach {
  // A letter is 8.4 pixels wide.
  if (pin_preview === 'text') return { beside: Math.max(10, label.length * 4.2), above: 24, below: 8 }
  return reaches[pin_preview ?? ''] ?? usual_reach
}

/** Pins that look the same share one style: to make one for each, at each drawing, would freeze a full map. */
export function createPinStyles() {
  const made = new Map<string, Style>()
  return (pin: MapPin) => {
    const { pin_preview = '', color = '', index = '', label = '', first_media_thumb = '' } = pin
    const key = [pin_preview, color, index, label, first_media_thumb].join('\n')
    const style = made.get(key) ?? createStyle(pin)
    made.set(key, style)
    return style
  }
}

function createStyle({ pin_preview, color, index, label, first_media_thumb }: MapPin) {
  if (pin_preview === 'text')
    return new Style({ image: createRing(color ?? dark), text: write(label, color) })
  if (pin_preview === 'media_preview' && first_media_thumb)
    return new Style({
      image: new Icon({ src: first_media_thumb, anchor: [0.5, 1] }),
      text: write(label, color),
    })
  const img = drawPin({ color, number: index })
  return new Style({ image: new Icon({ img, anchor: [0.5, 1], scale: PIN_SIZE / img.width }) })
}

const write = (text = '', color = dark) =>
  text
    ? new Text({
        text,
        font: map_font,
        fill: new Fill({ color }),
        // On photos and streets alike, the words can be read.
        stroke: new Stroke({ color: 'white', width: 3 }),
        textBaseline: 'bottom',
        offsetY: -9,
      })
    : undefined
