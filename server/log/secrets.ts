/** The names under which passwords and tokens travel; their values are never logged. */
const names = [
  '$password',
  'password',
  'new_password',
  'submitted_password',
  'general_password',
  'signup_password',
  'token',
  'superadmintoken',
  'bin_key',
  'authorization',
  'passphrase',
  'pass',
]
const hidden = '***'

const any = names.map((name) => name.replace('$', '\\$')).join('|')
const inJSON = new RegExp(`("(?:${any})"\\s*:\\s*)"(?:[^"\\\\]|\\\\.)*(?:"|$)`, 'gi')
/** In addresses, also in one that is a value of another (`%3D`). */
const inAddress = new RegExp(`(?<![\\w$])((?:${any})(?:=|%3D))[^&\\s"'#]+`, 'gi')

/** Of a whole book that somebody sends, nobody wants more in a log, and the search would fail. */
const longest = 20_000

export function maskSecrets(text: string): string {
  return text.slice(0, longest).replace(inJSON, `$1"${hidden}"`).replace(inAddress, `$1${hidden}`)
}

/** A replacer for `JSON.stringify`. */
export function hideSecrets(key: string, value: unknown): unknown {
  if (value && names.includes(key.toLowerCase())) return hidden
  return typeof value === 'string' ? maskSecrets(value) : value
}
