import type { Colour } from '@/core/values/colours.ts'

/** The colour under the pointer, in a canvas that is fitted whole into its box; black beside the picture. */
export function pixelAt(canvas: HTMLCanvasElement, { offsetX, offsetY }: MouseEvent): Colour {
  const { clientWidth, clientHeight, width, height } = canvas
  const scale = Math.max(width / clientWidth, height / clientHeight)
  const along = (offset: number, box: number, side: number) =>
    Math.floor(offset * scale + (side - box * scale) / 2)
  const [x, y] = [along(offsetX, clientWidth, width), along(offsetY, clientHeight, height)]
  const [r, g, b] = canvas.getContext('2d')!.getImageData(x, y, 1, 1).data
  return { r: r!, g: g!, b: b! }
}
