/*
 * Leaves personal fields out of records before somebody else reads them: `shownTo` decides record
 * by record, and `without` makes the shortened copy.
 */
import { ROOT } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { may } from '../../rights/allow.ts'

/** What only instance admins read, and people about themselves. */
export const personal_fields = ['email', 'general_password', 'signup_password']

export function without<Record extends Fields>(record: Record, names: string[]): Record {
  return Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name))) as Record
}

/** The records as this person may read them. */
export async function shownTo<Record extends Fields>(
  person: ContentPath | undefined,
  records: Record[],
): Promise<Record[]> {
  const isPersonal = (record: Record) =>
    record.$path !== person && personal_fields.some((name) => name in record)
  // Rights are looked up only if some record would lose a field. Otherwise, and for admins of the
  // root, the same array comes back uncopied.
  if (!records.some(isPersonal) || (await may('admin', { path_to_folder: ROOT, person }))) return records
  return records.map((record) => (isPersonal(record) ? without(record, personal_fields) : record))
}
