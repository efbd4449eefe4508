import { relay_path, relay_query } from '#common/shared-texts.ts'
import { markFields } from '#common/field-marks.ts'
import type { ErrorRecord } from '#common/errors.ts'
import type { ContentPath } from '#common/records.ts'
import { address, type Context } from './context.ts'
import { HttpError } from './http.ts'
import { headerText } from './stored-login.ts'

export function sharedTextRequests({ http, login }: Context) {
  return {
    /**
     * The way to everybody who edits the same text. Browsers add no headers to it, so the login is its protocol. With
     * the `key`, what was written until one's right to it ended can be stored a moment later.
     */
    openSharedText(id: string, key: string): WebSocket {
      const server = `${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}${relay_path}?${relay_query}=${id}`
      const protocol = btoa(headerText({ ...JSON.parse(login.authorization()), last_words: key })).replace(
        /[+/=]/g,
        (sign) => ({ '+': '-', '/': '_' })[sign] ?? '',
      )
      return new WebSocket(server, protocol)
    },

    /** Answers with what others have saved meanwhile, when nothing was stored for that reason. */
    async storeLastWords({
      path,
      field,
      known,
      ...words
    }: {
      path: ContentPath
      field: string
      known: string
      key: string
      text: string
    }): Promise<string | undefined> {
      const headers = { 'If-Match': markFields({ [field]: known }) }
      try {
        await http.post(`${address(path)}/_lastWords`, words, { headers })
      } catch (error) {
        const refusal = error instanceof HttpError ? (error.response?.data as ErrorRecord) : undefined
        if (refusal?.code === 'changed_meanwhile') return String(refusal.err_infos)
        throw refusal ?? error
      }
    },
  }
}
