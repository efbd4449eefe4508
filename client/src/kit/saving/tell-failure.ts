import { codeOf, type ErrorCode } from '#common/errors.ts'
import { explain } from '@/core/explain.ts'
import { t } from '@/core/i18n/index.ts'
import { toast } from '@/core/toasts.ts'

/** Says that a change wasn't saved, and why. */
export function tellFailure(code: ErrorCode) {
  toast.error(t('couldntbesaved'))
  toast.error(explain(code))
}

const told = new WeakSet<object>()

/** The same for an error that passes several who may tell it. */
export function tellOnce(error: unknown) {
  if (error instanceof Object) {
    if (told.has(error)) return
    told.add(error)
  }
  tellFailure(codeOf(error))
}

/** A failure of this work is told. It rejects all the same, so that nothing is built upon it. */
export async function telling<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    tellOnce(error)
    throw error
  }
}
