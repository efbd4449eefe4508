import type { ChapterRecord, GridArea } from '#common/publications.ts'
import { within } from '@/core/values/lists.ts'

/** How many columns and rows a grid has. */
export interface GridSize {
  columns: number
  rows: number
}

export interface Cell {
  column: number
  row: number
}

/** Columns, or rows. Each cell is a button where people arrange a grid: with millions, nobody could open it. */
export const most_lines = 12

export const gridSizeOf = ({ column_count, row_count }: ChapterRecord): GridSize => ({
  columns: within(1, Number(column_count) || 6, most_lines),
  rows: within(1, Number(row_count) || 6, most_lines),
})

/** `A2` is the third area through which the text of `A` runs. */
export function readAreaId(id: string) {
  const [, letter, digits] = /^([A-Z]+)(\d*)$/.exec(id) ?? []
  return letter ? { letter, chain_index: Number(digits) } : { letter: id, chain_index: 0 }
}

export const letterOf = ({ id }: GridArea) => readAreaId(id).letter

/** The areas that share a letter, in the order in which a text runs through them. */
export const chainOf = (letter: string, areas: readonly GridArea[]) =>
  areas
    .filter((area) => letterOf(area) === letter)
    .sort((one, other) => readAreaId(one.id).chain_index - readAreaId(other.id).chain_index)

/** Where an area stands on a grid that may have been made smaller since. */
export function clampAreaToBounds(area: GridArea, { columns, rows }: GridSize): GridArea {
  const [column_start, column_end] = clampLines(area.column_start, area.column_end, columns)
  const [row_start, row_end] = clampLines(area.row_start, area.row_end, rows)
  return { ...area, column_start, column_end, row_start, row_end }
}

function clampLines(stored_start: unknown, stored_end: unknown, count: number) {
  const span = Number(stored_end) - Number(stored_start) || 1
  const start = within(1, Number(stored_start) || 1, count)
  return [start, Math.max(Math.min(start + span, count + 1), start + 1)] as const
}

export const isCellOccupied = ({ column, row }: Cell, areas: readonly GridArea[]) =>
  areas.some(
    (area) =>
      area.column_start <= column && column < area.column_end && area.row_start <= row && row < area.row_end,
  )

/** Pushes an area by so many columns and rows; it keeps its size and stays on the grid. */
export function moveArea(area: GridArea, by: Cell, { columns, rows }: GridSize) {
  const column_span = area.column_end - area.column_start
  const row_span = area.row_end - area.row_start
  const column_start = within(1, area.column_start + by.column, columns - column_span + 1)
  const row_start = within(1, area.row_start + by.row, rows - row_span + 1)
  return {
    column_start,
    column_end: column_start + column_span,
    row_start,
    row_end: row_start + row_span,
  }
}

/** Pulls an area's lower right corner; one cell is left at least. */
export const resizeArea = (area: GridArea, by: Cell, { columns, rows }: GridSize) => ({
  column_end: within(area.column_start + 1, area.column_end + by.column, columns + 1),
  row_end: within(area.row_start + 1, area.row_end + by.row, rows + 1),
})

const LETTERS = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ']

export const generateNextLetterId = (areas: readonly GridArea[]) =>
  LETTERS.find((letter) => !areas.some(({ id }) => id === letter))

/** Adds an area of one cell, which goes on with the text of the given letter or begins one of its own. */
export const addAreaAtCell =
  ({ column, row }: Cell, continued?: string) =>
  (areas: readonly GridArea[]): readonly GridArea[] | undefined => {
    const last = continued && chainOf(continued, areas).at(-1)
    const id = continued
      ? `${continued}${last ? readAreaId(last.id).chain_index + 1 : 1}`
      : generateNextLetterId(areas)
    if (!id) return undefined
    const lines = { column_start: column, column_end: column + 1, row_start: row, row_end: row + 1 }
    return [...areas, { id, ...lines }]
  }

/** Curves that lead from each area of a chain to the next, in cells of the grid. */
export const generateLinkPaths = (chain: readonly GridArea[]) =>
  chain.slice(1).map((to, index) => {
    const from = chain[index]!
    const exit = { x: from.column_end - 1, y: (from.row_start + from.row_end) / 2 - 1 }
    const entry = { x: to.column_start - 1, y: (to.row_start + to.row_end) / 2 - 1 }
    const bend = Math.min(Math.abs(entry.x - exit.x) / 2, 0.5)
    return `M ${exit.x} ${exit.y} C ${exit.x + bend} ${exit.y}, ${entry.x - bend} ${entry.y}, ${entry.x} ${entry.y}`
  })
