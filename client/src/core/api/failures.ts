import { isAxiosError } from 'axios'
import type { ErrorRecord } from '#common/errors.ts'
import type { Hub } from '../hub.ts'
import type { Login } from './login.ts'

/** Turns a failed request into the record that callers catch, after doing what its code asks of the page. */
export function createProcessError({ hub, login }: { hub: Hub; login: Login }) {
  return async function processError(error: unknown): Promise<ErrorRecord> {
    const { code: answered, err_infos } = await answerOf(error)
    const code = answered ?? (error as ErrorRecord | undefined)?.code
    // Neither is a mishap: the first was asked for, after the second the change is made anew.
    if (code === 'ERR_CANCELED' || code === 'changed_meanwhile') return { code }

    if (code === 'token_does_not_exist' || code === 'token_expired') login.resetToken()
    if (code === 'submitted_general_password_is_wrong' || code === 'no_general_password_submitted')
      hub.emit('app.prompt_general_password')
    if (code === 'not_allowed') hub.emit('app.notify_error', code)

    const mishap = isAxiosError(error) ? [] : [error]
    console.error(`processError – ${code ?? 'NO ERROR CODES'}`, ...mishap)
    return { code: code === 'ENOENT' ? 'folder_is_missing' : code, err_infos }
  }
}

/** What the server said. Refused downloads carry their reason as a file. */
async function answerOf(error: unknown): Promise<ErrorRecord> {
  const data: unknown = isAxiosError(error) ? error.response?.data : undefined
  if (!(data instanceof Blob)) return (data as ErrorRecord) ?? {}
  try {
    return JSON.parse(await data.text())
  } catch {
    return {}
  }
}
