/**
 * Most browsers keep what one reads where it is while things above it grow. Those of iPads don't: there it would jump
 * away each time a picture appears above.
 */
export const browser_keeps_place = CSS.supports('overflow-anchor', 'auto')

/** Scrolls along with an element that grows or shrinks above what can be seen. Gives a way to end it. */
export function keepPlaceBelow(element: HTMLElement, scroller: HTMLElement | null): () => void {
  if (browser_keeps_place) return () => {}
  let height = element.getBoundingClientRect().height
  const observer = new ResizeObserver(() => {
    const { top, height: now } = element.getBoundingClientRect()
    const was_above = top + height <= (scroller?.getBoundingClientRect().top ?? 0)
    if (was_above) (scroller ?? document.documentElement).scrollTop += now - height
    height = now
  })
  observer.observe(element)
  return () => observer.disconnect()
}
