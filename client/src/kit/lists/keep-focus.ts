import { nextTick } from 'vue'

/** An element that the page moves loses the focus; this gives it back, so that a key can be pressed again. */
export async function keepFocus(move: () => void) {
  const pressed = document.activeElement
  move()
  await nextTick()
  if (pressed instanceof HTMLElement && document.activeElement === document.body) pressed.focus()
}
