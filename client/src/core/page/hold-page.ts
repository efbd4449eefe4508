let holds = 0
const ask = (event: BeforeUnloadEvent) => event.preventDefault()

/** Until the returned function is called, the browser asks before it leaves the page: something would get lost. */
export function holdPage() {
  let is_held = true
  if (holds++ === 0) window.addEventListener('beforeunload', ask)
  return () => {
    if (is_held && --holds === 0) window.removeEventListener('beforeunload', ask)
    is_held = false
  }
}
