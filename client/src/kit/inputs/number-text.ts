/** What stays of typed or pasted text where only a number may stand. */
export const cleanNumberText = (text: string) => text.replace(/[^\d.,-]/g, '').replace(/(?!^)-/g, '')

/**
 * The number that a text stands for; 0 for none. Half the world writes decimals with a comma, the other half thousands:
 * of two different marks the last is the decimal one, and among whole numbers one before three digits separates thousands.
 */
export function numberOf(text: string | number | undefined, step: string | number = 1) {
  const typed = String(text ?? '')
  const marks = typed.match(/[.,]/g) ?? []
  const is_one_group = Number.isInteger(Number(step)) && /^-?[1-9]\d{0,2}[.,]\d{3}$/.test(typed)
  const are_thousands = is_one_group || (marks.length > 1 && new Set(marks).size === 1)
  const end = are_thousands || !marks.length ? typed.length : typed.lastIndexOf(marks.at(-1)!)
  return Number(`${typed.slice(0, end).replace(/[.,]/g, '')}.${typed.slice(end + 1)}`) || 0
}

/** The number that an arrow key leads to; nothing for other keys. */
export function stepByKey(
  key: string,
  from: number,
  { step, min = -Infinity, max = Infinity }: { step?: string | number; min?: number; max?: number } = {},
) {
  const direction = { ArrowUp: 1, ArrowDown: -1 }[key]
  if (!direction) return undefined
  const next = from + direction * (Number(step) || 1)
  return Number(Math.min(max, Math.max(min, next)).toFixed(6))
}
