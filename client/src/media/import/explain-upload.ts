import { full_disk, type ErrorRecord } from '#common/errors.ts'
import { t } from '@/core/i18n/index.ts'
import { explain } from '@/core/telling/explain.ts'

/** Others may speak of the site whose file the server fetched: its silence is no lost connection of ours. */
const telling = [
  'not_found',
  'not_allowed',
  'address_refused',
  'address_leads_to_page',
  'record_too_long',
  'too_large_for_proxy',
  'ERR_NETWORK',
  ...full_disk,
]

/** Why a file didn't arrive, where people can do something about it. */
export function explainUpload({ code = '', err_infos }: ErrorRecord): string | undefined {
  if (telling.includes(code)) return explain(code)
  if (code !== 'file_size_limit_exceeded') return undefined
  const limit = (err_infos as { upload_max_file_size_in_mo?: number } | undefined)?.upload_max_file_size_in_mo
  return t('file_size_limit_exceeded', { maxSize: limit || 10_000 })
}
