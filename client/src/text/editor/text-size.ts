const [smallest, largest] = [6, 200]

/** A typed size as the text keeps it, such as `12.5px`; nothing for what is no number. */
export function normalizeSize(typed: string): string | undefined {
  const number = typed.trim().replace(',', '.').replace(/px$/i, '').trim()
  if (!number || !Number.isFinite(Number(number))) return undefined
  const size = Math.min(largest, Math.max(smallest, Number(number)))
  return `${Number(size.toFixed(2))}px`
}
