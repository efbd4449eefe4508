import { codeOf } from '#common/errors.ts'
import { lastSegment, parentPath } from '#common/paths.ts'
import type { Fields } from '#common/records.ts'
import { closings, placeOfSharedText } from '#common/shared-texts.ts'
import { dev } from '../log/dev-log.ts'
import { may } from '../rights/allow.ts'
import { personOf, type Credentials } from '../rights/credentials.ts'
import { hasInstancePassword } from '../rights/instance-passwords.ts'
import { demandOwnMessage } from '../rights/messages.ts'
import { getFileNow, readFileMeta } from '../store/files/read.ts'
import { getFolder } from '../store/folder.ts'
import { isMetaFilename } from '../store/paths.ts'

/** Why somebody may not write a text, as the code that ends their connection: whoever may save it, may write it. */
export async function refusalFor(id: string, credentials: Credentials): Promise<number | undefined> {
  const path = placeOfSharedText(id)?.path
  if (!path) return closings.not_allowed
  const is_file = isMetaFilename(lastSegment(path))
  const path_to_folder = is_file ? parentPath(path) : path
  const person = personOf(credentials)
  try {
    if (!(await hasInstancePassword(credentials))) return closings.password_missing
    if (!(await may(is_file ? 'contribute' : 'admin', { path_to_folder, person })))
      return closings.not_allowed
    if (is_file) {
      await readFileMeta(path)
      await demandOwnMessage(path, person)
    }
  } catch (error) {
    dev.logverbose(`No shared text ${path}:`, error)
    return codeOf(error) === 'ENOENT' ? closings.removed : closings.not_allowed
  }
}

/** What the file or folder keeps of a text now. */
export async function storedText(id: string): Promise<string> {
  const { path, field } = placeOfSharedText(id)!
  const is_file = isMetaFilename(lastSegment(path))
  const record: Fields = await (is_file
    ? getFileNow({ path_to_meta: path })
    : getFolder({ path_to_folder: path }))
  return String(record[field] ?? '')
}
