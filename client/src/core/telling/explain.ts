import type { ErrorCode } from '#common/errors.ts'
import { t, tValue, type MessageKey } from '../i18n/index.ts'

/** Codes that mean the same to people. The text of any other has its name. */
const texts: Partial<Record<ErrorCode, MessageKey>> = {
  ERR_NETWORK: 'connection_lost_in',
  ECONNABORTED: 'connection_lost_in',
  ETIMEDOUT: 'connection_lost_in',
  not_allowed: 'action_not_allowed',
  folder_private: 'action_not_allowed',
  no_token_submitted: 'you_must_login_to_contribute',
  EACCES: 'is_open_elsewhere',
  EBUSY: 'is_open_elsewhere',
  EPERM: 'is_open_elsewhere',
  ENOSPC: 'disk_is_full',
  EDQUOT: 'disk_is_full',
  not_allowed_to_copy_to_folder: 'not_allowed_to_copy_to_project',
  not_allowed_to_copy_folder: 'not_allowed_to_copy_to_space',
  ENOENT: 'is_gone',
  not_found: 'is_gone',
  folder_is_missing: 'is_gone',
  unique_field_taken: 'name_taken',
  timeout: 'took_too_long',
  'failed_to_capture_media_screenshot_page-timeout': 'took_too_long',
  image_too_large: 'film_too_large',
  submitted_general_password_is_wrong: 'submitted_password_is_wrong',
}

/** Why something failed, in words. Codes without any are for the log, so people read that they can try again. */
export function explain(code: ErrorCode): string {
  const text = tValue(texts[code] ?? code)
  return text === code ? t('task_has_failed') : text
}
