import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { CodedError } from '#common/errors.ts'
import { runtime, type Settings } from './runtime.ts'

/** Those without a default. */
const others = ['url', 'slow_down_after', 'default_admin_password'] satisfies (keyof Settings)[]

export function readJSON(file: string) {
  const bytes = readFileSync(path.resolve(runtime.appRoot, file))
  // editors and shells of Windows mark the encoding, and one of them writes another one
  const text = bytes.toString(bytes[0] === 0xff ? 'utf16le' : 'utf8')
  return JSON.parse(text.replace(/^\uFEFF/, ''))
}

/** The defaults, with each top-level key that an override file has in place of theirs. */
export function readSettings(): Settings {
  const base: Settings = readJSON('settings_base.json')
  const other = process.argv.find((argument) => argument.startsWith('--settings='))
  const file = other ? other.slice('--settings='.length) : 'settings.json'
  runtime.settings_file = path.resolve(runtime.appRoot, file)
  if (!existsSync(runtime.settings_file)) {
    // starting without it would use the everyday content
    if (other) stop(`The settings file ${file} does not exist.`)
    console.log("INDEX / didn't find override settings, using base settings")
    return base
  }
  try {
    const own = readJSON(file)
    console.log(`INDEX / found override ${file}`)
    const unknown = Object.keys(own ?? {}).filter(
      (name) => !(name in base) && !others.includes(name as never),
    )
    for (const name of unknown)
      console.warn(`${file}: tresk knows no setting "${name}". Is it spelt as in settings_base.json?`)
    return tidied({ ...base, ...own })
  } catch (error) {
    const { message } = error as Error
    console.error(`ERROR: Invalid ${file} file`)
    console.error(`The ${file} file exists but contains invalid JSON syntax.`)
    console.error('Error details:', message)
    if (/escape/i.test(message)) console.error('In paths, write / in place of \\, such as "D:/tresk".')
    stop(`\nPlease fix the JSON syntax in ${file} or remove the file.`)
  }
}

/** Whoever writes the settings may put a number between quotes, or a slash behind the address. */
function tidied(settings: Settings): Settings {
  const asNumber = (value: unknown) =>
    (typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value) as number
  const { desired_port, redirect_port, url } = settings
  return {
    ...settings,
    desired_port: asNumber(desired_port),
    redirect_port: asNumber(redirect_port),
    ...(typeof url === 'string' && { url: url.replace(/\/+$/, '') }),
  }
}

/** Refuses the values with which there is no server. */
export function demandUsable(settings: Settings) {
  const { protocol, desired_port, redirect_port, contentPath } = settings
  const isPort = (value: unknown) => Number.isInteger(value) && Number(value) >= 0 && Number(value) < 65_536
  if (protocol !== 'https' && protocol !== 'http') refuse('protocol', '"https" or "http"')
  if (!isPort(desired_port)) refuse('desired_port', 'the number of a port, such as 8080')
  if (redirect_port !== '' && !isPort(redirect_port))
    refuse('redirect_port', 'the number of a port, such as 80, or ""')
  for (const [name, least] of [['lruCacheMax', 0] as const, ['lruCacheMaxSize', 1] as const])
    if (!Number.isInteger(settings[name]) || settings[name] < least) refuse(name, `a number from ${least} on`)
  // "D:\tresk" holds a tab, since \t is one
  if (typeof contentPath !== 'string' || /[\u0000-\u001f]/.test(contentPath))
    refuse('contentPath', 'the path of a folder, with / in place of \\, such as "D:/tresk"')
}

/** Ends the start with one sentence. */
export function refuse(name: keyof Settings, advice: string, before = ''): never {
  const message = `${before}In ${runtime.settings_file}, "${name}" must be ${advice}.`
  throw new CodedError('settings_unusable', message)
}

export function stop(advice: string): never {
  console.error(advice)
  process.exit(1)
}
