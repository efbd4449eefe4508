/*
 * Keeps the fields that people have for themselves alone out of what others see of a file.
 */
import { parentPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'

/** What people keep in a file of their account for themselves alone. */
const own_fields = ['chat_read_indexes']

export const isOwn = (fields: Fields) => own_fields.some((name) => name in fields)

export const withoutOwn = <Record extends Fields>(record: Record): Record =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !own_fields.includes(name))) as Record

/**
 * A file belongs to the account whose folder holds it: its owner gets it whole.
 */
export const fileShownTo = <File extends Fields>(person: ContentPath | undefined, file: File): File =>
  isOwn(file) && parentPath(String(file.$path)) !== person ? withoutOwn(file) : file
