import { readPageRanges } from '#common/page-ranges.ts'

/** Takes out of the book what the address doesn't ask for, with `4` or `1-3, 6`; the others keep their numbers. */
export function showOnlyPages(box: HTMLElement, asked: unknown) {
  const ranges = readPageRanges(String(asked ?? ''))
  if (!ranges) return
  for (const [place, page] of box.querySelectorAll<HTMLElement>('.pagedjs_page').entries()) {
    const number = place + 1
    const range = ranges.find(([first, last]) => first <= number && number <= last)
    if (!range) page.style.display = 'none'
    // Those that aren't there don't count.
    else if (range[0] === number) page.style.setProperty('counter-set', `page ${number}`)
  }
}
