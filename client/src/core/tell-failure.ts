import { codeOf } from '#common/errors.ts'
import { explain } from './explain.ts'
import { tValue, type MessageKey } from './i18n/index.ts'
import { toast } from './toasts.ts'

/** Says what didn't work, and why: `catch (error) { tellFailure(error, 'couldnt_remove') }`. */
export function tellFailure(error: unknown, what: MessageKey = 'couldntbesaved') {
  toast.error(`${tValue(what)}\n${explain(codeOf(error))}`)
}
