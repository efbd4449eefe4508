import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { limited } from '../disk/queues.ts'

const derive = promisify<string, string, number, Buffer>(scrypt)

/** Somebody who tries a thousand passwords at once must not keep the threads from everybody's files. */
const deriving = limited(2)

/** The stored form of a password: its key, a dot, and the salt. */
export async function hashPassword({ password, salt }: { password: string; salt?: string }): Promise<string> {
  const text = salt ?? randomBytes(32).toString('hex')
  const key = await deriving(() => derive(password, text, 64))
  return `${key.toString('hex')}.${text}`
}

export async function checkPassword(passwords: {
  submitted_password: string
  stored_password_with_salt: string
}): Promise<boolean> {
  const stored = passwords.stored_password_with_salt
  const dot = stored.indexOf('.')
  if (dot === -1) return false
  const submitted = Buffer.from(
    await hashPassword({
      password: passwords.submitted_password,
      salt: stored.slice(dot + 1),
    }),
  )
  const expected = Buffer.from(stored)
  return submitted.length === expected.length && timingSafeEqual(submitted, expected)
}
