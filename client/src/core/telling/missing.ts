import type { ErrorCode } from '#common/errors.ts'

/** Whether what was asked for isn't there, or no longer. */
export const isMissing = (code?: ErrorCode) => code === 'not_found' || code === 'folder_is_missing'
