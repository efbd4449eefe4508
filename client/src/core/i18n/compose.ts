export type Values = Record<string, string | number>

/** Makes a text from outside safe to stand inside markup. */
export const escapeMarkup = (text: string) =>
  text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)

/** Picks the form that fits `count` and fills the names in braces. */
export function compose(text: string, values: Values = {}, escape = (value: string) => value) {
  const chosen = 'count' in values ? formFor(text, Number(values.count)) : text
  return chosen.replace(/\{(\w+)\}/g, (whole, name) =>
    Object.hasOwn(values, name) ? escape(String(values[name])) : whole,
  )
}

/** Two forms are one and more; three are none, one and more. */
function formFor(text: string, count: number) {
  const forms = text.split('|')
  if (forms.length === 1) return text
  const [none, one, more] = forms.length === 2 ? [forms[1], ...forms] : forms
  return (count === 0 ? none : count === 1 ? one : more)!.trim()
}
