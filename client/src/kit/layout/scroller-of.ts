/** The box that scrolls around an element; nothing when the whole page does. */
export function scrollerOf(element: Element): HTMLElement | null {
  const box = element.parentElement
  if (!box || box === document.body) return null
  return /auto|scroll/.test(getComputedStyle(box).overflowY) ? box : scrollerOf(box)
}
