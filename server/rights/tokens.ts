import { randomBytes } from 'node:crypto'
import path from 'node:path'
import { CodedError, codeOf } from '#common/errors.ts'
import { isAccount } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { dev } from '../log/dev-log.ts'
import { notices } from '../notices.ts'
import { runtime } from '../runtime.ts'
import { writeWhole } from '../store/disk/aside.ts'
import { readOfRoot } from '../store/disk/content-folder.ts'
import { isClockTrusted, noteDate } from '../store/disk/purge-clock.ts'
import { takeTurns } from '../store/disk/queues.ts'
import { giveWay, sideBySide } from '../store/disk/slices.ts'
import { readFolderMeta } from '../store/folder.ts'
import { digest_mark, digestOf } from './secrets.ts'

type Purpose = 'auth' | 'password_reset'

interface TokenRecord {
  token_path: ContentPath
  issued: number
  purpose?: Purpose
  expires_in_minutes?: number
  /** The digest of the last password of the place that came with it. */
  given?: string
  /** Of the password with which somebody logged in, or which they set since. */
  password_digest?: string
}

interface Claim {
  token: string
  token_path: ContentPath
  purpose: Purpose
}

/**
 * Of one account, which no more devices use. All logins are written with each new one: once there are many, since somebody
 * logs in to a thousand accounts on and on, the devices of three classes must do.
 */
const mostLogins = () => (tokens.size < 20_000 ? 500 : 100)

const hour = 3_600_000
const day_in_minutes = 60 * 24

/** From the digest of each token to what it opens; the tokens themselves are known to their holders alone. */
const tokens = new Map<string, TokenRecord>()
let file: string | undefined
let clean_up: NodeJS.Timeout | undefined
let waiting: Promise<void> | undefined

/** Reads the tokens of the content folder and keeps them free of expired ones. */
export async function init() {
  try {
    await noteDate()
    file = path.join(runtime.pathToUserContent, 'tokens.json')
    await load(file)
    clearInterval(clean_up)
    clean_up = setInterval(() => void tidy('Error during token cleanup:'), hour).unref()
    await tidy('Error during initial token cleanup:')
    dev.log('Auth module initialized successfully')
  } catch (error) {
    dev.error('Error initializing auth module:', error)
    throw error
  }
}

async function load(full_path: string) {
  const text = await readOfRoot(runtime.pathToUserContent, path.basename(full_path))
  tokens.clear()
  if (!text) return updateTokensFile()
  let changed = false
  for (const [key, record] of Object.entries(parse(text, full_path))) {
    const digested = key.startsWith(digest_mark)
    // an older version let people log in as a space, too
    const opens = isAccount(record.token_path)
    if (opens) tokens.set(digested ? key : digestOf(key), record)
    changed ||= !digested || !opens
  }
  if (changed) await updateTokensFile()
  await endFormerLogins()
}

const digestOfPassword = async (account: ContentPath) =>
  digestOf(String((await readFolderMeta(account)).$password))

/** An account may have gone or got another password by hand, or just before a crash that left its logins. */
async function endFormerLogins() {
  const by_account = Map.groupBy(tokens.values(), ({ token_path }) => token_path)
  const former = await sideBySide([...by_account], async ([account, logins]) => {
    try {
      const digest = await digestOfPassword(account)
      return logins.filter(({ password_digest = digest }) => password_digest !== digest)
    } catch (error) {
      return codeOf(error) === 'ENOENT' ? logins : []
    }
  })
  const ended = new Set(former.flat())
  await removeTokens((record) => ended.has(record))
}

function parse(text: string, full_path: string): Record<string, TokenRecord> {
  try {
    return JSON.parse(text)
  } catch {
    throw new CodedError(
      'content_incomplete',
      `${full_path} is damaged. Remove it, then start tresk again: everybody will have to log in anew.`,
    )
  }
}

async function tidy(complaint: string) {
  await removeObsoleteTokens().catch((error) => dev.error(complaint, error))
}

export function createAndStoreToken({
  path_to_folder: token_path,
  purpose = 'auth',
  expires_in_minutes,
  password,
}: {
  path_to_folder: ContentPath
  purpose?: Purpose
  expires_in_minutes?: number
  /** In its stored form. */
  password?: string
}): string {
  const token = drawToken()
  const record: TokenRecord = { token_path, issued: Date.now(), purpose, expires_in_minutes }
  if (password) record.password_digest = digestOf(password)
  tokens.set(digestOf(token), record)
  dev.logfunction('New token for', { token_path, purpose })
  const logins = digestsOf((other) => other.token_path === token_path && purposeOf(other) === 'auth')
  const oldest = new Set(logins.slice(0, -mostLogins()))
  if (oldest.size) removeTokens((_record, digest) => oldest.has(digest)).catch(complain)
  else saveSoon()
  return token
}

