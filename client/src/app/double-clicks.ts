/** Children click twice. What came under the pointer with the first click, such as a dialog, doesn't get the second. */
export function stopStrayClicks() {
  let first: Element | null = null
  let is_astray = false

  function notePress(event: MouseEvent) {
    const control = (event.target as Element).closest('a, button, label, input, select, textarea')
    if (event.detail < 2) first = control
    is_astray = control !== first
    if (is_astray) event.preventDefault() // the focus stays too
  }
  function stopClick(event: MouseEvent) {
    if (!is_astray || event.detail < 2) return
    event.preventDefault()
    event.stopPropagation()
  }
  window.addEventListener('mousedown', notePress, true)
  window.addEventListener('click', stopClick, true)
}
