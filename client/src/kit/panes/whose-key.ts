/** Whatever has a meaning of its own for most keys. */
const FIELDS =
  'input, select, textarea, [contenteditable], .ql-editor, .plyr, video, audio, [role=slider], [role=separator]'
const BUTTONS = 'button, a, summary'

/** The area, of those side by side, in which somebody pressed or came to last; a press elsewhere on the page changes nothing. */
let last_area: Element | undefined
for (const name of ['pointerdown', 'focusin'])
  document.addEventListener(
    name,
    ({ target }) => (last_area = (target as Element).closest?.('.splitpanes__pane') ?? last_area),
    true,
  )

/** Until an area was used, each hears the keys. One may hold others. */
function isElsewhere(view: Element) {
  const area = view.closest('.splitpanes__pane')
  return area && last_area?.isConnected && !area.contains(last_area) && !last_area.contains(area)
}

/**
 * Whether a key belongs to a view that listens to the whole page: not while a dialog lies above it, somebody writes, or
 * another work area was used last. A focused button keeps Space and Enter alone.
 */
export function isKeyFor(view: Element | null | undefined, event: KeyboardEvent): boolean {
  if (!view || event.ctrlKey || event.metaKey || event.altKey) return false
  if (view.closest('[inert]') || isElsewhere(view)) return false
  const focused = event.target instanceof Element ? event.target : undefined
  if (focused?.closest(FIELDS)) return false
  return !([' ', 'Enter'].includes(event.key) && focused?.closest(BUTTONS))
}
