import { withoutTags } from '@/core/values/strings.ts'

export interface TextRules {
  required?: boolean
  /** 0 counts as no bound, like `false`. */
  minlength?: number | false
  maxlength?: number | false
  /** The text is shown as markup, so only what remains without its tags counts. */
  is_markup?: boolean
}

/** The one answer of the input's mark, its counter, the Enter key and the save button. */
export function textValidity(value: unknown, rules: TextRules = {}) {
  const written = String(value ?? '')
  const text = (rules.is_markup ? withoutTags(written) : written).trim()
  const { required, minlength, maxlength } = rules
  const is_valid =
    !(required && !text) && !(minlength && text.length < minlength) && !(maxlength && text.length > maxlength)
  return { length: text.length, is_valid }
}
