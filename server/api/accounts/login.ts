/*
 * Defines the four actions by which a folder's account logs in, logs out, asks for a new password
 * by mail and sets it. They only translate: each takes the folder's path from the request, hands
 * the work to the rights or recovery functions, and shapes the answer. Login ends in a token,
 * logout revokes one, and a reset uses the token from the mailed link.
 */
import { dev } from '../../log/dev-log.ts'
import { login } from '../../rights/login.ts'
import { without } from '../../rights/shown.ts'
import { createAndStoreToken, revokeToken } from '../../rights/tokens.ts'
import { first_account } from '../../runtime.ts'
import { action, named } from '../handling/action.ts'
import { recoverPassword, resetPassword } from './recover-password.ts'
import { tellFolderUpdated } from '../handling/tell.ts'

/** Whoever knows the password of a folder gets a token that logs in as that folder. */
export const loginToFolder = action({
  event: 'login_to_folder',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to login to folder ${place.path_to_folder}`,
  async run({ place: { path_to_folder }, body, caller, response }) {
    dev.logapi({ path_to_folder })
    // The answer carries a token, which no browser or proxy may keep a copy of.
    response.set('Cache-Control', 'no-store')
    const submitted_password = typeof body.$password === 'string' ? body.$password : ''
    const { from, sessionID: browser } = caller
    const password = await login({ path_to_folder, submitted_password, from, browser })
    if (path_to_folder === first_account) dev.hideRequests(false)
    // The token is made with the password that login returned, not with the text that was
    // submitted.
    const token = createAndStoreToken({ path_to_folder, password })
    dev.logpackets(`Successfully logged in to folder ${path_to_folder}`)
    return { answer: { status: 'ok', token } }
  },
})

/** Ends the token of the body, whoever holds it. */
export const logoutFromFolder = action({
  event: 'logout_from_folder',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to logout from folder ${place.path_to_folder}`,
  async run({ place: { path_to_folder }, body: { token } }) {
    dev.logapi({ path_to_folder })
    // Without a token in the form of a string there is nothing to revoke, and the answer is "ok"
    // all the same.
    if (typeof token === 'string') await revokeToken({ token_to_revoke: token })
    dev.logpackets(`Successfully logged out from folder ${path_to_folder}`)
    return { answer: { status: 'ok' } }
  },
})

export const recoverPasswordOfFolder = action({
  event: 'recover_password',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to recover password for ${place.path_to_folder}`,
  async run({ place: { path_to_folder }, caller: { from } }) {
    // A repeated request within five minutes can get the earlier answer back, so the success
    // logged below doesn't prove that another mail went out.
    const answer = await recoverPassword({ path_to_folder, from })
    dev.logpackets(`Successfully recovered password for ${path_to_folder}`)
    return { answer }
  },
})

export const resetPasswordOfFolder = action({
  event: 'reset_password',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to reset password for ${place.path_to_folder}`,
  async run({ place: { path_to_folder }, body: { token, new_password } }) {
    dev.logapi({ path_to_folder })
    // Both values come from the body unchecked in type: resetPassword itself refuses what isn't a
    // non-empty string.
    const changed = await resetPassword({ path_to_folder, token, new_password })
    dev.logpackets(`Successfully reset password for ${path_to_folder}`)
    return {
      answer: { status: 'ok' },
      // The changed fields include the new password's hash, which is taken out before others are
      // told of the update.
      afterwards: () => tellFolderUpdated(path_to_folder, without(changed, ['$password'])),
    }
  },
})
