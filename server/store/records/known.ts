import { CodedError } from '#common/errors.ts'
import { areUnchanged } from '#common/field-marks.ts'
import type { Fields } from '#common/records.ts'

/** Refuses a change that was made from another state than the one that people are shown now. */
export async function demandKnown(known: string | undefined, shown: () => Promise<Fields>): Promise<void> {
  if (known && !areUnchanged(known, await shown())) throw new CodedError('changed_meanwhile')
}
