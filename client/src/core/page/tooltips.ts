import { autoUpdate, computePosition, flip, offset, shift } from '@floating-ui/dom'

const DELAY = 800
const GAP = 8

let is_installed = false
/** A tap also tells of a mouse, but no finger stays over a button to read what it is called. */
let is_finger = false
let pending: { target: Element; timer: ReturnType<typeof setTimeout> } | undefined
let shown:
  { target: Element; title: string; role: string; element: HTMLElement; stop: () => void } | undefined

/** Titled links and buttons show their title in a tooltip of our own, also when the keyboard reaches them. */
export function init_title_popper() {
  if (is_installed) return
  is_installed = true
  const listen = (name: string, listener: (event: Event) => void) =>
    document.addEventListener(name, listener, { capture: true, passive: true })

  // not "pointerover": whatever appears under a finger that has just tapped hears that from a mouse
  for (const name of ['pointerdown', 'pointermove'])
    listen(name, (event) => (is_finger = (event as PointerEvent).pointerType === 'touch'))
  for (const name of ['mouseover', 'focusin'])
    listen(name, (event) => schedule(titledElementOf(event.target)))
  for (const name of ['mouseout', 'focusout'])
    listen(name, (event) => leave(event as MouseEvent | FocusEvent))
  for (const name of ['scroll', 'pointerdown']) listen(name, hide)
  listen('keydown', (event) => {
    is_finger = false
    if ((event as KeyboardEvent).key === 'Escape') hide()
  })
}

function titledElementOf(element: EventTarget | null): Element | undefined {
  const target = element instanceof Element && element.closest('a[title], button[title]')
  if (!target || target.hasAttribute('disabled')) return undefined
  if (target.getAttribute('data-tooltip-disabled') === 'true' || !titleOf(target)) return undefined
  return target
}

const titleOf = (target: Element) => target.getAttribute('title')?.trim() ?? ''

function schedule(target?: Element) {
  if (!target || is_finger || target === pending?.target || target === shown?.target) return
  clearTimeout(pending?.timer)
  const timer = setTimeout(() => {
    pending = undefined
    if (target.isConnected) show(target)
  }, DELAY)
  pending = { target, timer }
}

function leave({ target, relatedTarget }: MouseEvent | FocusEvent) {
  const isLeft = (element?: Element) =>
    element?.contains(target as Node) && !element.contains(relatedTarget as Node | null)
  if (isLeft(pending?.target)) {
    clearTimeout(pending!.timer)
    pending = undefined
  }
  if (isLeft(shown?.target)) hide()
}

function show(target: Element) {
  const title = titleOf(target)
  hide()
  if (!title) return
  const element = Object.assign(document.createElement('div'), {
    id: 'tooltip',
    className: 'u-tooltip',
    textContent: title,
  })
  element.role = 'tooltip'
  document.body.append(element)
  element.popover = 'manual' // above open menus and what fills the screen
  element.showPopover?.()
  // Otherwise the browser would show its own tooltip as well; ours names or describes the element in its place.
  target.removeAttribute('title')
  const is_named = target.hasAttribute('aria-label') || target.textContent.trim() !== ''
  const role = is_named ? 'aria-describedby' : 'aria-labelledby'
  target.setAttribute(role, element.id)

  async function place() {
    if (!target.isConnected) return hide()
    const middleware = [offset(GAP), flip({ padding: GAP }), shift({ padding: GAP })]
    const { x, y } = await computePosition(target, element, {
      placement: 'top',
      strategy: 'fixed',
      middleware,
    })
    Object.assign(element.style, { left: `${x}px`, top: `${y}px` })
  }
  shown = { target, title, role, element, stop: autoUpdate(target, element, place) }
  requestAnimationFrame(() => element.classList.add('is--shown'))
}

function hide() {
  clearTimeout(pending?.timer)
  pending = undefined
  if (!shown) return
  const { target, title, role, element, stop } = shown
  shown = undefined
  stop()
  element.remove()
  target.removeAttribute(role)
  if (!target.hasAttribute('title')) target.setAttribute('title', title)
}
