const holders = new Set<() => boolean>()

function ask(event: BeforeUnloadEvent) {
  if ([...holders].some((wouldLose) => wouldLose())) event.preventDefault()
}

/** The browser asks before it leaves the page while something would get lost. Answers with the way to end that. */
export function holdPage(wouldLose = () => true) {
  const holder = () => wouldLose()
  if (!holders.size) window.addEventListener('beforeunload', ask)
  holders.add(holder)
  return () => {
    holders.delete(holder)
    if (!holders.size) window.removeEventListener('beforeunload', ask)
  }
}
