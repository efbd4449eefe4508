/** Millimetres, the longer side first. */
export const print_formats = {
  A0: [1189, 841],
  A1: [841, 594],
  A2: [594, 420],
  A3: [420, 297],
  A4: [297, 210],
  A5: [210, 148],
} as const
export type PrintFormat = keyof typeof print_formats

const DOTS_PER_INCH = 300
const toPixels = (millimetres: number) => Math.round((millimetres * DOTS_PER_INCH) / 25.4)

/** How a map of this size lies on the paper: turned as the map is, as large as it can be, in the middle. */
export function layOut(format: PrintFormat, [width, height]: [number, number]) {
  const [long, short] = print_formats[format]
  const orientation = width <= height ? ('portrait' as const) : ('landscape' as const)
  const paper = orientation === 'portrait' ? { width: short, height: long } : { width: long, height: short }
  const page = { width: toPixels(paper.width), height: toPixels(paper.height) }
  const scale = Math.min(page.width / width, page.height / height)
  const map = { width: width * scale, height: height * scale }
  return {
    orientation,
    /** In millimetres; all else is in pixels. */
    paper,
    page,
    scale,
    map: { ...map, x: (page.width - map.width) / 2, y: (page.height - map.height) / 2 },
  }
}

export type Layout = ReturnType<typeof layOut>
