type Step<Entry> = (entries: readonly Entry[]) => readonly Entry[] | undefined

/**
 * Steps that change an ordered list. Each finds its entry again by name or id, since others may have changed the list
 * meanwhile. The pages of a layout, for instance:
 *
 *     const by_id = stepsBy((page: PageEntry) => page.id)
 *     const pages = useStepSave({ path, ...listField<PageEntry>(() => 'pages', () => publication.pages) })
 *     pages.change(by_id.moveBefore(id, id_of_next))
 */
export function stepsBy<Entry>(keyOf: (entry: Entry) => string) {
  const placeOf = (entries: readonly Entry[], key: string | undefined) =>
    entries.findIndex((entry) => keyOf(entry) === key)
  const put = (entries: readonly Entry[], entry: Entry, next: string | undefined) => {
    const place = placeOf(entries, next)
    return entries.toSpliced(place === -1 ? entries.length : place, 0, entry)
  }

  return {
    /** Puts an entry where another stands, or last. */
    moveBefore:
      (key: string, next: string | undefined): Step<Entry> =>
      (entries) => {
        const place = placeOf(entries, key)
        if (place === -1) return undefined
        const moved = put(entries.toSpliced(place, 1), entries[place]!, next)
        return moved.every((entry, place) => entry === entries[place]) ? undefined : moved
      },

    /** Adds an entry where another stands, or last. */
    insertBefore:
      (entry: Entry, next?: string): Step<Entry> =>
      (entries) =>
        placeOf(entries, keyOf(entry)) === -1 ? put(entries, entry, next) : undefined,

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
