const holders = new Set<() => boolean>()
const keepers = new Set<() => boolean>()

const isAny = (all: Set<() => boolean>) => [...all].some((wouldLose) => wouldLose())
export const isHeld = () => isAny(holders)
export const isKept = () => isAny(keepers)

function ask(event: BeforeUnloadEvent) {
  if (isHeld()) event.preventDefault()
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

/**
 * The same for what is nowhere else, such as a photo: the page isn't loaded again for whoever logs in or out meanwhile.
 * Not every browser asks before it leaves one.
 */
export function keepPage(hasAny = () => true) {
  const keeper = () => hasAny()
  const letGo = holdPage(keeper)
  keepers.add(keeper)
  return () => {
    keepers.delete(keeper)
    letGo()
  }
}
