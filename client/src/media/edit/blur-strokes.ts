import { makeCanvas } from './pixel-filters.ts'

export type PaintMode = 'blur' | 'erase'

/** What one movement of the brush painted. All lengths are parts of the picture's width, so that it fits any size. */
export interface Stroke {
  mode: PaintMode
  brush: number
  points: { x: number; y: number }[]
}

/** Strokes go on beyond the border of the picture; otherwise their soft edges would lie within it. */
const MARGIN = 100
/** Far enough that a shape itself can't be seen, only its shadow. */
const ASIDE = 10_000

/** Shows, where strokes lie, another picture than the one below. All sizes are in pixels of the canvas. */
export function createCover(canvas: HTMLCanvasElement, hidden: HTMLCanvasElement, feather: number) {
  const { width, height } = hidden
  Object.assign(canvas, { width, height })
  const context = canvas.getContext('2d')!
  const painted = makeCanvas(width + 2 * MARGIN, height + 2 * MARGIN)
  const paint = painted.getContext('2d')!
  Object.assign(paint, { lineCap: 'round', lineJoin: 'round' })
  const soft = Math.max(1, feather)

  /** What changed since it was last shown: large pictures must not slow the brush down. */
  let changed = { left: width, top: height, right: 0, bottom: 0 }

  function noteChange(x: number, y: number, reach: number) {
    const { left, top, right, bottom } = changed
    changed = {
      left: Math.min(left, Math.floor(x - reach)),
      top: Math.min(top, Math.floor(y - reach)),
      right: Math.max(right, Math.ceil(x + reach)),
      bottom: Math.max(bottom, Math.ceil(y + reach)),
    }
  }

  return {
    /** Adds a stroke, or what came to it since the point of that number. */
    add({ mode, brush, points }: Stroke, from = 0) {
      paint.globalCompositeOperation = mode === 'blur' ? 'source-over' : 'destination-out'
      // Soft edges lie outside of what was painted, which is hidden wholly.
      paint.lineWidth = brush * width + (mode === 'blur' ? 2 * soft : 0)
      paint.beginPath()
      for (const point of [points[from]!, ...points.slice(from)]) {
        const [x, y] = [point.x * width, point.y * width]
        paint.lineTo(MARGIN + x, MARGIN + y)
        noteChange(x, y, paint.lineWidth / 2 + 2 * soft)
      }
      paint.stroke()
    },

    show() {
      const { left, top, right, bottom } = changed
      const area = [left, top, right - left, bottom - top] as const
      if (area[2] <= 0 || area[3] <= 0) return
      changed = { left: width, top: height, right: 0, bottom: 0 }

      context.save()
      context.beginPath()
      context.rect(...area)
      context.clip()
      context.clearRect(...area)
      // Not every browser has filters for canvases, but all can blur a shadow.
      Object.assign(context, { shadowColor: 'black', shadowBlur: (2 * soft) / 3, shadowOffsetX: ASIDE })
      const [x, y, w, h] = [left - 2 * soft, top - 2 * soft, area[2] + 4 * soft, area[3] + 4 * soft]
      context.drawImage(painted, x + MARGIN, y + MARGIN, w, h, x - ASIDE, y, w, h)
      context.shadowColor = 'transparent'
      context.globalCompositeOperation = 'source-in'
      context.drawImage(hidden, 0, 0)
      context.restore()
    },
  }
}
