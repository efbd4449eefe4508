const controls = 'a, button, label, input, select, textarea'

/**
 * Children click twice. What came under the pointer with the first click, such as a dialog or the next line of a list,
 * doesn't get the second. The same button made anew does, as with the arrows from photo to photo.
 */
export function stopStrayClicks() {
  let first: Element | null = null
  let there_before: Element[] = []
  let is_astray = false

  function notePress(event: MouseEvent) {
    const control = (event.target as Element).closest(controls)
    if (event.detail < 2) {
      first = control
      there_before = [...document.querySelectorAll(controls)]
    }
    const is_made_anew = control?.isEqualNode(first) && !there_before.includes(control)
    is_astray = control !== first && !is_made_anew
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
