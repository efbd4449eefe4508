import { codeOf } from '#common/errors.ts'
import { explain } from '@/core/explain.ts'
import { t } from '@/core/i18n/index.ts'

/** Why a typeface can't have the name that somebody gave it. */
export function explainFontName(error: unknown): string {
  const code = codeOf(error)
  if (code === 'unique_field_taken') return t('name_taken')
  if (code === 'font_name_is_reserved') return t('font_name_is_reserved')
  return explain(code)
}
