import type { ContentPath } from '#common/records.ts'

export interface TokenPath {
  token: string
  /** The account that is logged in. */
  token_path: ContentPath
}

/**
 * The login of the last visit, when there is one that can be read. In a frame there is none: somebody's text could hold
 * one that nobody sees, and whoever clicks on the text would click in there.
 */
export function storedToken(): TokenPath | undefined {
  if (window !== window.top) return undefined
  const text = localStorage.getItem('tokenpath')
  if (!text) return undefined
  try {
    const { token, token_path } = JSON.parse(text)
    return { token: String(token), token_path: String(token_path) }
  } catch {
    localStorage.removeItem('tokenpath')
    return undefined
  }
}

/** JSON with every unusual letter escaped, since header lines carry no others. */
export function headerText(record: Record<string, unknown>) {
  return JSON.stringify(record).replace(
    /[^\x20-\x7e]/g,
    (letter) => '\\u' + letter.charCodeAt(0).toString(16).padStart(4, '0'),
  )
}
