import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { LRUCache } from 'lru-cache'
import { limited } from '../disk/queues.ts'

const derive = promisify<string, string, number, Buffer>(scrypt)

/** Somebody who tries a thousand passwords at once must not keep the threads from everybody's files. */
const deriving = limited(2)

/**
 * From stored passwords that somebody has set or given since the start to marks of them: from then on, a test takes no time,
 * however many others are tried at the same address.
 */
const marks = new LRUCache<string, Buffer>({ max: 20_000 })

const markOf = (password: string, stored: string) =>
  createHash('sha256').update(stored).update(password).digest()

/** The stored form of a password: its key, a dot, and the salt. */
export async function hashPassword({ password, salt }: { password: string; salt?: string }): Promise<string> {
  const text = salt ?? randomBytes(32).toString('hex')
  const key = await deriving(() => derive(password, text, 64))
  const stored = `${key.toString('hex')}.${text}`
  if (!salt) marks.set(stored, markOf(password, stored))
  return stored
}

export async function checkPassword(passwords: {
  submitted_password: string
  stored_password_with_salt: string
}): Promise<boolean> {
  const { submitted_password: password, stored_password_with_salt: stored } = passwords
  const dot = stored.indexOf('.')
  if (dot === -1) return false
  const mark = markOf(password, stored)
  const known = marks.get(stored)
  if (known) return timingSafeEqual(mark, known)
  const submitted = Buffer.from(await hashPassword({ password, salt: stored.slice(dot + 1) }))
  const expected = Buffer.from(stored)
  const is_right = submitted.length === expected.length && timingSafeEqual(submitted, expected)
  if (is_right) marks.set(stored, mark)
  return is_right
}
