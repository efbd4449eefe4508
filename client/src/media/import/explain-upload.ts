import type { ErrorRecord } from '#common/errors.ts'
import { t, tValue } from '@/core/i18n/index.ts'

/** Why a file didn't arrive, where people can do something about it. */
export function explainUpload({ code, err_infos }: ErrorRecord): string | undefined {
  if (code === 'address_refused' || code === 'address_leads_to_page') return tValue(code)
  if (code === 'ERR_NETWORK') return t('connection_lost_in')
  if (code !== 'file_size_limit_exceeded') return undefined
  const limit = (err_infos as { upload_max_file_size_in_mo?: number } | undefined)?.upload_max_file_size_in_mo
  return t('file_size_limit_exceeded', { maxSize: limit || 10_000 })
}
