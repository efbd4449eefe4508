/** A speech bubble in a square of 100; its tip points at the place. */
const outline =
  'M21.47 5H78.43A7.43 7.43 0 0 1 85.86 12.43V69.49A7.43 7.43 0 0 1 78.43 76.92H66.44L49.94 95L33.44 76.92' +
  'H21.47A7.43 7.43 0 0 1 14.04 69.49V12.43A7.43 7.43 0 0 1 21.47 5Z'
export const default_pin_color = '#fc4b60'
export const PIN_SIZE = 30

const font = 'Fira Mono, monospace'
/** Long numbers stay within the pin. */
const letterSize = (text: string) => Math.min(48, 105 / text.length)

/** The pin as an address for `<img>`. */
export function pinImage({ color = default_pin_color, number }: { color?: string; number?: number }) {
  const text = String(number ?? '')
  const letters =
    text &&
    `<text x="50" y="43" dy=".35em" text-anchor="middle" font-family="${font}" font-weight="500" font-size="${letterSize(text)}">${text}</text>`
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" width="${PIN_SIZE}" height="${PIN_SIZE}" viewBox="0 0 100 100">` +
    `<path d="${outline}" fill="${color.replace(/[^#\w(),.% -]/g, '')}" stroke="#000" stroke-width="4"/>${letters}</svg>`
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}

/**
 * The same for the map. Thousands of pins with numbers of their own are drawn much faster from small canvases than from
 * pictures that have to be decoded.
 */
export function drawPin({ color = default_pin_color, number }: { color?: string; number?: number }) {
  const canvas = document.createElement('canvas')
  const side = PIN_SIZE * Math.ceil(devicePixelRatio)
  Object.assign(canvas, { width: side, height: side })
  const context = canvas.getContext('2d')!
  context.scale(side / 100, side / 100)
  const shape = new Path2D(outline)
  context.fillStyle = color
  context.fill(shape)
  context.lineWidth = 4
  context.stroke(shape)
  const text = String(number ?? '')
  context.fillStyle = '#000'
  context.font = `500 ${letterSize(text || '1')}px ${font}`
  context.textAlign = 'center'
  context.textBaseline = 'middle'
  context.fillText(text, 50, 43)
  return canvas
}
