import type { ContentPath } from '#common/records.ts'
import { codeOf } from '#common/errors.ts'
import { app_infos } from '../page/app-infos.ts'
import { storeWork } from '../page/late.ts'
import { address, type Context } from './context.ts'
import { refusals_of_password, refusals_of_token } from './login.ts'
import { headerText, storedToken, type TokenPath } from './stored-login.ts'

export function accountRequests({ http, hub, login, store, ask, answered }: Context) {
  const asking = (record: Record<string, unknown>) => ({ headers: { Authorization: headerText(record) } })

  async function submitGeneralPassword({
    password,
    remember_on_this_device = false,
  }: {
    password: string
    remember_on_this_device?: boolean
  }) {
    // whom the server knows doesn't wait for those who guess at the same address
    const sessionID = localStorage.getItem('sessionID')
    await ask(http.get('_authCheck', asking({ ...storedToken(), sessionID, general_password: password })))
    if (remember_on_this_device) localStorage.setItem('general_password', password)
    login.know(password)
    return true
  }

  async function submitFolderToken({ token, token_path }: TokenPath) {
    await ask(http.get('_tokenCheck', asking({ token, token_path })))
    login.tokenpath = { token, token_path }
    return true
  }

  /**
   * The instance password that the address or an earlier visit holds, asked for when neither is right: a link may bring
   * a former one, or one that somebody made up.
   */
  async function restoreGeneralPassword() {
    if (!app_infos.instance_meta.has_general_password) return
    const given = new URLSearchParams(location.search).get('general_password')
    const kept = localStorage.getItem('general_password')
    for (const password of new Set([given, kept])) {
      if (!password) continue
      try {
        // The live frame takes the password out of the address, so the device must remember it.
        await submitGeneralPassword({ password, remember_on_this_device: true })
        // whoever was asked for it already, because of the other one, need not answer
        if (given && password === kept) hub.emit('app.password_changed')
        return
      } catch (error) {
        const is_refused = refusals_of_password.includes(codeOf(error))
        if (is_refused && password === kept) localStorage.removeItem('general_password')
      }
    }
    hub.emit('app.prompt_general_password')
  }

  return {
    submitGeneralPassword,
    restoreGeneralPassword,
    submitFolderToken,

    /** Picks up the instance password and the login where the last visit left them. */
    async restoreLogin() {
      await restoreGeneralPassword()
      const stored = storedToken()
      if (!stored) return
      // Whoever asks for the account next finds it there, or on its way.
      login.offered = stored
      store.readFolder(stored.token_path).catch(() => {})
      await submitFolderToken(stored).catch((error) => {
        // Only the server's word ends a login; a bad connection doesn't.
        if (!refusals_of_token.includes(codeOf(error))) return (login.tokenpath = stored)
        login.resetToken(stored)
        store.drop(stored.token_path)
      })
      login.offered = undefined
    },

    async loginToFolder({ path, password }: { path: ContentPath; password: string }) {
      const { token } = await ask(
        http.post<{ token: string }>(`${address(path)}/_login`, { $password: password }),
      )
      login.keepToken({ token, token_path: path })
    },

    async logoutFromFolder() {
      const { token, token_path } = login.tokenpath
      // at once: whoever takes the tablet next may load the page while the last words still wait for the line
      login.forgetToken()
      // later, only their writer could store them, and only on this device
      await storeWork()
      login.resetToken()
      await ask(http.post(`${address(token_path)}/_logout`, { token }))
    },

    /** Fails when the password doesn't let people create accounts. */
    async checkSignupPassword({ signup_password }: { signup_password: string }) {
      await ask(http.post('_signupCheck', { signup_password }))
    },

    /** Has a recovery link mailed; the answer's data tells most of the address. */
    recoverPassword: ({ path }: { path: ContentPath }) =>
      answered(http.post<{ recovery_email_sent_to: string }>(`${address(path)}/_recoverPassword`)),

    resetPassword: ({
      path,
      new_password,
      token,
    }: {
      path: ContentPath
      new_password: string
      token: string
    }) => ask(http.post(`${address(path)}/_resetPassword`, { new_password, token })),
  }
}
