/*
 * Prints log lines to the console, each with the colour of its kind and the file and function that
 * logged. Values become short text, with secrets.ts consulted for strings and for the fields of
 * JSON. The flags and the keeper of errors are state of this module: init and onError set them,
 * and each call reads them as they are at that moment.
 */
import { basename, extname } from 'node:path'
import { getCallSites, inspect, styleText } from 'node:util'
import { hideSecrets, maskSecrets } from './secrets.ts'

type Log = (...values: unknown[]) => void
type Colour = Parameters<typeof styleText>[0]

const longest = 350
const [afterFile, afterOperation] = process.platform === 'win32' ? [' . ', ' : '] : [' • ', ' – ']

/** Whether the lines of requests stay away, so that what stands above them can still be read. */
let hides_requests = false

const flags = { debug: false, verbose: false, livereload: false }
const inDetail = () => flags.debug && flags.verbose

/** Where errors go besides the console: the journal moves in here. */
let keepError = (_line: string) => {}

/**
 * Takes the check as a function, since flags may change after the logger was made. Values are
 * turned into text only when the line is wanted.
 */
function kind(prefix: string, colour: Colour, prints: () => boolean): Log {
  return (...values) => {
    if (prints()) print(prefix + header() + pieces(values), colour)
  }
}

function print(line: string, colour: Colour) {
  console.log(styleText(colour, line, { stream: process.stdout }))
}

/** Names the file and the operation that logged. */
function header(): string {
  // Frame 0 is header, 1 the logger that called it, 2 whoever logged. So a logger must call header
  // itself: one more function in between would shift the frames.
  const caller = getCallSites(3)[2]
  if (!caller) return ''
  const file = basename(caller.scriptName)
  const operation = caller.functionName
  // dev-log.test.ts gives DEV-LOG.TEST, as only the last extension goes. Where the caller has no
  // name, the operation is left out.
  return (
    basename(file, extname(file)).toUpperCase() + afterFile + (operation ? operation + afterOperation : '')
  )
}

function pieces(values: unknown[]): string {
  // An error isn't cut, so its stack stays whole. Other text is masked first, while a secret that
  // crosses letter 350 is still in one piece.
  return values.map((value) => (value instanceof Error ? aboutError(value) : cut(asText(value)))).join(' / ')
}

function asText(value: unknown): string {
  if (typeof value === 'string') return maskSecrets(value)
  if (Array.isArray(value)) return value.map(asText).join(', ')
  if (value instanceof Error) return aboutError(value)
  if (typeof value !== 'object' || value === null) return String(value)
  try {
    return JSON.stringify(value, (key, part) =>
      part === undefined ? '__undefined__' : hideSecrets(key, part),
    )
  } catch {
    return inspect(value, { depth: 0 })
  }
}

function cut(text: string): string {
  return text.length > longest ? text.slice(0, longest) + '[…]' : text
}

/** A failure that carries a code was foreseen; any other needs its stack. */
function aboutError(error: Error): string {
  const text = 'code' in error ? error.message : (error.stack ?? error.message)
  return maskSecrets(error.cause instanceof Error ? `${text} (${error.cause.message})` : text)
}

export const dev = {
  log: kind('', 'white', () => true),
  logapi: kind('↓ ', 'blue', () => flags.debug || !hides_requests),
  logfunction: kind('~ ', 'magenta', () => flags.debug),
  logverbose: kind('- ', 'gray', inDetail),
  logpackets: kind('* ', 'green', inDetail),
  logsockets: kind('→ ', 'cyan', inDetail),
  logrooms: kind('¶ ', 'yellow', inDetail),

  error(...values: unknown[]) {
    // The keeper gets the line before the console does, and without colour codes.
    const line = '! ' + header() + pieces(values)
    keepError(line)
    console.error(styleText('red', line, { stream: process.stderr }))
  },

  space() {
    if (flags.verbose) console.log()
  },

  /** In a terminal, leaves requests out until it is called with `false`. */
  hideRequests(hides: boolean) {
    // Where the output goes to a file or a pipe, isTTY isn't true and requests stay in.
    hides_requests = hides && process.stdout.isTTY
  },

  isDebug: () => flags.debug,
  isLivereload: () => flags.livereload,

  onError(keep: (line: string) => void) {
    // There is one keeper: a second call replaces the first.
    keepError = keep
  },

  init({ debug, verbose, livereload }: typeof flags) {
    Object.assign(flags, { debug, verbose, livereload })
    dev.log(`Init module with debug = ${debug} verbose = ${verbose} livereload = ${livereload}`)
    if (!debug) return
    dev.log('Debug mode is enabled')
    dev.log('---')
    // Shows samples in their colours; without verbose, only logfunction and logapi pass their own
    // checks.
    for (const name of ['logfunction', 'logapi', 'logpackets', 'logsockets', 'logrooms'] as const) {
      dev[name](name)
    }
    if (verbose) print('(dev and verbose) gray for regular parsing data', 'gray')
  },
}
