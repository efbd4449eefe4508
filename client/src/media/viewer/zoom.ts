export interface Zoom {
  /** The box that shows the image. */
  box: { width: number; height: number }
  /** Where the pointer is in the box; none before it has moved. */
  pointer?: { x: number; y: number }
  window_width: number
  /** Of the image, in pixels. */
  image_width?: number
  /** Height divided by width. */
  ratio?: number
}

/**
 * Where a magnified image lies so that it follows the pointer: each edge of the box shows that edge of the image,
 * a little inside, so that the very corners are easy to see.
 */
export function placeZoomed({ box, pointer, window_width, image_width, ratio }: Zoom) {
  const factor = Math.max(2, image_width && box.width ? image_width / box.width / 2 : 2)
  const width = box.width * factor
  const height = ratio ? width * ratio : undefined
  const margin = window_width * 0.2
  const offset = (at: number, size: number, drawn: number) =>
    size ? -(at / size) * (drawn - size + margin) + margin / 2 : 0
  return {
    width,
    height,
    left: offset(pointer?.x ?? 0, box.width, width),
    top: offset(pointer?.y ?? 0, box.height, height ?? width),
  }
}
