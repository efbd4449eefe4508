import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { LRUCache } from 'lru-cache'
import { limited, lineNow, workFor } from '../disk/queues.ts'

const scrypted = promisify<string, string, number, Buffer>(scrypt)

/** Somebody who tries a thousand passwords at once must not keep the threads from everybody's files. */
const deriving = limited(2)

/** How many keys were derived for each since the start. Some slips are nobody's attack. */
const counts = new LRUCache<string, number>({ max: 100_000 })
const few = 3
/** What each line waits for. */
const waiting = new Map<string, (() => Promise<void>)[]>()

/**
 * Whoever tries thousands of accounts would have everybody at their address wait for a turn of each. So the last to ask comes
 * first, and newcomers have a line of their own.
 */
function deriveKey(password: string, salt: string): Promise<Buffer> {
  const [household, own = ''] = lineNow()
  const whom = `${household} ${own}`
  const count = counts.get(whom) ?? 0
  counts.set(whom, count + 1)
  const line = count < few ? `newcomers at ${household}` : household
  const jobs = waiting.get(line) ?? []
  waiting.set(line, jobs)
  return new Promise((resolve, reject) => {
    jobs.push(() => scrypted(password, salt, 64).then(resolve, reject))
    void workFor([line], () =>
      deriving(() => {
        const derive = jobs.pop()!
        if (jobs.length === 0) waiting.delete(line)
        return derive()
      }),
    )
  })
}

/** From stored passwords that somebody has given since the start to marks of them: from then on, a test takes no time. */
const marks = new LRUCache<string, Buffer>({ max: 20_000 })

const markOf = (password: string, stored: string) =>
  createHash('sha256').update(stored).update(password).digest()

/** The stored form of a password: its key, a dot, and the salt. */
export async function hashPassword({ password, salt }: { password: string; salt?: string }): Promise<string> {
  const text = salt ?? randomBytes(32).toString('hex')
  const key = await deriveKey(password, text)
  return `${key.toString('hex')}.${text}`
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
