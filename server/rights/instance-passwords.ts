import { ROOT } from '#common/paths.ts'
import { readFolderMeta } from '../store/folders/read.ts'
import { personOf, type Caller, type Credentials } from './credentials.ts'
import { guess } from './guesses.ts'
import { Refusal } from './refusal.ts'
import { sameSecret } from './secrets.ts'
import { hasGiven, noteGiven } from './tokens.ts'

/** As text, since somebody who writes it into the file by hand may give a number. */
async function readPassword(name: 'general_password' | 'signup_password'): Promise<string> {
  return String((await readFolderMeta(ROOT))[name] ?? '')
}

/** Fails with the reason when the instance has a password and the caller hasn't given it. */
export async function demandInstancePassword(caller: Caller) {
  const general_password = await readPassword('general_password')
  if (!general_password) return
  if (caller.header === 'absent')
    throw new Refusal(
      401,
      'no_headers_with_general_password_submitted',
      'Headers and general password missing',
    )
  if (caller.header === 'unreadable') throw new Refusal(401, 'invalid_authorization_header')
  if (!caller.general_password)
    throw new Refusal(401, 'no_general_password_submitted', 'General password missing')
  const { general_password: submitted, from, token = '', sessionID: browser } = caller
  const person = personOf(caller)
  // those who guess keep nobody waiting who is logged in: with the password of before, nor with one that has just changed
  const kind = hasGiven(token, general_password) ? person : 'people'
  const of = person ? `place for ${kind}` : 'place'
  const isRight = () => sameSecret(submitted, general_password)
  const is_right = await guess({ of, from, browser, submitted, stored: general_password, isRight })
  if (!is_right)
    throw new Refusal(401, 'submitted_general_password_is_wrong', 'Submitted general password is wrong')
  noteGiven(token, general_password)
}

export const hasGeneralPassword = async () => (await readPassword('general_password')) !== ''

export async function hasInstancePassword(credentials: Credentials): Promise<boolean> {
  try {
    await demandInstancePassword({ header: 'read', ...credentials })
    return true
  } catch (error) {
    if (error instanceof Refusal) return false
    throw error
  }
}

/** New accounts of an instance with a signup password need it, however they come about. */
export async function demandSignupPassword(submitted: unknown, caller: Credentials) {
  const signup_password = await readPassword('signup_password')
  if (!signup_password) return
  const { from, sessionID: browser } = caller
  const isRight = () => sameSecret(String(submitted), signup_password)
  if (
    typeof submitted !== 'string' ||
    !(await guess({ of: 'sign-up', from, browser, submitted, stored: signup_password, isRight }))
  )
    throw new Refusal(403, 'submitted_signup_password_is_wrong', 'Signup password missing or wrong')
}
