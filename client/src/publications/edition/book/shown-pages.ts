/** The pages that the address asks for, such as `4` or `3-5`; nothing when it asks for all. */
export function readPagesToShow(asked: unknown): { start: number; end: number } | undefined {
  if (typeof asked !== 'string') return undefined
  const [first = '', last = first] = asked.split('-')
  const [start, end] = [Number(first), Number(last)]
  const is_one = !asked.includes('-')
  return is_one && !start ? undefined : { start, end }
}

/** Takes the other pages out of the book; those that stay keep their numbers. */
export function showOnlyPages(box: HTMLElement, asked: unknown) {
  const range = readPagesToShow(asked)
  if (!range) return
  const pages = [...box.querySelectorAll<HTMLElement>('.pagedjs_page')]
  const { start, end } = range
  // Pages that aren't there don't count.
  box.querySelector<HTMLElement>('.pagedjs_pages')!.style.counterReset =
    `page ${start - 1} pages ${pages.length}`
  for (const [place, page] of pages.entries())
    if (!(place + 1 >= start && place + 1 <= end)) page.style.display = 'none'
}
