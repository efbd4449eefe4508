import type { SourceMedia } from '#common/records.ts'

export interface Cell {
  /** Empty for an empty cell, `text`, or the type of the media that the cell shows. */
  content_type: string
  content: string
  source_medias: SourceMedia[]
  media_width: null
  [other: string]: unknown
}

export type Table = Cell[][]
export type Direction = -1 | 1

export function emptyCell(): Cell {
  return { content_type: '', content: '', source_medias: [], media_width: null }
}

export const isFilled = ({ content, content_type, source_medias }: Cell) =>
  Boolean(content || content_type || source_medias.length)

export function readCell(stored: unknown): Cell {
  const cell = emptyCell()
  if (typeof stored === 'string') return { ...cell, content: stored }
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return cell
  const known = { ...cell, ...stored }
  return {
    ...known,
    content_type: typeof known.content_type === 'string' ? known.content_type : '',
    content: typeof known.content === 'string' ? known.content : '',
    source_medias: Array.isArray(known.source_medias) ? known.source_medias : [],
  }
}

/** Nobody adds as many one by one, and more would stop the page of everybody who sees them. */
const most_cells = 10_000

/** Reads whatever a table file holds as a complete table: at least one row, every row as long as the longest. */
export function readTable(text: string | undefined): Table {
  const rows = readRows(text).map((row) => (Array.isArray(row) ? row : []))
  const width = rows.reduce((longest, row) => Math.max(longest, row.length), 1)
  if (width * rows.length > most_cells) return [[emptyCell()]]
  return rows.map((row) => Array.from({ length: width }, (_, column) => readCell(row[column])))
}

/**
 * Only the server puts the record of a media beside its name. One that somebody wrote into the text could show an uploaded
 * page as a document, and exported, that would be part of the site on which it lies.
 */
const withoutRecords = (name: string, value: unknown) => (name === '_media' ? undefined : value)

function readRows(text: string | undefined): unknown[] {
  try {
    const stored: unknown = JSON.parse(text ?? '', withoutRecords)
    return Array.isArray(stored) && stored.length > 0 ? stored : [[]]
  } catch {
    return [[]]
  }
}

export function writeTable(table: Table): string {
  return JSON.stringify(table, null, 4)
}

/** The medias that the cells show, each once, in reading order. */
export function mediasOf(table: Table): SourceMedia[] {
  const found = new Map<string, SourceMedia>()
  for (const media of table.flat().flatMap((cell) => cell.source_medias)) {
    if (typeof media !== 'object' || media === null) continue
    const key = mediaKey(media)
    if (!found.has(key)) found.set(key, media)
  }
  return [...found.values()]
}

function mediaKey(media: SourceMedia): string {
  for (const name of ['meta_filename', 'meta_filename_in_project', 'path'] as const)
    if (media[name]) return `${name}:${media[name]}`
  return JSON.stringify(media)
}

/**
 * Each change gives a new table, or nothing when there is nothing to change. A change that names what it changes finds
 * it again in a table that somebody else rearranged meanwhile.
 */
export const changes = {
  addColumn: () => (table: Table) => table.map((row) => [...row, emptyCell()]),
  removeColumn: (seen: Cell[]) => (table: Table) => {
    const column = lastPlaceOf(seen, columnsOf(table))
    return column === -1 ? undefined : table.map((row) => row.toSpliced(column, 1))
  },
  addRow: () => (table: Table) => [...table, Array.from({ length: width(table) }, emptyCell)],
  /** For words whose own row somebody else has taken away. */
  addRowWith: (column: number, content: string) => (table: Table) => {
    const row = Array.from({ length: width(table) }, emptyCell)
    const place = column in row ? column : 0
    return [...table, row.with(place, { ...emptyCell(), content_type: 'text', content })]
  },
  removeRow: (seen: Cell[]) => (table: Table) => {
    const row = lastPlaceOf(seen, table)
    return row === -1 ? undefined : table.toSpliced(row, 1)
  },
  moveColumn: (column: number, by: Direction) => (table: Table) =>
    column + by >= 0 && column + by < width(table)
      ? table.map((row) => swapped(row, column, column + by))
      : undefined,
  /** The first row holds the headings and keeps its place. */
  moveRow: (row: number, by: Direction) => (table: Table) =>
    row > 0 && row + by > 0 && row + by < table.length ? swapped(table, row, row + by) : undefined,
  /** Nothing when somebody else has changed the cell since it was seen, or taken it away. */
  setCell: (row: number, column: number, cell: Cell, seen?: Cell) => (table: Table) => {
    const [r, c] = placeOf(seen, table, [row, column])
    return table[r]?.[c] && table.with(r, table[r].with(c, readCell(cell)))
  },
}

export function columnsOf(table: Table): Cell[][] {
  return Array.from({ length: width(table) }, (_, column) => table.map((row) => row[column] ?? emptyCell()))
}

function lastPlaceOf<T>(seen: T, list: T[]) {
  const text = JSON.stringify(seen)
  return list.findLastIndex((entry) => JSON.stringify(entry) === text)
}

/** Where the cell was seen, or else the one place where a cell like it stands now. */
function placeOf(seen: Cell | undefined, table: Table, [row, column]: [number, number]): [number, number] {
  const text = JSON.stringify(seen)
  if (!seen || JSON.stringify(table[row]?.[column]) === text) return [row, column]
  const alike = table.flatMap((cells, r) =>
    cells.flatMap((cell, c) => (JSON.stringify(cell) === text ? [[r, c] as [number, number]] : [])),
  )
  return alike.length === 1 ? alike[0]! : [-1, -1]
}

function width(table: Table): number {
  return Math.max(1, table.at(-1)?.length ?? 0)
}

function swapped<T>(list: T[], one: number, other: number): T[] {
  return list.with(one, list[other]!).with(other, list[one]!)
}
