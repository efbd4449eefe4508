/*
 * Checks which modules of a view become pins, and how these are numbered, labelled, coloured and
 * joined. The helper `pins` makes a view from a few fields and passes the pins it finds on to
 * `linesOf`, as the map does.
 */
import { expect, test } from 'vitest'
import type { SectionRecord } from '#common/publications.ts'
import { linesOf, pinsOf } from './view-contents.ts'

const $path = 'spaces/a/projects/b/publications/map'
const module = (name: string, fields: object) => ({ $path: `${$path}/${name}`, ...fields })
/**
 * `lost` has no coordinates, and 400 and 200 are pixels outside the range of degrees. The view
 * also lists `away`, which has no record here at all.
 */
const $files = [
  module('lost', { location: {} }),
  module('on a picture', { location: { longitude: 400, latitude: 200 } }),
  module('mill', { location: { longitude: 0, latitude: 48 }, pin_name: 'Mill' }),
  module('bridge', { location: { longitude: '2', latitude: 49 } }),
]
const pins = (fields: Partial<SectionRecord>) => {
  const view = {
    $path: `${$path}/view`,
    modules_list: ['lost', 'on a picture', 'mill', 'away', 'bridge'],
    ...fields,
  }
  const found = pinsOf({ $path, $files }, view)
  return { found, lines: linesOf(found, view) }
}

test('modules with a place are numbered in their order; a line joins them', () => {
  const { found, lines } = pins({ link_pins: true, section_color: 'blue' })
  // `mill` is third in the view's list but gets number 1, since only modules with a place are
  // counted.
  expect(found.map(({ path, index, label }) => [path.split('/').at(-1), index, label])).toEqual([
    ['mill', 1, '1 • Mill'],
    ['bridge', 2, '2'],
  ])
  // The longitude stored as the text '2' has become a number.
  expect(lines).toEqual([{ color: 'blue', coordinates: [[0, 48], [2, 49]] }]) // prettier-ignore
})

test('without a line, only names are written beside them', () => {
  const { found, lines } = pins({})
  expect(found.map(({ label, color }) => [label, color])).toEqual([
    ['Mill', '#fc4b60'],
    ['', '#fc4b60'],
  ])
  expect(lines).toEqual([])
})
