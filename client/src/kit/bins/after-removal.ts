import { t } from '@/core/i18n/index.ts'
import { root } from '@/core/root.ts'

/** What people must know before they remove something: whether it can come back. */
export const afterRemoval = () =>
  t(root.app_infos.instance_meta.remove_permanently ? 'remove_permanently_true' : 'kept_in_bin')
