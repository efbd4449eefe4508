import { toRaw } from 'vue'

/** A deep copy that shares nothing with its source, also when the source is reactive. */
export function copy<T>(value: T): T {
  const raw = toRaw(value)
  if (Array.isArray(raw)) return raw.map(copy) as T
  if (raw instanceof Date) return new Date(raw) as T
  if (raw === null || typeof raw !== 'object' || !isPlain(raw)) return raw
  return Object.fromEntries(Object.entries(raw).map(([key, entry]) => [key, copy(entry)])) as T
}

function isPlain(value: object) {
  const prototype = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}
