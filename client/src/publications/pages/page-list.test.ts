import { expect, test } from 'vitest'
import { changePage, duplicatePage, insertPage, movePage, newPageId, removePage } from './page-list.ts'

const pages = [...'abcd'].map((id) => ({ id, page_color: `of ${id}` }))
const order = (list?: readonly { id: string }[]) => list?.map(({ id }) => id).join('')

test('pages are found by their id, wherever somebody else has moved them', () => {
  expect(order(insertPage({ id: 'n' }, 'c')(pages))).toBe('abncd')
  expect(order(insertPage({ id: 'n' })(pages))).toBe('abcdn')
  expect(order(insertPage({ id: 'n' }, 'removed')(pages))).toBe('abcdn')
  expect(order(movePage('a', 'd')(pages))).toBe('bcad')
  expect(order(movePage('a')(pages))).toBe('bcda')
  expect(order(removePage('b')(pages))).toBe('acd')
  expect(duplicatePage('b', 'n')(pages)?.slice(1, 3)).toEqual([pages[1], { id: 'n', page_color: 'of b' }])
  expect(changePage('b', { hide_pagination: true })(pages)?.[1]).toEqual({
    id: 'b',
    page_color: 'of b',
    hide_pagination: true,
  })
  const steps = [
    duplicatePage('removed', 'n'),
    removePage('removed'),
    movePage('removed'),
    changePage('removed', {}),
  ]
  expect(steps.map((step) => step(pages))).toEqual([undefined, undefined, undefined, undefined])
})

test('new ids have six characters', () => {
  expect(Array.from({ length: 50 }, newPageId).every((id) => /^[\da-z]{6}$/.test(id))).toBe(true)
})
