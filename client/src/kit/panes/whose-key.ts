/** Whatever has a meaning of its own for most keys. */
const FIELDS =
  'input, select, textarea, [contenteditable], .ql-editor, .plyr, video, audio, [role=slider], [role=separator]'
const BUTTONS = 'button, a, summary'

/** Where the last press or focus was. */
let last_used: Node | undefined
for (const name of ['pointerdown', 'focusin'])
  document.addEventListener(name, ({ target }) => (last_used = target as Node), true)

/** Somebody works in another of the areas side by side. Until one was used, each hears the keys. */
const isElsewhere = (view: Element) =>
  last_used &&
  view.closest('.splitpanes')?.contains(last_used) &&
  !view.closest('.splitpanes__pane')?.contains(last_used)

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
