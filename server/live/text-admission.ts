import { codeOf } from '#common/errors.ts'
import { lastSegment, parentPath } from '#common/paths.ts'
import { closings, fileOfSharedText } from '#common/shared-texts.ts'
import { dev } from '../log/dev-log.ts'
import { may } from '../rights/allow.ts'
import { personOf, type Credentials } from '../rights/credentials.ts'
import { hasInstancePassword } from '../rights/instance-passwords.ts'
import { demandOwnMessage } from '../rights/messages.ts'
import { isOutOfReach } from '../store/disk/out-of-reach.ts'
import { getFileNow, readFileMeta } from '../store/files/read.ts'
import { isMetaFilename } from '../store/paths.ts'

/** Whoever is sent away with it comes back by themselves: what another program holds is still there. */
export const try_again_later = 1013

/** Why somebody may not write a text, as the code that ends their connection: whoever may save it, may write it. */
export async function refusalFor(id: string, credentials: Credentials): Promise<number | undefined> {
  const path_to_meta = fileOfSharedText(id)
  if (!path_to_meta || !isMetaFilename(lastSegment(path_to_meta))) return closings.not_allowed
  const person = personOf(credentials)
  if (credentials.token && !person) return closings.login_ended
  try {
    if (!(await hasInstancePassword(credentials))) return closings.password_missing
    if (!(await may('contribute', { path_to_folder: parentPath(path_to_meta), person })))
      return closings.not_allowed
    await readFileMeta(path_to_meta)
    await demandOwnMessage(path_to_meta, person)
  } catch (error) {
    dev.logverbose(`No shared text ${path_to_meta}:`, error)
    if (isOutOfReach(error)) return try_again_later
    return codeOf(error) === 'ENOENT' ? closings.removed : closings.not_allowed
  }
}

/** What the file keeps of a text now; nothing when it can't be read. */
export async function storedText(id: string): Promise<string | undefined> {
  const file = await getFileNow({ path_to_meta: fileOfSharedText(id)! }).catch(() => undefined)
  return file?.$content
}
