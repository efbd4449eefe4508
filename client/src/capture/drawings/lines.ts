/** A point of the grid, and how light the picture is there, from 0 to 255. */
export interface Sample {
  x: number
  y: number
  b: number
}

export interface LinesSettings {
  /** Degrees. */
  angle: number
  boost_brightness: number
  boost_contrast: number
  /** Strokes for each pixel of the frame, in both directions. */
  density: number
}

/** Where a stroke lies, and how long it is. All have the same angle. */
export interface Stroke {
  x: number
  y: number
  length: number
}

const LONGEST = 20

/** Reads a picture at the points of a grid. */
export function sample({ data, width, height }: ImageData, density: number): Sample[] {
  const columns = Math.round(width * density)
  const rows = Math.round(height * density)
  const samples: Sample[] = []
  for (let x = 0; x <= columns; x++)
    for (let y = 0; y <= rows; y++) {
      const column = Math.min(Math.floor((width / columns) * x), width - 1)
      const row = Math.min(Math.floor((height / rows) * y), height - 1)
      const [red, green, blue] = data.subarray(4 * (row * width + column))
      samples.push({ x, y, b: Math.floor((3 * red! + 4 * green! + blue!) / 8) })
    }
  return samples
}

/** Dark places get long strokes. */
export function strokesOf(
  samples: Sample[],
  { width, height }: { width: number; height: number },
  { boost_brightness, boost_contrast, density }: LinesSettings,
): Stroke[] {
  const margin = 1 / (2 * density)
  const place = (point: number, side: number) => (point / (side * density)) * (side - 2 * margin) + margin
  return samples.flatMap(({ x, y, b }) => {
    const value = b * boost_brightness * (boost_contrast + 1) - 128 * boost_contrast
    const length = 10 - (10 * value) / 234
    return length > LONGEST ? [] : [{ x: place(x, width), y: place(y, height), length }]
  })
}

/** The drawing as a file. */
export function linesToSVG(
  strokes: Stroke[],
  { width, height }: { width: number; height: number },
  angle: number,
) {
  const lines = strokes.map(
    ({ x, y, length }) =>
      `<line x1="${-length / 2}" y1="0" x2="${length / 2}" y2="0" transform="translate(${x}, ${y}) rotate(${angle} 0 0)"/>`,
  )
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" stroke-linecap="round" stroke="#000" stroke-width="1">` +
    `<rect x="0" y="0" width="100%" height="100%" fill="#ffffff" stroke="#ff0000"/>${lines.join('')}</svg>`
  )
}

/** The same drawing on the screen: some thousand strokes are much for a page, and little for a canvas. */
export function drawLines(
  canvas: HTMLCanvasElement,
  strokes: Stroke[],
  { width, height }: { width: number; height: number },
  angle: number,
) {
  const scale = 3
  Object.assign(canvas, { width: width * scale, height: height * scale })
  const context = canvas.getContext('2d')!
  context.scale(scale, scale)
  context.fillStyle = 'white'
  context.fillRect(0, 0, width, height)
  context.strokeStyle = 'red'
  context.strokeRect(0, 0, width, height)
  context.strokeStyle = 'black'
  context.lineCap = 'round'
  const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
  for (const { x, y, length } of strokes) {
    const [dx, dy] = [(cos * length) / 2, (sin * length) / 2]
    // thousands of strokes in one path take a browser eight times as long, and the page stands still
    context.beginPath()
    context.moveTo(x - dx, y - dy)
    context.lineTo(x + dx, y + dy)
    context.stroke()
  }
}
