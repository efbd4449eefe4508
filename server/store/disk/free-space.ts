import { statfs } from 'node:fs/promises'
import { CodedError } from '#common/errors.ts'

/** What must stay free for everybody's changes while something large arrives. */
const KEPT_FREE = 100 * 1_048_576

/** Fails as a full disk would, before anything is written there. */
export async function demandRoom(full_path_to_folder: string, bytes: number) {
  const { bavail, bsize } = await statfs(full_path_to_folder)
  if (bytes + KEPT_FREE > bavail * bsize)
    throw new CodedError('ENOSPC', `There is no room for ${bytes} more bytes`)
}
