/*
 * Checks how stored text becomes a complete table, how changes make new tables from it, and how
 * its medias are listed. Tables are mostly built by `readTable` from short texts and compared by
 * content alone, through `shown`.
 */
import { describe, expect, it } from 'vitest'
import type { SourceMedia } from '#common/records.ts'
import {
  changes,
  columnsOf,
  emptyCell,
  mediasOf,
  readCell,
  readTable,
  writeTable,
  type Cell,
  type Table,
} from './table.ts'

const texts = (...rows: string[][]) => JSON.stringify(rows)
const shown = (table: Table | undefined) => table?.map((row) => row.map((cell) => cell.content))

describe('reading a stored table', () => {
  // Some of these fail to parse, some are no list or an empty one, and `[7]` has a row that is no
  // list. Each ends as one row of width 1.
  it.each([undefined, '', '[]', '{}', 'no table', 'null', '3', '[[]]', '[7]'])(
    'shows one empty cell for %j',
    (stored) => expect(readTable(stored)).toEqual([[emptyCell()]]),
  )

  // The longest row sets the width for all: 5000 columns times 5001 rows make 25,005,000 cells,
  // far above the limit of 10,000, though the text itself is short.
  it('shows one for a table that would stop the page', () =>
    expect(readTable(JSON.stringify([Array(5000).fill(0), ...Array(5000).fill([])]))).toEqual([
      [emptyCell()],
    ]))

  it('completes short rows and repairs odd cells', () => {
    // The second row has three entries, so the first is filled up to three.
    const stored = JSON.stringify([['plain'], [null, 4, { content: 5, source_medias: 'x', extra: 'kept' }]])
    expect(readTable(stored)).toEqual([
      [{ ...emptyCell(), content: 'plain' }, emptyCell(), emptyCell()],
      [emptyCell(), emptyCell(), { ...emptyCell(), extra: 'kept' }],
    ])
  })

  it('takes no record of a media from the text', () => {
    const page = { $type: 'pdf', $media_filename: 'page.html' }
    const stored = [[{ content_type: 'pdf', source_medias: [{ _media: page, meta_filename: 'a.meta.txt' }] }]]
    const [[cell]] = readTable(JSON.stringify(stored)) as [[Cell]]
    expect(cell.source_medias).toEqual([{ meta_filename: 'a.meta.txt' }])
  })

  it('writes the known fields first and keeps the others', () => {
    const cell = readCell({ later: 1, content: 'a', content_type: 'text' })
    expect(writeTable([[cell]])).toBe(JSON.stringify([[{ ...emptyCell(), ...cell }]], null, 4))
    // The order comes from spreading the stored cell over an empty one: known keys keep their
    // place, and `later` follows.
    expect(Object.keys(cell)).toEqual(['content_type', 'content', 'source_medias', 'media_width', 'later'])
  })
})

describe('changing a table', () => {
  const table = readTable(texts(['a', 'b'], ['c', 'd'], ['e', 'f']))

  it.each([
    ['addColumn', changes.addColumn(), [['a', 'b', ''], ['c', 'd', ''], ['e', 'f', '']]], // prettier-ignore
    ['removeColumn', changes.removeColumn(columnsOf(table)[1]!), [['a'], ['c'], ['e']]],
    ['addRow', changes.addRow(), [['a', 'b'], ['c', 'd'], ['e', 'f'], ['', '']]], // prettier-ignore
    ['removeRow', changes.removeRow(table[2]!), [['a', 'b'], ['c', 'd']]], // prettier-ignore
    ['moveColumn', changes.moveColumn(0, 1), [['b', 'a'], ['d', 'c'], ['f', 'e']]], // prettier-ignore
    ['moveRow', changes.moveRow(2, -1), [['a', 'b'], ['e', 'f'], ['c', 'd']]], // prettier-ignore
    ['setCell', changes.setCell(0, 1, readCell('B')), [['a', 'B'], ['c', 'd'], ['e', 'f']]], // prettier-ignore
  ])('%s', (_name, change, expected) => {
    expect(shown(change(table)!)).toEqual(expected)
    // All cases share one table, so a change that wrote into it would also spoil the next ones.
    expect(shown(table)).toEqual([['a', 'b'], ['c', 'd'], ['e', 'f']]) // prettier-ignore
  })

  // `moveRow(1, -1)` would put a row in the place of the headings, and `moveRow(0, 1)` would move
  // them away.
  it('never moves the headings, nor anything over the edge', () => {
    const impossible = [
      changes.moveRow(1, -1),
      changes.moveRow(0, 1),
      changes.moveRow(2, 1),
      changes.moveColumn(0, -1),
      changes.moveColumn(1, 1),
      changes.setCell(5, 0, emptyCell()),
    ]
    for (const change of impossible) expect(change(table)).toBeUndefined()
  })

  it('finds what it was meant for after somebody else changed the table', () => {
    const moved = changes.moveRow(2, -1)(table)!
    const [, row, last] = table
    // `c` was seen at row 1, where `e` stands now. The only cell like it is at row 2, so `C` is
    // written there.
    expect(shown(changes.setCell(1, 0, readCell('C'), row![0])(moved))).toEqual([['a', 'b'], ['e', 'f'], ['C', 'd']]) // prettier-ignore
    expect(shown(changes.removeRow(last!)(moved))).toEqual([['a', 'b'], ['c', 'd']]) // prettier-ignore
    const written = changes.setCell(2, 1, readCell('news'))(table)!
    // The row now holds `news` and equals nothing that was seen, so it isn't removed along with
    // somebody's new words.
    expect(changes.removeRow(last!)(written)).toBeUndefined()
  })

  it('comes back to one cell once everything was removed', () => {
    const one = readTable(texts(['a']))
    expect(writeTable(changes.removeRow(one[0]!)(one)!)).toBe('[]')
    // Without its only column the table is `[[]]`, which `readTable` widens to one cell.
    expect(readTable(writeTable(changes.removeColumn(columnsOf(one)[0]!)(one)!))).toEqual([[emptyCell()]])
  })
})

it('lists every media once, in reading order', () => {
  const photo = { meta_filename_in_project: 'photo.jpg.meta.txt' }
  const text = { meta_filename: 'text.txt.meta.txt', option: 1 }
  const cell = (...source_medias: SourceMedia[]) => ({ ...emptyCell(), source_medias })
  const table = [
    [cell(text), cell(photo)],
    [cell({ ...photo, other: true }), cell({ ...text, option: 2 }, null as never, { path: 'p' })],
  ]
  // The name alone decides what counts as the same, so `option: 2` and `other` make no new entry
  // and the first one found stays. The `null` is passed over.
  expect(mediasOf(table)).toEqual([text, photo, { path: 'p' }])
})
