/*
 * Loads drawings with missing and unusual ids into a real layer, and counts the features that come
 * out.
 */
import { expect, test } from 'vitest'
import type { Drawing } from '#common/publications.ts'
import { spaceOf } from '../ground/space.ts'
import { createShapeLayer } from './createShapeLayer.ts'

test('a map shows all drawings, also those without an id and those with an odd one', () => {
  // In a plain object 'constructor' and '__proto__' would seem taken already; the two without an
  // id must not merge either.
  const coords = [[2, 45], [3, 46]] as [number, number][] // prettier-ignore
  const drawings = [undefined, undefined, 'constructor', '__proto__', 'a'].map((id): Drawing => ({
    type: 'LineString',
    id,
    coords,
  }))
  const { load, source } = createShapeLayer()
  load(drawings, spaceOf('OSM'), () => false)
  expect(source.getFeatures()).toHaveLength(drawings.length)
})
