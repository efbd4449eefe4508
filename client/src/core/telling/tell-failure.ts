import { codeOf, type ErrorCode } from '#common/errors.ts'
import { explain } from './explain.ts'
import { t, tValue, type MessageKey } from '../i18n/index.ts'
import { toast } from './toasts.ts'

/** Says what didn't work, and why: `catch (error) { tellFailure(error, 'couldnt_remove') }`. */
export function tellFailure(error: unknown, what: MessageKey = 'couldntbesaved') {
  toast.error(`${tValue(what)}\n${explain(codeOf(error))}`)
}

/**
 * Says why there is no new folder of the title that somebody typed, unless they gave it up. One that is taken is
 * selected, to be typed anew.
 */
export function tellNotMade(
  error: unknown,
  title: { select: () => void } | null,
  why: (code: ErrorCode) => string = explain,
) {
  if (codeOf(error) === 'ERR_CANCELED') return
  const is_taken = codeOf(error) === 'unique_field_taken'
  toast.error(is_taken ? t('title_taken') : why(codeOf(error)))
  if (is_taken) title?.select()
}

const told = new WeakSet<object>()

/** Tells a failure once, though its error passes several who may tell it. */
export function tellOnce(error: unknown) {
  if (error instanceof Object) {
    if (told.has(error)) return
    told.add(error)
  }
  tellFailure(error)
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
