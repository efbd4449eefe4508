/** The shares of a row that its tiles take: each above 0, together 1. */
export type Widths = number[]

const NARROWEST = 0.1
/** More tiles stand in several rows. */
export const most_in_row = 1 / NARROWEST
/** Older publications hold shares that were rounded one by one. */
const ROUNDING = 0.005

const sumOf = (widths: Widths) => widths.reduce((sum, width) => sum + width, 0)

/** The stored shares if they make a whole row, else equal ones. */
export function readWidths(stored: (number | undefined)[]): Widths {
  const widths = stored.filter((width) => typeof width === 'number' && width > 0) as Widths
  const sum = sumOf(widths)
  const are_good = widths.length === stored.length && Math.abs(sum - 1) <= ROUNDING + Number.EPSILON
  return are_good ? widths.map((width) => width / sum) : stored.map(() => 1 / stored.length)
}

/** The shares when the edge after a tile stands at a point of the row, counted from 0 to 1. */
export function moveEdge({ widths, tile, to }: { widths: Widths; tile: number; to: number }): Widths {
  const left = widths.slice(0, tile + 1)
  const right = widths.slice(tile + 1)
  const edge = Math.min(Math.max(to, left.length * NARROWEST), 1 - right.length * NARROWEST)
  return [...fit(left, edge), ...fit(right, 1 - edge)]
}

/** Brings tiles to a total width without making any of them too narrow. */
function fit(widths: Widths, total: number): Widths {
  const factor = total / sumOf(widths)
  const held = widths.map((width) => Math.max(width * factor, NARROWEST))
  const excess = sumOf(held) - total
  const spare = sumOf(held) - held.length * NARROWEST
  return spare < 1e-9 ? held : held.map((width) => width - (excess * (width - NARROWEST)) / spare)
}

/** Three decimals that make exactly 1: the widest tile takes what rounding leaves. */
export function roundWidths(widths: Widths): Widths {
  const thousandths = widths.map((width) => Math.round(width * 1000))
  const widest = thousandths.indexOf(Math.max(...thousandths))
  thousandths[widest]! += 1000 - sumOf(thousandths)
  return thousandths.map((part) => part / 1000)
}
