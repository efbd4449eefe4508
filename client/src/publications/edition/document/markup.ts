import { escapeMarkup } from '@/core/i18n/compose.ts'

export { escapeMarkup }

/** The attributes that have a value, escaped, each after a blank. */
export const attributes = (values: Record<string, string | number | boolean | undefined>) =>
  Object.entries(values)
    .filter(([, value]) => value !== undefined && value !== false)
    .map(([name, value]) => (value === true ? ` ${name}` : ` ${name}="${escapeMarkup(String(value))}"`))
    .join('')
