/** Steps that change an order of names. A step finds its names again when somebody else changed the list meanwhile. */

/** Puts a name where another stands, or last. */
export const moveBefore = (name: string, next: string | undefined) => (names: readonly string[]) => {
  const others = names.filter((other) => other !== name)
  const place = next === undefined ? -1 : others.indexOf(next)
  const moved = others.toSpliced(place === -1 ? others.length : place, 0, name)
  return moved.every((other, place) => other === names[place]) ? undefined : moved
}

/** Exchanges a name with the shown one beside it; those that aren't shown keep their places. */
export const swapShown =
  (name: string, by: -1 | 1, isShown: (name: string) => boolean) => (names: readonly string[]) => {
    const shown = names.filter(isShown)
    const neighbour = shown[shown.indexOf(name) + by]
    if (!shown.includes(name) || neighbour === undefined) return undefined
    const exchanged: Record<string, string> = { [name]: neighbour, [neighbour]: name }
    return names.map((other) => exchanged[other] ?? other)
  }

export const append = (name: string) => (names: readonly string[]) =>
  names.includes(name) ? undefined : [...names, name]

export const without = (name: string) => (names: readonly string[]) =>
  names.includes(name) ? names.filter((other) => other !== name) : undefined