/** Fails with the reason when the token doesn't open the path for the purpose. */
export function checkTokenValidity({ token, token_path, purpose }: Claim) {
  const record = tokens.get(digestOf(token))
  if (!record) throw new CodedError('token_does_not_exist')
  if (record.token_path !== token_path) throw new CodedError('token_path_mismatch')
  if (purposeOf(record) !== purpose) throw new CodedError('token_purpose_mismatch')
  if (hasExpired(record)) throw new CodedError('token_expired')
}

/** Whether the password of the place came with this login before: its holder has nothing to guess. */
export const hasGiven = (token: string, password: string) =>
  tokens.get(digestOf(token))?.given === digestOf(password)

export function noteGiven(token: string, password: string) {
  const record = tokens.get(digestOf(token))
  if (!record || hasGiven(token, password)) return
  record.given = digestOf(password)
  saveSoon()
}

export async function removeObsoleteTokens(): Promise<number> {
  const now = Date.now()
  const removed = await removeTokens((record) => hasExpired(record, now))
  if (removed) dev.log(`Cleaned up ${removed} expired tokens`)
  return removed
}

export async function revokeToken({ token_to_revoke }: { token_to_revoke: string }) {
  const ended = digestOf(token_to_revoke)
  await removeTokens((_record, digest) => digest === ended)
}

/**
 * Ends all logins of an account that is gone or has a new password, but the one that set it. Never fails: they open
 * nothing even while their file can't be written.
 */
export async function endLogins(token_path: ContentPath, { except }: { except?: string } = {}) {
  const kept = except && digestOf(except)
  const isEnded = (record: TokenRecord, digest: string) => record.token_path === token_path && digest !== kept
  const count = await removeTokens(isEnded, token_path).catch(complain)
  if (count) dev.log(`Ended ${count} login(s) of ${token_path}`)
  const own = kept ? tokens.get(kept) : undefined
  if (own?.token_path !== token_path) return
  const goOn = async () => {
    own.password_digest = await digestOfPassword(token_path)
    await updateTokensFile()
  }
  await goOn().catch(complain)
}

/**
 * To be done with the change, or one that a thief had prepared could set the next password, and so could a link in the
 * mails of a former address.
 */
export const endFormerLoginsOf =
  (account: ContentPath, { except }: { except?: string } = {}) =>
  async (changed: Fields) => {
    if ('$password' in changed) await endLogins(account, { except })
    else if ('email' in changed)
      await removeTokens((record) => record.token_path === account && purposeOf(record) !== 'auth').catch(
        complain,
      )
  }

type Test = (record: TokenRecord, digest: string) => boolean

/** The oldest come first. There may be many: a list of all would take ten times as long. */
function digestsOf(test: Test): string[] {
  const found: string[] = []
  for (const [digest, record] of tokens) if (test(record, digest)) found.push(digest)
  return found
}

async function removeTokens(ends: Test, account?: ContentPath): Promise<number> {
  const ended = digestsOf(ends)
  for (const digest of ended) tokens.delete(digest)
  // who logged out before may have left work behind
  if (ended.length || (account && isAccount(account))) notices.emit('loginsEnded', account)
  if (ended.length === 0) return 0
  await updateTokensFile()
  return ended.length
}

/** Writes all tokens as they stand when the file's turn comes: one write serves all who ask for it until then. */
export async function updateTokensFile() {
  if (!file) throw new Error('Auth module not initialized. Call auth.init() first.')
  const full_path = file
  waiting ??= takeTurns(full_path, async () => {
    await giveWay()
    waiting = undefined
    return writeWhole(full_path, JSON.stringify(Object.fromEntries(tokens), null, 2))
  })
  await waiting
}

const complain = (error: unknown) => dev.error('Failed to save tokens:', error)

function saveSoon() {
  updateTokensFile().catch(complain)
}

const purposeOf = (record: TokenRecord): Purpose => record.purpose ?? 'auth'

/** Links of mails end by the clock, whatever it shows: also those of an hour in which it was months ahead. */
function hasExpired({ issued, expires_in_minutes }: TokenRecord, now = Date.now()) {
  const lifetime = expires_in_minutes || (runtime.settings.tokenIsValidForXDays || 60) * day_in_minutes
  const age = (now - issued) / 60_000
  return expires_in_minutes === undefined ? isClockTrusted() && age > lifetime : Math.abs(age) > lifetime
}

const drawToken = () => randomBytes(32).toString('hex')
