interface Entry {
  id?: string
  type?: string
}

/** New fields for an entry of a list; a whole new one, which says its id; or null for one that goes. */
export type EntryChange<Any = Entry> = [id: string, fields: Partial<Any> | null]

/** What changes in one list of a record, and nothing else of it: others may change the same list at the same moment. */
export interface ListChange {
  field: string
  changes: readonly EntryChange[]
}

export function isListChange(value: unknown): value is ListChange {
  const { field, changes } = (value ?? {}) as Partial<ListChange>
  const isChange = (one: unknown) =>
    Array.isArray(one) && typeof one[0] === 'string' && typeof one[1] === 'object'
  return typeof field === 'string' && Array.isArray(changes) && changes.every(isChange)
}

/**
 * Those that came without an id, or with that of another, get one of their own: the same everywhere. So do those named after a
 * method: a map finds it in the place of the drawing, and shows none at all.
 */
export function withOwnIds<Any extends Entry>(entries: readonly Any[]): readonly Any[] {
  const taken = new Set<string>()
  const given = new Set(entries.map(({ id }) => id))
  const numbers = new Map<string, number>()
  return entries.map((entry) => {
    const wished = entry.id || String(entry.type)
    let id = wished
    while (id in Object.prototype || taken.has(id) || (id !== entry.id && given.has(id))) {
      const number = (numbers.get(wished) ?? 1) + 1
      numbers.set(wished, number)
      id = `${wished}-${number}`
    }
    taken.add(id)
    return id === entry.id ? entry : { ...entry, id }
  })
}

/** A stored list after some changes. To make them once more, or when an entry is gone by now, changes nothing. */
export function changedList<Any extends Entry>(list: unknown, changes: readonly EntryChange[]): Any[] {
  const stored = withOwnIds<Any>(Array.isArray(list) ? list : [])
  const entries = new Map(stored.map((entry) => [entry.id, entry]))
  // a long entry is copied once: a request has room for thousands of its changes
  const copies = new Set<Any | undefined>()
  for (const [id, fields] of changes) {
    const entry = entries.get(id)
    if (!fields) entries.delete(id)
    else if (fields.id === (entry ? undefined : id)) {
      const changed = Object.assign(copies.has(entry) ? entry! : ({ ...entry } as Any), fields)
      entries.set(id, changed)
      copies.add(changed)
    }
  }
  return [...entries.values()]
}
