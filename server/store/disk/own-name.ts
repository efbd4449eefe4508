import { existsSync, realpathSync } from 'node:fs'
import path from 'node:path'
import { CodedError } from '#common/errors.ts'
import { runtime } from '../../runtime.ts'
import { caseless } from '../records/names.ts'

let looked_at = ''
let is_exact = true

/** Whether names count on the disk of the content as they are written. */
function isExact(): boolean {
  const { pathToUserContent } = runtime
  if (looked_at !== pathToUserContent) is_exact = !existsSync(path.join(pathToUserContent, 'META.TXT'))
  looked_at = pathToUserContent
  return is_exact
}

/** Windows opens `my-space` also as `my-space.` and `MY-SPA~1`. */
const other_names = /~\d|[. ]([/\\]|$)|:/

/**
 * Refuses a file by another name than its own, as if it were missing. Windows and macOS would open it, but it would be
 * known under both: whoever changes the one would leave the other as it was.
 */
export function demandOwnName(full_path: string) {
  if (isExact()) return
  const asked = path.relative(runtime.pathToUserContent, full_path).normalize()
  const real = realpathSync.native(full_path).normalize()
  // a folder may be a link to another disk
  const is_other = caseless(real).endsWith(caseless(asked)) || other_names.test(asked)
  if (!real.endsWith(asked) && is_other)
    throw new CodedError('ENOENT', `Nothing has exactly this name: ${asked}`)
}
