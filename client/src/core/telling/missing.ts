import type { ErrorCode } from '#common/errors.ts'

/** Whether what was asked for isn't there, or no longer. */
export const isMissing = (code?: ErrorCode) => code === 'not_found' || code === 'folder_is_missing'

/** Whether the server would refuse the same again, however often it comes. */
export const isFinal = (code?: ErrorCode) =>
  isMissing(code) || ['not_allowed', 'folder_private', 'record_too_long'].includes(code ?? '')
