/*
 * Checks the list steps directly: each is made from ids first, then applied to a list of pages.
 */
import { expect, test } from 'vitest'
import { newPageId, steps } from './page-list.ts'

test('a copied page follows its source, unless somebody else has just removed that', () => {
  const pages = [...'abc'].map((id) => ({ id, page_color: `of ${id}` }))
  const copy = { id: 'n', page_color: 'of b' }
  // The copy keeps the colour of b and goes before c.
  expect(steps.copied('b', 'n')(pages)).toEqual([pages[0], pages[1], copy, pages[2]])
  expect(steps.copied('removed', 'n')(pages)).toBeUndefined()
})

test('new ids have six characters', () => {
  expect(Array.from({ length: 50 }, newPageId).every((id) => /^[\da-z]{6}$/.test(id))).toBe(true)
})
