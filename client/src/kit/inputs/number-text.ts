/** What stays of typed or pasted text where only a number may stand; a comma is a decimal mark too. */
export function cleanNumberText(text: string) {
  let has_mark = false
  return text
    .replace(/[^\d.,-]/g, '')
    .replace(/(?!^)-/g, '')
    .replace(/[.,]/g, (mark) => {
      if (has_mark) return ''
      has_mark = true
      return mark
    })
}

/** The number that a text stands for; 0 for none. */
export function numberOf(text: string | number | undefined) {
  return Number(String(text ?? '').replace(',', '.')) || 0
}

/** The number that an arrow key leads to; nothing for other keys. */
export function stepByKey(
  key: string,
  text: string | number | undefined,
  { step, min = -Infinity, max = Infinity }: { step?: string | number; min?: number; max?: number } = {},
) {
  const direction = { ArrowUp: 1, ArrowDown: -1 }[key]
  if (!direction) return undefined
  const next = numberOf(text) + direction * (Number(step) || 1)
  return Number(Math.min(max, Math.max(min, next)).toFixed(6))
}
