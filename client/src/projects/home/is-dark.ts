import { hexToRgb } from '@/core/values/colours.ts'

/** Whether letters on this colour have to be light. Colours are chosen as `#rgb` or `#rrggbb`. */
export function isDark(color: string): boolean {
  const chosen = hexToRgb(color.replace(/^#(.)(.)(.)$/, '#$1$1$2$2$3$3'))
  if (!chosen) return false
  const [red, green, blue] = [chosen.r, chosen.g, chosen.b].map((channel) => {
    const light = channel / 255
    return light <= 0.04045 ? light / 12.92 : ((light + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  // Where black and white letters are read equally well.
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue < 0.179
}
