/** Moves the entry at one place so that it stands at another, in place. */
export function move<T>(list: T[], from: number, to: number) {
  list.splice(to, 0, ...list.splice(from, 1))
}

/** The distinct texts that a field holds across several records, sorted for reading; one may hold anything else. */
export function extractArr(records: Record<string, unknown>[], field: string): string[] {
  const found = records
    .flatMap((record) => record[field])
    .filter((entry) => typeof entry === 'string' && entry)
  return [...new Set(found as string[])].sort((a, b) => a.localeCompare(b))
}

/** The value, or the bound that it crosses. */
export const within = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value))

/** Rounds halves up, also those that binary numbers hold a trace too low (1.005 gives 1.01). */
export function roundToDec(number: number, decimals = 2) {
  const scale = 10 ** decimals
  return Math.round((number + Number.EPSILON) * scale) / scale
}
