/**
 * Reads six hex digits as three channels from 0 to 255, and writes such channels back in lower
 * case.
 */
export interface Colour {
  r: number
  g: number
  b: number
}

export function hexToRgb(text: string): Colour | undefined {
  const digits = /^#?([\da-f]{6})$/i.exec(text)?.[1]
  if (!digits) return undefined
  // Two digits make a channel: 'fc4b60' gives 252, 75 and 96.
  const [r, g, b] = [0, 2, 4].map((place) => parseInt(digits.slice(place, place + 2), 16))
  return { r: r!, g: g!, b: b! }
}

/**
 * Channels have to be whole numbers up to 255; padding writes 0 as '00'.
 */
export const rgbToHex = ({ r, g, b }: Colour) =>
  `#${[r, g, b].map((channel) => channel.toString(16).padStart(2, '0')).join('')}`
