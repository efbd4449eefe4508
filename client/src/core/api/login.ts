import { reactive } from 'vue'
import type { ContentPath } from '#common/records.ts'

export interface TokenPath {
  token: string
  /** The account that is logged in. */
  token_path: ContentPath
}

/** Who this browser is to the server. Storage carries it from one visit to the next. */
export function createLogin() {
  const login = reactive({
    tokenpath: { token: '', token_path: '' } as TokenPath,
    general_password: '',
  })

  /** The login of the last visit, when there is one that can be read. */
  function storedToken(): TokenPath | undefined {
    try {
      const { token, token_path } = JSON.parse(localStorage.getItem('tokenpath') ?? '')
      return { token: String(token), token_path: String(token_path) }
    } catch {
      localStorage.removeItem('tokenpath')
      return undefined
    }
  }

  return Object.assign(login, {
    storedToken,
    keepToken(tokenpath: TokenPath) {
      login.tokenpath = tokenpath
      localStorage.setItem('tokenpath', JSON.stringify(tokenpath))
    },
    /** Forgets a login that ended. Another tab may have kept a newer one, which stays. */
    resetToken(ended = login.tokenpath) {
      login.tokenpath = { token: '', token_path: '' }
      if (storedToken()?.token === ended.token) localStorage.removeItem('tokenpath')
    },
    authorization: () =>
      headerText({
        ...login.tokenpath,
        general_password: login.general_password,
        sessionID: localStorage.getItem('sessionID'),
      }),
    /** The fields that the live connection sends when somebody is logged in. */
    identity: () => (login.tokenpath.token && login.tokenpath.token_path ? { ...login.tokenpath } : {}),
  })
}

export type Login = ReturnType<typeof createLogin>

/** JSON with every unusual letter escaped, since header lines carry no others. */
export function headerText(record: Record<string, unknown>) {
  return JSON.stringify(record).replace(
    /[^\x20-\x7e]/g,
    (letter) => '\\u' + letter.charCodeAt(0).toString(16).padStart(4, '0'),
  )
}
