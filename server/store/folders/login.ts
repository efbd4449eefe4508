import { CodedError } from '#common/errors.ts'
import type { ContentPath } from '#common/records.ts'
import { checkPassword } from '../records/passwords.ts'
import { readFolderMeta } from './read.ts'

/** Fails unless the folder has a password and this is it. */
export async function login({
  path_to_folder,
  submitted_password,
  sender = '',
}: {
  path_to_folder: ContentPath
  submitted_password: string
  /** The address that it comes from. A school may share one, so that its accounts take turns as well. */
  sender?: string
}): Promise<void> {
  const { $password } = await readFolderMeta(path_to_folder)
  if (!$password) throw new CodedError('no_password_for_folder', "Folder doesn't have password")
  const matches = await checkPassword({
    submitted_password,
    stored_password_with_salt: $password,
    line: [sender, path_to_folder],
  })
  if (!matches) throw new CodedError('submitted_password_is_wrong', "Submitted password doesn't match")
}
