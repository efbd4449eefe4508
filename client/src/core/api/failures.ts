import type { ErrorCode, ErrorRecord } from '#common/errors.ts'
import type { Moved } from '#common/notices.ts'
import type { Hub } from '../hub.ts'
import { HttpError, type Http } from './http.ts'
import { refusals_of_token, type Login } from './login.ts'

/** Turns a failed request into the record that callers catch, after doing what its code asks of the page. */
export function createProcessError({ http, hub, login }: { http: Http; hub: Hub; login: Login }) {
  let checking: Promise<ErrorCode | undefined> | undefined

  /** Why the server takes the login no more; nothing while it does. Requests that fail together ask once. */
  function whyLoginEnded() {
    if (login.has_ended) return 'token_does_not_exist'
    if (!login.tokenpath.token) return undefined
    const ask = async () => {
      // without an answer, words that wait for their writer's next login would be refused for good
      const refusal = await http.get('_tokenCheck', { patience: {} }).then(() => undefined, answerOf)
      checking = undefined
      return refusals_of_token.find((code) => code === refusal?.code)
    }
    return (checking ??= ask())
  }

  return async function processError(error: unknown): Promise<ErrorRecord> {
    const { code: answered, err_infos } = await answerOf(error)
    let code = answered ?? (error as ErrorRecord | undefined)?.code
    // Neither is a mishap: the first was asked for, after the second the change is made anew.
    if (code === 'ERR_CANCELED' || code === 'changed_meanwhile') return { code }

    const { moved } = (err_infos ?? {}) as Partial<Moved>
    const is_hidden = moved !== undefined && !moved.moved_to
    const is_refused = code === 'not_allowed' || code === 'folder_private' || is_hidden
    const why = is_refused ? await whyLoginEnded() : code
    if (why && refusals_of_token.includes(why)) login.end()
    // Whose login has ended is refused as a visitor would be, and not told where a folder went. Words that wait to be
    // stored wait for the next login.
    if ((code === 'not_allowed' || is_hidden) && why) code = why
    if (code === 'submitted_general_password_is_wrong' || code === 'no_general_password_submitted')
      hub.emit('app.prompt_general_password')
    if (code === 'not_allowed') hub.emit('app.notify_error', code)

    const mishap = error instanceof HttpError ? [] : [error]
    console.error(`processError – ${code ?? 'NO ERROR CODES'}`, ...mishap)
    return { code: code === 'ENOENT' ? 'folder_is_missing' : code, err_infos }
  }
}

/** What the server said. Refused downloads carry their reason as a file. */
async function answerOf(error: unknown): Promise<ErrorRecord> {
  const { status, data } = (error instanceof HttpError && error.response) || {}
  // a proxy's own words are for those who look after it
  if (status === 413 && typeof data === 'string') return { code: 'too_large_for_proxy' }
  if (!(data instanceof Blob)) return (data as ErrorRecord) ?? {}
  try {
    return JSON.parse(await data.text())
  } catch {
    return {}
  }
}
