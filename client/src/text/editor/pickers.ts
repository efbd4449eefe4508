/*
 * Watches the toolbar for pickers that open or close, and keeps the list of each open one placed
 * at its label, within the window. Opening starts the tracking and puts its stop function in
 * `stops`; closing calls and removes it. The returned function ends the watching and whatever
 * tracking still runs.
 */
import { autoUpdate, computePosition, flip, shift, size } from '@floating-ui/dom'

/** On narrow screens the toolbar scrolls sideways and would cut off the lists that open from it. */
export function keepPickersInView(toolbar: HTMLElement): () => void {
  const stops = new Map<Element, () => void>()

  function follow(picker: HTMLElement) {
    const [label, options] = ['label', 'options'].map((part) =>
      picker.querySelector<HTMLElement>(`.ql-picker-${part}`)!,
    ) as [HTMLElement, HTMLElement]
    return autoUpdate(label, options, async () => {
      const { x, y } = await computePosition(label, options, {
        strategy: 'fixed',
        placement: 'bottom-start',
        middleware: [
          flip(),
          shift({ padding: 4 }),
          size({
            padding: 4,
            apply: ({ availableHeight }) => void (options.style.maxHeight = `${availableHeight}px`),
          }),
        ],
      })
      Object.assign(options.style, { left: `${x}px`, top: `${y}px` })
    })
  }

  const observer = new MutationObserver((changes) => {
    for (const picker of new Set(changes.map(({ target }) => target as HTMLElement))) {
      const is_open = picker.matches('.ql-picker.ql-expanded')
      // Other class changes arrive here too. An element that is no open picker and isn't tracked
      // gives false on both sides and is skipped, as is an open one already tracked.
      if (is_open === stops.has(picker)) continue
      if (is_open) stops.set(picker, follow(picker))
      else {
        stops.get(picker)!()
        stops.delete(picker)
      }
    }
  })
  observer.observe(toolbar, { subtree: true, attributeFilter: ['class'] })

  return () => {
    observer.disconnect()
    for (const stop of stops.values()) stop()
  }
}
