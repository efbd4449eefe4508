/*
 * Exercises the login and password-reset tokens against a real tokens.json in a temporary content
 * folder. The module under test keeps its tokens in one Map, so calling init again reads the file
 * afresh and stands for a restart of the server. Tokens are issued synchronously while their file
 * is written in the background, which is why a test that looks at the file or restarts first
 * awaits updateTokensFile. Time is moved by faking the date alone, and accounts are changed
 * through their stored meta.
 */
import { mkdir, readFile, rename, rm, rmdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { codeOf } from '#common/errors.ts'
import { runtime } from '../runtime.ts'
import { saveMetaAtPath } from '../store/meta-file.ts'
import { makeTestContent } from '../store/testing/content.ts'
import * as tokens from './tokens.ts'

const ana = 'authors/ana'
const minute = 60_000
/**
 * Worked out at each call, since the content folder is only known once beforeEach has made it.
 */
const file = () => path.join(runtime.pathToUserContent, 'tokens.json')
const stored = async () => JSON.parse(await readFile(file(), 'utf8')) as Record<string, object>
const login = (path_to_folder = ana, password?: string) =>
  tokens.createAndStoreToken({ path_to_folder, password })
const setPassword = (account: string, $password: string) =>
  saveMetaAtPath({ relative_path: account, meta: { $password } })
const resetToken = () =>
  tokens.createAndStoreToken({ path_to_folder: ana, purpose: 'password_reset', expires_in_minutes: 60 })

/** The reason why a token is refused, or nothing. */
function problem(token: string, token_path = ana, purpose: 'auth' | 'password_reset' = 'auth') {
  try {
    tokens.checkTokenValidity({ token, token_path, purpose })
  } catch (error) {
    return codeOf(error)
  }
}

let cleanUp: () => Promise<void>
beforeEach(async () => {
  cleanUp = await makeTestContent()
  // the clock has been right for long
  await writeFile(
    path.join(runtime.pathToUserContent, '.bin-purge.json'),
    JSON.stringify({ seen: Date.now() }),
  )
  for (const account of [ana, 'authors/ben']) {
    await mkdir(path.join(runtime.pathToUserContent, account), { recursive: true })
    await setPassword(account, 'old')
  }
  await tokens.init()
})
// Joins or follows the writes still queued by saveSoon, so that none of them lands in a folder
// that is being removed.
afterEach(async () => {
  vi.useRealTimers()
  await tokens.updateTokensFile()
  await cleanUp()
})

describe('tokens', () => {
  it('open one path for one purpose', () => {
    const token = login()
    expect(token).toMatch(/^[0-9a-f]{64}$/)
    expect(problem(token)).toBeUndefined()
    expect(problem(token, 'authors/ben')).toBe('token_path_mismatch')
    expect(problem(token, ana, 'password_reset')).toBe('token_purpose_mismatch')
    expect(problem(resetToken())).toBe('token_purpose_mismatch')
    expect(problem('constructor')).toBe('token_does_not_exist')
  })

  it('outlive a restart without being readable in their file', async () => {
    const token = login()
    await tokens.updateTokensFile()
    expect(await readFile(file(), 'utf8')).not.toContain(token)
    await tokens.init()
    expect(problem(token)).toBeUndefined()
  })

  it('stop the start when their file is damaged, and say which one it is', async () => {
    await writeFile(file(), '{')
    await expect(tokens.init()).rejects.toThrow(file())
  })

  it('written in clear by an older version are hidden when they are read, and those of spaces end', async () => {
    const [token, of_space] = ['ab'.repeat(32), 'cd'.repeat(32)]
    const issued = Date.now()
    const older = { [token]: { token_path: ana, issued }, [of_space]: { token_path: 'spaces/a', issued } }
    await writeFile(file(), JSON.stringify(older))
    await tokens.init()
    expect(problem(token)).toBeUndefined()
    expect(problem(of_space, 'spaces/a')).toBe('token_does_not_exist')
    expect(await readFile(file(), 'utf8')).not.toContain(token)
  })

  it('end after their time', async () => {
    // Only the date is faked: the real timers go on serving the file queue and whatever else is
    // awaited.
    vi.useFakeTimers({ toFake: ['Date'] })
    const [token, reset] = [login(), resetToken()]
    vi.advanceTimersByTime(61 * minute)
    expect(problem(reset, ana, 'password_reset')).toBe('token_expired')
    expect(problem(token)).toBeUndefined()
    // Together with the 61 minutes before, the login is now exactly 30 days old. An age must
    // exceed the lifetime to expire, so it still holds, and one more minute ends it. The reset
    // token was still stored, hence two are removed.
    vi.advanceTimersByTime(30 * 24 * 60 * minute - 61 * minute)
    expect(problem(token)).toBeUndefined()
    vi.advanceTimersByTime(minute)
    expect(await tokens.removeObsoleteTokens()).toBe(2)
    expect(await stored()).toEqual({})
  })

  it('outlive a clock that is months ahead, except those of mails', async () => {
    vi.useFakeTimers({ toFake: ['Date'] })
    const [token, reset] = [login(), resetToken()]
    // A login expires only while the clock is trusted, so this leap of 70 days leaves it alone. A
    // token with its own minutes is measured by the clock regardless.
    vi.advanceTimersByTime(70 * 24 * 60 * minute)
    expect(problem(reset, ana, 'password_reset')).toBe('token_expired')
    await tokens.removeObsoleteTokens()
    expect(problem(token)).toBeUndefined()
    const early = resetToken()
    // The token issued during the leap now has an age of about minus 70 days. Its absolute value
    // is compared with the 60 minutes, so a date in the future doesn't prolong it.
    vi.setSystemTime(Date.now() - 70 * 24 * 60 * minute)
    expect(problem(early, ana, 'password_reset')).toBe('token_expired')
    await tokens.updateTokensFile()
    await tokens.init()
    expect(problem(token)).toBeUndefined()
  })

  it('stop the start when their file is out of reach, and are still there afterwards', async () => {
    login()
    await tokens.updateTokensFile()
    const kept = `${file()}.kept`
    const cloud = path.join(runtime.pathToUserContent, '.tokens.json.icloud')
    await rename(file(), kept)
    // A folder in place of the file, then the placeholder that iCloud leaves for a file it has not
    // downloaded. Either must be told from a missing file, for which load would write a new one
    // and lose the logins.
    for (const inTheWay of [() => mkdir(file()), () => writeFile(cloud, '')]) {
      await inTheWay()
      await expect(tokens.init()).rejects.toMatchObject({ code: 'content_incomplete' })
      await Promise.all([file(), cloud].map((place) => rm(place, { recursive: true, force: true })))
    }
    await rename(kept, file())
    await tokens.init()
    expect(Object.keys(await stored())).toHaveLength(1)
  })

  it('end with a new password, except the one that set it', async () => {
    const [kept, other, bens] = [login(), login(), login('authors/ben')]
    await tokens.endLogins(ana, { except: kept })
    // The arrow keeps the index that map passes from arriving as the token_path of problem.
    expect([kept, other].map((token) => problem(token))).toEqual([undefined, 'token_does_not_exist'])
    expect(problem(bens, 'authors/ben')).toBeUndefined()
    expect(Object.keys(await stored())).toHaveLength(2)
  })

  it('end at the next start when the server was killed before, or somebody changed the account by hand', async () => {
    // Issued without a password, this login has no password_digest and counts as current while the
    // account can be read: only the loss of its folder ends it.
    const bens = login('authors/ben')
    const [kept, other] = [login(ana, 'old'), login(ana, 'old')]
    const who_is_in = async () => {
      await tokens.init()
      return [!problem(kept), !problem(other), !problem(bens, 'authors/ben')]
    }
    await tokens.updateTokensFile()
    expect(await who_is_in()).toEqual([true, true, true])
    const before = await readFile(file())
    await setPassword(ana, 'new')
    // Removes the other login and gives the kept one the digest of the new password, without which
    // the next start would end it too.
    await tokens.endLogins(ana, { except: kept })
    await rm(path.join(runtime.pathToUserContent, 'authors/ben'), { recursive: true })
    expect(await who_is_in()).toEqual([true, false, false])
    // Puts back the file from before the change, as a crash would leave it: both logins of ana
    // carry the digest of the old password again.
    await writeFile(file(), before)
    expect(await who_is_in()).toEqual([false, false, false])
  })

  it('end with their folder, also when that can’t be written down', async () => {
    const token = login()
    await tokens.updateTokensFile()
    // A folder at the file's place makes the write fail. The token is deleted from the Map before
    // that, and endLogins only logs the error.
    await rm(file())
    await mkdir(file())
    await tokens.endLogins(ana)
    expect(problem(token)).toBe('token_does_not_exist')
    // Otherwise the write in afterEach would fail as well.
    await rmdir(file())
  })

  it('of the oldest logins end, so that nobody fills the file by logging in', async () => {
    const [mail, bens, first, second] = [resetToken(), login('authors/ben'), login(), login()]
    // With first and second this makes 501 logins of ana, one above the limit of 500, so only the
    // oldest goes. Reset tokens and other accounts don't count.
    for (let n = 0; n < 499; n++) login()
    expect([first, second].map((token) => problem(token))).toEqual(['token_does_not_exist', undefined])
    expect(problem(bens, 'authors/ben')).toBeUndefined()
    expect(problem(mail, ana, 'password_reset')).toBeUndefined()

    // somebody has logged in to account after account
    const many = Array.from({ length: 20_000 }, (_, n) => [`sha256:${n}`, { token_path: 'authors/ben' }])
    await tokens.updateTokensFile()
    await writeFile(file(), JSON.stringify({ ...(await stored()), ...Object.fromEntries(many) }))
    await tokens.init()
    // With more than 20,000 tokens the limit is 100, so the first of these logins already cuts
    // ana's 500 down, and the newest 60 stay.
    const two_classes = Array.from({ length: 60 }, () => login())
    expect(problem(two_classes[0]!)).toBeUndefined()
    await tokens.updateTokensFile()
    const anas = Object.values(await stored()).filter(
      (record) => 'token_path' in record && record.token_path === ana,
    )
    // The 100 logins that are left and the reset token, which has the same token_path.
    expect(anas).toHaveLength(101)
  })
})
