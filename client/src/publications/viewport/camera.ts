import { within } from '@/core/values/lists.ts'

export interface Point {
  x: number
  y: number
}

/** What a frame shows of its canvas: the content's point in its top left corner, and the scale. */
export interface Camera extends Point {
  zoom: number
}

const LEAST_ZOOM = 0.1
const MOST_ZOOM = 50

/** Moves the canvas by pixels of the screen. */
export const panBy = ({ x, y, zoom }: Camera, by: Point): Camera => ({
  x: x - by.x / zoom,
  y: y - by.y / zoom,
  zoom,
})

/** How much of the content stays in sight, as a share of the frame: one swipe would lose it for good. */
const KEPT_IN_SIGHT = 0.3

/** The nearest place from which some of the content is seen. */
export function keepInSight(
  { x, y, zoom }: Camera,
  frame: { width: number; height: number },
  content: { width: number; height: number },
): Camera {
  const along = (start: number, seen: number, length: number) => {
    const kept = Math.min(KEPT_IN_SIGHT * seen, length)
    return within(kept - seen, start, length - kept)
  }
  return {
    x: along(x, frame.width / zoom, content.width),
    y: along(y, frame.height / zoom, content.height),
    zoom,
  }
}

/** Changes the scale and leaves the content at that pixel of the frame where it is. */
export function zoomAbout(camera: Camera, { x, y }: Point, wanted: number): Camera {
  const zoom = within(LEAST_ZOOM, wanted, MOST_ZOOM)
  return { x: camera.x + x / camera.zoom - x / zoom, y: camera.y + y / camera.zoom - y / zoom, zoom }
}

/** One step of a wheel: a notch of a mouse tells a hundred, the pinch on a trackpad a few. */
export const zoomAfterWheel = (zoom: number, distance: number) => zoom * (1 - within(-10, distance, 10) / 100)
