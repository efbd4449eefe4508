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
