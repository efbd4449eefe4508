/** Whether letters on this colour have to be light. Colours are chosen as `#rgb` or `#rrggbb`. */
export function isDark(color: string): boolean {
  const digits = /^#([\da-f]{3}|[\da-f]{6})$/i.exec(color)?.[1]
  if (!digits) return false
  const long = digits.length === 3 ? [...digits].map((digit) => digit + digit).join('') : digits
  const [red, green, blue] = [0, 2, 4].map((place) => {
    const light = parseInt(long.slice(place, place + 2), 16) / 255
    return light <= 0.04045 ? light / 12.92 : ((light + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  // Where black and white letters are read equally well.
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue < 0.179
}
