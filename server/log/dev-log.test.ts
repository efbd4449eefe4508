/*
 * Checks what the logger prints under each set of flags, how it shortens and masks values, and
 * which errors it hands on. Console output is caught in lines and handed-on errors in kept, both
 * emptied before each test. The flags live in the logger's module, so they are switched off again
 * after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { dev } from './dev-log.ts'

let lines: string[]
const kept: string[] = []
dev.onError((line) => kept.push(line))

beforeEach(() => {
  lines = []
  kept.length = 0
  const keep = (line: string) => void lines.push(line)
  vi.spyOn(console, 'log').mockImplementation(keep)
  vi.spyOn(console, 'error').mockImplementation(keep)
  // Without colour codes, the lines can be compared as plain text.
  vi.stubEnv('NO_COLOR', '1')
})
afterEach(() => {
  // init prints a line itself, so it runs while the console is still mocked.
  dev.init({ debug: false, verbose: false, livereload: false })
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

const details = ['logverbose', 'logpackets', 'logsockets', 'logrooms'] as const

test('the flags choose what is printed', () => {
  const printed = (flags: { debug: boolean; verbose: boolean }) => {
    dev.init({ ...flags, livereload: false })
    // Drops what init has just printed, which in debug mode includes samples of the kinds.
    lines = []
    for (const name of ['log', 'logapi', 'error', 'logfunction', ...details] as const) dev[name](name)
    return lines.map((line) => line.split(' – ').at(-1))
  }
  const always = ['log', 'logapi', 'error']
  expect(printed({ debug: false, verbose: false })).toEqual(always)
  expect(printed({ debug: false, verbose: true })).toEqual(always)
  expect(printed({ debug: true, verbose: false })).toEqual([...always, 'logfunction'])
  expect(printed({ debug: true, verbose: true })).toEqual([...always, 'logfunction', ...details])
})

test('a line names the file and the operation, then shows each value in short', () => {
  // Its name is part of the expected header, so it can't be an anonymous function.
  function setupApp() {
    dev.log('Kept in', 3, ['a', 'b'], { detailed: undefined, none: null }, 'x'.repeat(2000))
  }
  setupApp()
  const [from, ...pieces] = lines[0]!.split(' / ')
  expect(from).toBe('DEV-LOG.TEST • setupApp – Kept in')
  expect(pieces).toEqual(['3', 'a, b', '{"detailed":"__undefined__","none":null}', `${'x'.repeat(350)}[…]`])
})

test('no line carries a password or a token', () => {
  // The quotes are escaped in the JSON below: a mask that ended at the first of them would leave
  // the second word behind.
  const secret = 'hunter2 "quoted"'
  const record = {
    $password: secret,
    mailer: { auth: { user: 'me', pass: secret } },
    token_path: 'authors/me',
  }
  dev.log(record, JSON.stringify({ general_password: secret }))
  dev.log('https://localhost/+s/p?make_preview=true&superadmintoken=c0ffee&display=all')
  dev.error(new Error('failed at /reset-password?token=c0ffee&path=authors%2Fme'))
  const all = lines.join('\n') + kept.join('\n')
  expect(all).not.toMatch(/hunter2|quoted|c0ffee/)
  for (const harmless of ['authors/me', 'make_preview=true', 'display=all', 'path=authors%2Fme']) {
    expect(all).toContain(harmless)
  }
})

test('a whole book in a message fails nowhere', () => {
  // Masking comes before shortening: five million letters turn into three stars, so the line still
  // ends with its closing quote and not with […].
  dev.error(`Failed to create "${'"token":"'}${'a'.repeat(5_000_000)}"`)
  expect(kept).toEqual([expect.stringMatching(/"token":"\*\*\*"$/)])
})

test('errors are handed to whoever keeps them', () => {
  dev.error('The disk is full')
  expect(kept).toEqual([expect.stringMatching(/^! DEV-LOG\.TEST • .*The disk is full$/)])
})
