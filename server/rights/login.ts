import { CodedError } from '#common/errors.ts'
import type { ContentPath } from '#common/records.ts'
import { readFolderMeta } from '../store/folders/read.ts'
import { workFor } from '../store/disk/queues.ts'
import { checkPassword } from '../store/records/passwords.ts'
import { guess } from './guesses.ts'

/** Fails unless the folder has a password and this is it. Answers with its stored form. */
export async function login({
  path_to_folder,
  submitted_password,
  from,
  browser,
}: {
  path_to_folder: ContentPath
  submitted_password: string
  /** The household that it comes from. */
  from: string
  browser?: string
}): Promise<string> {
  const { $password } = await readFolderMeta(path_to_folder)
  if (!$password) throw new CodedError('no_password_for_folder', "Folder doesn't have password")
  const stored = String($password)
  const passwords = { submitted_password, stored_password_with_salt: stored }
  // whoever tries one account's password again and again holds up no other account, nor those who set passwords
  const test = () => workFor([`logins at ${from}`, path_to_folder], () => checkPassword(passwords))
  const isRight = async () =>
    (await test()) &&
    // it may have been changed meanwhile, by somebody who wants all others out
    (await readFolderMeta(path_to_folder)).$password === $password
  const guessed = { of: path_to_folder, from, browser, submitted: submitted_password, stored, isRight }
  if (!(await guess(guessed)))
    throw new CodedError('submitted_password_is_wrong', "Submitted password doesn't match")
  return stored
}
