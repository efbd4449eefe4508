import { expect, it } from 'vitest'
import { showOnlyPages } from './shown-pages.ts'

it('leaves the pages that somebody lists', () => {
  const pagesFor = (asked: unknown) => {
    const box = document.createElement('div')
    box.innerHTML = '<i class="pagedjs_page"></i>'.repeat(7)
    showOnlyPages(box, asked)
    const pages = [...box.querySelectorAll<HTMLElement>('.pagedjs_page')]
    return pages.flatMap(({ style }, place) => (style.display === 'none' ? [] : place + 1))
  }
  expect(pagesFor('2, 4-6')).toEqual([2, 4, 5, 6])
  expect(pagesFor('3')).toEqual([3])
  expect(pagesFor(undefined)).toHaveLength(7)
})
