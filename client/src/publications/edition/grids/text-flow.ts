/** Lets a text run on from cell to cell, on pages that are laid out already. */

/** In pixels: less is no overflow. */
const TOLERANCE = 2

/** Where the rest of a text begins: at a character, or before an element. */
interface Cut {
  node: Node
  offset: number
}

/** Runs the text of each chain through its cells. A chain ends with its page. */
export function handleAllChains(book: HTMLElement) {
  for (const page of book.querySelectorAll('.pagedjs_page')) {
    const cells = [...page.querySelectorAll<HTMLElement>('.grid-cell[data-grid-area-is-chain-index]')]
    for (const letter of new Set(cells.map((cell) => cell.dataset.gridAreaId)))
      processChain(cells.filter((cell) => cell.dataset.gridAreaId === letter))
  }
}

const chainIndex = (cell: HTMLElement) => Number(cell.dataset.gridAreaIsChainIndex)

function processChain(chain: HTMLElement[]) {
  const cells = chain.toSorted((one, other) => chainIndex(one) - chainIndex(other))
  for (const [place, cell] of cells.entries()) {
    const next = cells[place + 1]
    if (next && checkCellOverflow(cell)) moveOverflowToNextCell(cell, cells.slice(place + 1))
    if (checkCellOverflow(cell)) showOverflowWarning(cell, next ? 'Text Overflow (Blocker)' : 'Text Overflow')
  }
}

/** Margins that pass the edge are no overflow: nothing of the book is lost. */
export function checkCellOverflow(cell: HTMLElement): boolean {
  if (cell.scrollHeight <= cell.clientHeight + TOLERANCE) return false
  return (
    !beyond(cell).next().done ||
    [...cell.querySelectorAll('*')].some((box) => passes(box, cell) && isPainted(box))
  )
}

function isPainted(box: Element) {
  const { backgroundColor, backgroundImage, borderBottomWidth } = getComputedStyle(box)
  return (
    backgroundColor !== 'rgba(0, 0, 0, 0)' || backgroundImage !== 'none' || parseFloat(borderBottomWidth) > 0
  )
}

/** Nothing is printed in the lower padding of a cell, as in its upper one. */
function lowerEdge(cell: HTMLElement) {
  const { top } = cell.getBoundingClientRect()
  return top + cell.clientTop + cell.clientHeight - parseFloat(getComputedStyle(cell).paddingBottom)
}

const passes = (measured: Element | Range, cell: HTMLElement) =>
  measured.getBoundingClientRect().bottom > lowerEdge(cell) + TOLERANCE

const PICTURES = 'img, video, audio, iframe, canvas, svg, hr'
const isWhole = (element: Element) =>
  element.matches(PICTURES) || getComputedStyle(element).breakInside.startsWith('avoid')

/** All that passes the lower edge of a cell, in the order of reading: words, and things that are never divided. */
function* beyond(cell: HTMLElement): Generator<Cut> {
  const nodes = document.createTreeWalker(cell, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) =>
    node instanceof Element && node.matches('script, style')
      ? NodeFilter.FILTER_REJECT
      : NodeFilter.FILTER_ACCEPT,
  )
  const range = document.createRange()
  while (nodes.nextNode()) {
    const node = nodes.currentNode
    if (node instanceof Element) {
      if (isWhole(node) && passes(node, cell)) yield { node, offset: 0 }
      continue
    }
    range.selectNodeContents(node)
    if (!node.nodeValue!.trim() || !passes(range, cell)) continue
    for (const { index, 0: word } of node.nodeValue!.matchAll(/\S+/g)) {
      range.setStart(node, index)
      range.setEnd(node, index + word.length)
      if (passes(range, cell)) yield { node, offset: index }
    }
  }
}

/** What is higher than all cells to come stays, and the words behind it go on. */
export function findCutOffPoint(cell: HTMLElement, later: HTMLElement[]): Cut | undefined {
  const room = Math.max(...later.map((next) => next.clientHeight))
  for (const cut of beyond(cell)) {
    const start = startOf(cut, cell)
    const is_first = !hasContentBefore(start.node, start.offset) && start.node.parentNode === cell
    const is_too_high = cut.node instanceof Element && cut.node.getBoundingClientRect().height > room
    if (!(is_first && is_too_high)) return start
  }
}

/** When nothing stays of an element, it goes as a whole. */
function startOf({ node, offset }: Cut, cell: HTMLElement): Cut {
  if (hasContentBefore(node, offset) || node.parentNode === cell) return { node, offset }
  return startOf({ node: node.parentNode!, offset: 0 }, cell)
}

function hasContentBefore(node: Node, offset: number) {
  if (offset && node.nodeValue!.slice(0, offset).trim()) return true
  for (let before = node.previousSibling; before; before = before.previousSibling)
    if (before instanceof Element || before.nodeValue?.trim()) return true
  return false
}

function moveOverflowToNextCell(cell: HTMLElement, later: HTMLElement[]) {
  const cut = findCutOffPoint(cell, later)
  if (cut) later[0]!.prepend(splitAndCollectNodes(cell, cut))
}

/** Takes out all that follows a cut. Elements around it are divided: their second halves go on where the first end. */
export function splitAndCollectNodes(cell: HTMLElement, { node, offset }: Cut): DocumentFragment {
  const divided: HTMLElement[] = []
  for (let around = node.parentElement!; around !== cell; around = around.parentElement!)
    divided.unshift(around)
  const range = document.createRange()
  if (offset) range.setStart(node, offset)
  else range.setStartBefore(node)
  range.setEnd(cell, cell.childNodes.length)
  const directions = divided.map((element) => getComputedStyle(element).direction)
  const rest = range.extractContents()

  let half: Node = rest
  for (const [depth, element] of divided.entries()) {
    half = half.firstChild!
    continueElement(element, half as HTMLElement, directions[depth]!)
  }
  return rest
}

/** The engine knows by these marks what it shouldn't indent again. */
function continueElement(element: HTMLElement, half: HTMLElement, direction: string) {
  half.removeAttribute('id')
  element.dataset.splitTo = half.dataset.splitFrom = ''
  // Its first words decide no more.
  if (half.dir === 'auto') half.dir = direction
  if (half instanceof HTMLOListElement) {
    const begun = element.querySelectorAll(':scope > li:not([data-split-from])').length
    half.start = (element as HTMLOListElement).start + begun
  }
  // An item has one marker, where it begins.
  if (half instanceof HTMLLIElement) half.style.display = 'block'
}

export function showOverflowWarning(cell: HTMLElement, text: string) {
  const box = Object.assign(document.createElement('div'), { className: '_textOverflowWarning' })
  box.append(Object.assign(document.createElement('span'), { className: 'u-warning', textContent: text }))
  cell.classList.add('has--textOverflow')
  cell.append(box)
}
