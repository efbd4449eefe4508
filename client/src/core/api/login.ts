import { reactive } from 'vue'
import type { ErrorCode } from '#common/errors.ts'
import type { Hub } from '../hub.ts'
import { app_infos } from '../page/app-infos.ts'
import { headerText, storedToken, type TokenPath } from './stored-login.ts'

/** What the server says of a token that counts no more. */
export const refusals_of_token: ErrorCode[] = [
  'no_token_submitted',
  'token_does_not_exist',
  'token_path_mismatch',
  'token_purpose_mismatch',
  'token_expired',
]

/** What it says of the password of the instance. */
export const refusals_of_password: ErrorCode[] = [
  'submitted_general_password_is_wrong',
  'no_general_password_submitted',
  'no_headers_with_general_password_submitted',
]

/** Who this browser is to the server. Storage carries it from one visit to the next. */
export function createLogin({ hub }: { hub: Hub }) {
  const login = reactive({
    tokenpath: { token: '', token_path: '' } as TokenPath,
    /** That of the last visit, while the server looks at it. */
    offered: undefined as TokenPath | undefined,
    general_password: '',
    /** Somebody was logged in here, and has not logged in again since. */
    has_ended: false,
  })

  /** The next page begins without this login. Another tab may have kept a newer one, which stays. */
  function forgetToken({ token } = login.tokenpath) {
    if (storedToken()?.token === token) localStorage.removeItem('tokenpath')
  }

  /** Forgets a login that ended. */
  function resetToken(ended = login.tokenpath) {
    login.tokenpath = { token: '', token_path: '' }
    forgetToken(ended)
  }

  function know(password: string) {
    login.general_password = password
    app_infos.instance_meta.has_general_password = password !== ''
  }

  /** The login was ended elsewhere, or grew old. */
  function end() {
    const { token, token_path } = login.tokenpath
    if (!token) return
    resetToken()
    login.has_ended = true
    hub.emit('app.login_ended', { token_path })
  }

  function goOn() {
    login.tokenpath = storedToken() ?? login.tokenpath
    login.has_ended = false
    hub.emit('app.login_came_back')
  }

  // All windows of a browser log out together, and those that ask for a login go on with that of another.
  window.addEventListener('storage', ({ key, newValue }) => {
    if (key === 'tokenpath' && newValue === null) end()
    if (key === 'tokenpath' && newValue && login.has_ended) goOn()
    // and know a new password together
    if (key === 'general_password' && newValue && newValue !== login.general_password) {
      know(newValue)
      hub.emit('app.password_changed')
    }
  })

  return Object.assign(login, {
    /** The password of the instance, which the server has taken. */
    know,
    end,
    forgetToken,
    resetToken,
    keepToken(tokenpath: TokenPath) {
      login.tokenpath = tokenpath
      login.has_ended = false
      localStorage.setItem('tokenpath', JSON.stringify(tokenpath))
    },
    /** Whoever changes the instance password goes on with the new one. */
    keepGeneralPassword(password: unknown) {
      know(String(password ?? ''))
      if (password) localStorage.setItem('general_password', login.general_password)
      else localStorage.removeItem('general_password')
      hub.emit('app.password_changed')
    },
    authorization: () =>
      headerText({
        ...(login.offered ?? login.tokenpath),
        general_password: login.general_password,
        sessionID: localStorage.getItem('sessionID'),
      }),
    /** The fields that the live connection sends when somebody is logged in. */
    identity: () => (login.tokenpath.token && login.tokenpath.token_path ? { ...login.tokenpath } : {}),
  })
}

export type Login = ReturnType<typeof createLogin>
