/*
 * Answers requests about the running server itself: its network, tokens, storage path, restart,
 * journal and connected users. Most handlers write to the response of their `Call`, while the two
 * built with `action` return their answer and leave the sending to it. What a handler refuses it
 * throws as a `Refusal`, which `serve` turns into a status and a code.
 */
import { finished } from 'node:stream/promises'
import { codeOf } from '#common/errors.ts'
import { isSession, sessionOfWindow } from '../live/sessions.ts'
import * as users from '../live/users.ts'
import { getLocalIPs } from '../local-ips.ts'
import { journal } from '../log/journal.ts'
import { notices } from '../notices.ts'
import { demandSignupPassword } from '../rights/instance-passwords.ts'
import { Refusal } from '../rights/refusal.ts'
import { checkTokenValidity } from '../rights/tokens.ts'
import { runtime } from '../runtime.ts'
import { demandContentFolder } from '../store/disk/content-choice.ts'
import { action, named } from './handling/action.ts'
import type { Call } from './handling/router.ts'

const success = { code: 'success' }

export function getLocalNetworkInfos({ response }: Call) {
  const { protocol } = runtime.settings
  response.json({ local_ips: getLocalIPs(), protocol, port: runtime.appInfos.port })
}

/** Answers those whose checks let them pass. */
export function confirm({ response }: Call) {
  response.json(success)
}

export function checkToken({ caller, response }: Call) {
  const { header, token, token_path } = caller
  if (header === 'unreadable') throw new Refusal(401, 'invalid_authorization_header')
  // A token is checked together with its path, so one without the other counts as none.
  if (!token || !token_path)
    throw new Refusal(401, 'no_token_submitted', 'Token and/or token_path missing in headers')
  try {
    checkTokenValidity({ token, token_path, purpose: 'auth' })
  } catch (error) {
    // The client gets the code of the failed check, under the same status as a missing token.
    throw new Refusal(401, codeOf(error))
  }
  response.json(success)
}

export async function checkSignupPassword({ body, caller, response }: Call) {
  await demandSignupPassword(body.signup_password, caller)
  response.json(success)
}

export function getStoragePath({ response }: Call) {
  response.json({ pathToUserContent: runtime.pathToUserContent })
}

/** The new content folder is used from the next start on. */
export const setStoragePath = action({
  event: 'set_storage_path',
  about: named(),
  failure: () => 'Failed to set storage path',
  async run({ body: { new_path } }) {
    if (!runtime.shell) throw new Error('The storage path can be changed in the desktop program only')
    // The folder is checked first: if that fails, nothing is saved and the old path stays.
    await runtime.shell.saveNewPathToUserContent({ path: await demandContentFolder(new_path) })
    return { answer: { status: 'ok' }, details: { new_path } }
  },
})

export const restartApp = action({
  event: 'restart_app',
  about: named(),
  failure: () => 'Failed to restart',
  run: async ({ response }) => ({
    answer: { status: 'ok' },
    async afterwards() {
      // The restart waits until the answer is written out, or it could cut the connection before
      // the client hears of it. If the connection closes too early, `finished` rejects and no
      // notice goes out.
      await finished(response)
      notices.emit('restartApp')
    },
  }),
})

export async function getLogs({ response }: Call) {
  response.json({ logs: await journal.getLogs() })
}

export function downloadLog({ place, response }: Call) {
  journal.downloadLog({ filename: place.name, res: response })
}

export function getAllUsers({ response }: Call) {
  response.json(users.getAllUsers())
}

/** Each window says itself which page it shows. */
export async function updateUser({ place: { name: id }, caller, body, response }: Call) {
  const { header, sessionID } = caller
  if (header === 'unreadable') throw new Refusal(401, 'invalid_authorization_header')
  if (!sessionID) throw new Refusal(401, 'no_session_id_submitted')
  if (!isSession(sessionID)) throw new Refusal(401, 'session_not_found')
  // The window named in the address must belong to the sender's session. An unknown window has no
  // session, so it gets this 403 too, not the 404 below.
  if (sessionOfWindow.get(id) !== sessionID) throw new Refusal(403, 'not_allowed')
  const user = await users.showPage(id, body.path)
  if (!user) {
    response.status(404).json({ status: 'user not found' })
    return
  }
  response.json(user)
}
