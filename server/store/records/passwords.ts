import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { LRUCache } from 'lru-cache'
import { limited, lineNow, workFor } from '../disk/queues.ts'

const scrypted = promisify<string, string, number, Buffer>(scrypt)

/** Somebody who tries a thousand passwords at once must not keep the threads from everybody's files. */
const deriving = limited(2)

interface Job {
  /** How many keys were derived for the same person before; a few slips don't count. */
  count: number
  derive: () => Promise<void>
}

const few = 3
const counts = new LRUCache<string, number>({ max: 100_000 })
/** What each household waits for. */
const waiting = new Map<string, Job[]>()

/**
 * In a household's turn, the one for whom fewest were derived comes first, and of those the last to ask. Whoever tries
 * thousands of accounts would have everybody at their address wait for a turn of each.
 */
function deriveKey(password: string, salt: string): Promise<Buffer> {
  const [household, own = ''] = lineNow()
  const whom = `${household} ${own}`
  const count = counts.get(whom) ?? 0
  counts.set(whom, count + 1)
  const jobs = waiting.get(household) ?? []
  waiting.set(household, jobs)
  return new Promise((resolve, reject) => {
    jobs.push({
      count: Math.max(few, count),
      derive: () => scrypted(password, salt, 64).then(resolve, reject),
    })
    void workFor([household], () =>
      deriving(() => {
        const next = jobs.reduce((best, job) => (job.count <= best.count ? job : best))
        jobs.splice(jobs.indexOf(next), 1)
        if (jobs.length === 0) waiting.delete(household)
        return next.derive()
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
