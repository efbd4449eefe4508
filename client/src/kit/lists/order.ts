type Step<Entry> = (entries: readonly Entry[]) => readonly Entry[] | undefined

/**
 * Steps that change an ordered list. Each finds its entry again by name or id, since others may have changed the list
 * meanwhile. The pages of a layout, for instance:
 *
 *     const by_id = stepsBy((page: PageEntry) => page.id)
 *     const pages = useStepSave({ path, ...listField<PageEntry>(() => 'pages', () => publication.pages) })
 *     pages.change(by_id.moveBefore(id, id_of_next))
 */
export const stepsBy = <Entry>(keyOf: (entry: Entry) => string) =>
  stepsByKeys((entries: readonly Entry[]) => entries.map(keyOf))

/** The same where the key of an entry depends on the others, as when one may stand there twice. */
export function stepsByKeys<Entry>(keysOf: (entries: readonly Entry[]) => string[]) {
  const placeOf = (entries: readonly Entry[], key: string | undefined) =>
    key === undefined ? -1 : keysOf(entries).indexOf(key)
  const placeBefore = (entries: readonly Entry[], next: string | undefined) => {
    const place = placeOf(entries, next)
    return place === -1 ? entries.length : place
  }

  return {
    /** Puts an entry where another stands, or last. */
    moveBefore:
      (key: string, next?: string): Step<Entry> =>
      (entries) => {
        const place = placeOf(entries, key)
        if (place === -1) return undefined
        const target = placeBefore(entries, next)
        const others = entries.toSpliced(place, 1)
        const moved = others.toSpliced(target - Number(target > place), 0, entries[place]!)
        return moved.every((entry, place) => entry === entries[place]) ? undefined : moved
      },

    /** Adds an entry where another stands, or last. */
    insertBefore:
      (entry: Entry, next?: string): Step<Entry> =>
      (entries) =>
        placeOf(entries, keysOf([entry])[0]) === -1
          ? entries.toSpliced(placeBefore(entries, next), 0, entry)
          : undefined,

    without:
      (key: string): Step<Entry> =>
      (entries) => {
        const place = placeOf(entries, key)
        return place === -1 ? undefined : entries.toSpliced(place, 1)
      },

    /** Gives some fields of an entry new values; the others stay as whoever saved them last left them. */
    changed:
      (key: string, fields: Partial<Entry>): Step<Entry> =>
      (entries) => {
        const place = placeOf(entries, key)
        return place === -1 ? undefined : entries.with(place, { ...entries[place]!, ...fields })
      },
  }
}

export const { moveBefore, insertBefore, without } = stepsBy((name: string) => name)

/** Exchanges a name with the shown one beside it; those that aren't shown keep their places. */
export const swapShown =
  (name: string, by: -1 | 1, isShown: (name: string) => boolean) => (names: readonly string[]) => {
    const shown = names.filter(isShown)
    const neighbour = shown[shown.indexOf(name) + by]
    if (!shown.includes(name) || neighbour === undefined) return undefined
    const exchanged: Record<string, string> = { [name]: neighbour, [neighbour]: name }
    return names.map((other) => exchanged[other] ?? other)
  }
