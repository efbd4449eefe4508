import { isFilled, type Cell } from './table.ts'

/** A row or column with an identity that lasts while the table changes. */
export interface Line {
  id: number
  mark: string
}

let last_id = 0

/**
 * Recognises the rows or columns of a changed table, so that whoever is writing in a cell stays with it when somebody
 * else moves it. A line is known by what its cells hold, in any order; a line that changed, by its place.
 */
export function followLines(before: Line[], cells: Cell[][]): Line[] {
  const marks = cells.map(markOf)
  const left = new Set(before)
  const take = (line: Line | undefined) => (line && left.delete(line) ? line : undefined)

  const unmoved = marks.map((mark, place) => take(before[place]?.mark === mark ? before[place] : undefined))
  const moved = marks.map(
    (mark, place) => unmoved[place] ?? take([...left].find((line) => line.mark === mark)),
  )
  const changed = marks.map((_mark, place) => moved[place] ?? take(before[place]))
  const rest = before.length === cells.length ? [...left] : []
  return marks.map((mark, place) => ({ id: (changed[place] ?? rest.shift())?.id ?? ++last_id, mark }))
}

function markOf(cells: Cell[]) {
  return JSON.stringify(
    cells
      .filter(isFilled)
      .map((cell) => JSON.stringify(cell))
      .sort(),
  )
}
