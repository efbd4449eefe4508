interface Listed {
  $path: string
  // eslint-disable-next-line @typescript-eslint/no-explicit-any -- the schema names the other fields
  [field: string]: any
}

/** Makes a record equal to a newer one without replacing it, since screens hold the object. */
export function syncRecord(record: Listed, now: Listed) {
  for (const field of Object.keys(record)) if (!(field in now)) delete record[field]
  for (const [field, value] of Object.entries(now)) {
    if (field === '$files' && Array.isArray(record.$files) && Array.isArray(value))
      syncList(record.$files, value)
    else if (!same(record[field], value)) record[field] = value
  }
}

export function syncList(list: Listed[], now: Listed[]) {
  const held = new Map(list.map((record) => [record.$path, record]))
  const next = now.map((record) => {
    const known = held.get(record.$path)
    if (known) syncRecord(known, record)
    return known ?? record
  })
  if (next.length !== list.length || next.some((record, place) => record !== list[place]))
    list.splice(0, list.length, ...next)
}

/** Adds a copy of a record, or brings the one of the same path up to date. */
export function upsert(list: Listed[], record: Listed) {
  const known = list.find(({ $path }) => $path === record.$path)
  if (known) syncRecord(known, record)
  else list.push({ ...record })
}

function same(a: unknown, b: unknown) {
  return Object.is(a, b) || (typeof a === 'object' && JSON.stringify(a) === JSON.stringify(b))
}
