export interface Box {
  left: number
  top: number
  width: number
  height: number
}

export interface Look {
  /** Of a full row of pictures; rows come out a little lower or higher. */
  row_height: number
  gap: number
  /** What stands under each picture. */
  below?: number
  /** One entry takes the whole width. */
  is_list?: boolean
}

/**
 * Places pictures of any proportions (width divided by height) in rows that fill the width, as a photo album does.
 * The last row keeps its natural height.
 */
export function placeInRows(
  proportions: number[],
  width: number,
  { row_height, gap, below = 0, is_list }: Look,
): { boxes: Box[]; height: number } {
  const boxes: Box[] = []
  let top = 0

  if (is_list) {
    for (const _ of proportions) {
      boxes.push({ left: 0, top, width, height: row_height })
      top += row_height + gap
    }
    return { boxes, height: Math.max(0, top - gap) }
  }

  function closeRow(row: number[], height: number) {
    let left = 0
    for (const proportion of row) {
      const own = Math.min(width, proportion * height)
      boxes.push({ left, top, width: own, height: height + below })
      left += own + gap
    }
    top += height + below + gap
  }
  const heightThatFills = (row: number[]) =>
    (width - gap * (row.length - 1)) / row.reduce((sum, proportion) => sum + proportion, 0)

  let row: number[] = []
  for (const proportion of proportions) {
    const longer = [...row, proportion]
    const lower = heightThatFills(longer)
    if (lower > row_height) {
      row = longer
      continue
    }
    // The row is full: with this picture it is lower than wished, without it higher. The nearer one wins.
    const higher = row.length ? heightThatFills(row) : Infinity
    const is_better_without = higher / row_height < row_height / lower
    closeRow(is_better_without ? row : longer, is_better_without ? higher : lower)
    row = is_better_without ? [proportion] : []
  }
  if (row.length) closeRow(row, Math.min(row_height, heightThatFills(row)))
  return { boxes, height: Math.max(0, top - gap) }
}

/** The neighbour of a box in the direction of an arrow key. */
export function neighbour(boxes: Box[], from: number, key: string): number | undefined {
  if (key === 'ArrowLeft') return boxes[from - 1] && from - 1
  if (key === 'ArrowRight') return boxes[from + 1] && from + 1
  const { top, left, width } = boxes[from]!
  const middle = left + width / 2
  const isBeyond = (box: Box) => (key === 'ArrowUp' ? box.top < top : box.top > top)
  const distance = (box: Box) => Math.abs(box.left + box.width / 2 - middle)

  let row_top: number | undefined
  let nearest: number | undefined
  const step = key === 'ArrowUp' ? -1 : 1
  for (let place = from; boxes[place]; place += step) {
    const box = boxes[place]!
    if (!isBeyond(box)) continue
    row_top ??= box.top
    if (box.top !== row_top) break
    if (nearest === undefined || distance(box) < distance(boxes[nearest]!)) nearest = place
  }
  return nearest
}
