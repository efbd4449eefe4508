import { codeOf } from '#common/errors.ts'
import type { ContentPath } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { t } from '@/core/i18n/index.ts'
import { explain } from '@/core/telling/explain.ts'
import { toast } from '@/core/telling/toasts.ts'

/** Has the previews of a media made again, and says how it went. The new ones come with the folder's notices. */
export async function regenerateThumbs(path: ContentPath) {
  try {
    await api.regenerateThumbs({ path })
    toast.success(t('thumbs_regenerated'))
  } catch (error) {
    const code = codeOf(error)
    toast.error(explain(code === 'unknown_error' ? 'failed_to_regenerate_thumbs' : code))
  }
}
