import { CodedError } from '#common/errors.ts'
import type { ContentPath } from '#common/records.ts'
import { readFolderMeta } from '../store/folders/read.ts'
import { limited } from '../store/disk/queues.ts'
import { checkPassword } from '../store/records/passwords.ts'
import { guess, tooMany } from './guesses.ts'

/** How many tests wait for each account in each household: each takes a part of a second. */
const waiting = new Map<string, number>()
const most_waiting = 60
/** Who tests one account's password again and again holds up no others of the household. */
const in_turn = limited(Infinity, 2)

async function test(
  passwords: { submitted_password: string; stored_password_with_salt: string },
  { path_to_folder, from }: { path_to_folder: ContentPath; from: string },
) {
  const line = `${path_to_folder} ${from}`
  const others = waiting.get(line) ?? 0
  if (others >= most_waiting) throw tooMany()
  waiting.set(line, others + 1)
  try {
    return await in_turn(() => checkPassword({ ...passwords, line: from }), { line })
  } finally {
    const left = waiting.get(line)! - 1
    if (left) waiting.set(line, left)
    else waiting.delete(line)
  }
}

/** Fails unless the folder has a password and this is it. Answers with its stored form. */
export async function login({
  path_to_folder,
  submitted_password,
  from = '',
}: {
  path_to_folder: ContentPath
  submitted_password: string
  /** The household that it comes from: its tests wait for each other, and hold up nobody elsewhere. */
  from?: string
}): Promise<string> {
  const { $password } = await readFolderMeta(path_to_folder)
  if (!$password) throw new CodedError('no_password_for_folder', "Folder doesn't have password")
  const stored = String($password)
  const isRight = async () =>
    (await test({ submitted_password, stored_password_with_salt: stored }, { path_to_folder, from })) &&
    // it may have been changed meanwhile, by somebody who wants all others out
    (await readFolderMeta(path_to_folder)).$password === $password
  if (!(await guess({ of: path_to_folder, from, submitted: submitted_password, stored, isRight })))
    throw new CodedError('submitted_password_is_wrong', "Submitted password doesn't match")
  return stored
}
