/** Fewer on a full page are no text any more. */
const FEWEST_LETTERS = 4

/**
 * All that the browser has moved off a page, whose columns are as wide as itself: they belong to the next one. Nothing
 * begins there with what is `unfit` for any page.
 */
export function findPageEnd(page: HTMLElement, unfit: ReadonlySet<Node>): Range | undefined {
  let overflow = findOverflow(page, unfit)
  if (overflow && !holdsSomething(partBefore(overflow, page))) {
    removeFirstDistances(page)
    overflow = findOverflow(page, unfit)
  }
  if (overflow && lowerPicture(overflow, page)) return findPageEnd(page, unfit)
  if (overflow?.startContainer instanceof Text) {
    const rest = partBefore(overflow, page)
    if (rest.textContent!.trim().length < FEWEST_LETTERS && !rest.querySelector(SEEN))
      throw new Error('The styles of this book leave no room for its text')
  }
  return overflow
}

function findOverflow(page: HTMLElement, unfit: ReadonlySet<Node>): Range | undefined {
  const columns = page.parentElement!
  if (columns.scrollWidth <= columns.clientWidth) return
  // What is too wide for the page reaches beyond its edge, too, but not so far.
  const edge = columns.getBoundingClientRect().right + parseFloat(getComputedStyle(columns).columnGap) / 2
  const isBeyond = ({ left }: DOMRect) => left > edge
  const range = document.createRange()

  function findStart(node: Node): boolean {
    if (!holdsSomething(node) || unfit.has(node)) return false
    if (node instanceof Text) return findLetter(node)
    const boxes = [...(node as Element).getClientRects()]
    const goes_on = (node as HTMLElement).dataset.splitFrom
    if (goes_on || !boxes.length || !boxes.every(isBeyond)) return [...node.childNodes].some(findStart)
    range.setStartBefore(withHeading(node, page))
    return true
  }

  function findLetter(text: Text) {
    const goesBeyond = (length: number) => {
      range.setStart(text, 0)
      range.setEnd(text, length)
      return [...range.getClientRects()].some(isBeyond)
    }
    if (!goesBeyond(text.length)) return false
    let [fits, breaks] = [0, text.length]
    while (breaks - fits > 1) {
      const middle = (fits + breaks) >> 1
      if (goesBeyond(middle)) breaks = middle
      else fits = middle
    }
    if (fits) range.setStart(text, fits)
    else range.setStartBefore(withHeading(text, page))
    return true
  }

  if (![...page.childNodes].some(findStart)) return
  range.setEndAfter(page.lastChild!)
  return range
}

/** Where a page may end instead: not between a heading and what follows it, and not inside an empty frame. */
function withHeading(start: Node, page: HTMLElement): Node {
  let node = start
  for (;;) {
    let previous = node.previousSibling
    while (previous && !holdsSomething(previous)) previous = previous.previousSibling
    const parent = node.parentElement!
    if (previous) {
      if (!(previous instanceof HTMLElement) || previous.dataset.breakAfter !== 'avoid') return node
      node = previous
    } else if (parent === page || parent.dataset.splitFrom) return start
    else node = parent
  }
}

const SEEN = 'img, svg, video, audio, iframe, canvas, hr, input'

const holdsSomething = (node: Node) =>
  node.textContent!.trim() !== '' ||
  (node instanceof Element && node.matches(SEEN)) ||
  (!(node instanceof Text) && (node as Element).querySelector(SEEN) !== null)

function partBefore({ startContainer, startOffset }: Range, page: HTMLElement) {
  const range = document.createRange()
  range.setStart(page, 0)
  range.setEnd(startContainer, startOffset)
  return range.cloneContents()
}

/** Headings would stand alone before a picture that is nearly as high as the page. */
function lowerPicture(overflow: Range, page: HTMLElement) {
  const next = overflow.startContainer.childNodes[overflow.startOffset]
  const picture = next instanceof Element && (next.matches('img') ? next : next.querySelector('img'))
  const headings = [...page.querySelectorAll('[data-break-after="avoid"]')]
  const above = headings.findLast((heading) => !overflow.intersectsNode(heading))
  if (!picture || !above || (picture as HTMLElement).style.maxHeight || picture.closest('.full-page'))
    return false
  const rest = partBefore(overflow, page)
  for (const heading of rest.querySelectorAll('[data-break-after="avoid"]')) heading.remove()
  if (holdsSomething(rest)) return false

  const { top, bottom } = page.parentElement!.getBoundingClientRect()
  // Its caption may have come to yet another page.
  const figure = picture.closest('figure') ?? next
  const height = [...figure.getClientRects()].reduce((sum, part) => sum + part.height, 0)
  const beside = height - picture.getBoundingClientRect().height
  const distance =
    parseFloat(getComputedStyle(above).marginBottom) + parseFloat(getComputedStyle(next).marginTop)
  let room = bottom - above.getBoundingClientRect().bottom - distance - beside
  // Frames around it are whole on each page.
  for (let box = figure.parentElement!; box !== page; box = box.parentElement!) {
    const { paddingTop, paddingBottom, borderTopWidth, borderBottomWidth } = getComputedStyle(box)
    for (const size of [paddingTop, paddingBottom, borderTopWidth, borderBottomWidth])
      room -= parseFloat(size)
  }
  if (room < (bottom - top) / 2) return false
  divideFrames(figure)
  ;(picture as HTMLElement).style.maxHeight = `${Math.floor(room)}px`
  return true
}

/** Browsers would move columns and pictures to the next page, away from their title, to keep them with their frame. */
export function divideFrames(part: Element) {
  const frames = part.closest<HTMLElement>('.chapter')
  for (const frame of [frames, frames?.querySelector<HTMLElement>('.chapterContent')])
    frame?.style.setProperty('box-decoration-break', 'clone')
}

/** A high picture with a margin above it would leave every page empty. */
function removeFirstDistances(page: HTMLElement) {
  for (const property of ['margin-top', 'padding-top'])
    for (let first = page.firstElementChild; first; first = first.firstElementChild)
      (first as HTMLElement).style.setProperty(property, '0', 'important')
}
