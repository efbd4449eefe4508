import { createHash } from 'node:crypto'
import { LRUCache } from 'lru-cache'
import { allowance } from './allowance.ts'
import { Refusal } from './refusal.ts'

/** A class has its slips. The sentence that people read names the pause as well. */
const slips = () => allowance({ free: 50, pause: 5000 })
const guesses = slips()

/**
 * Counted apart for each browser from which the same password was given before: whoever has it in hand doesn't wait for those
 * who guess at the same address, and may guess no more than they.
 */
const guesses_of_known = slips()
/** How many browsers of a household become known: whoever made up thousands would have those of all others forgotten. */
const newcomers = allowance({ free: 5000, pause: 60_000 })

/**
 * The tests under way, since two classes may log in to one account at eight o'clock, and those of wrong passwords: whoever
 * sends one again learns nothing new, as tablets do that know an old one.
 */
const tests = new LRUCache<number, Promise<boolean>>({ max: 100_000 })

/** A few bytes in which no two texts that matter are alike. */
const markOf = (...texts: string[]) =>
  createHash('sha256').update(JSON.stringify(texts)).digest().readUIntBE(0, 6)

const tooMany = () => new Refusal(429, 'too_many_guesses', 'Too many wrong passwords from one address')

interface Guess {
  /** Whose password it is. */
  of: string
  /** The household that it comes from. */
  from: string
  /** What only that browser knows, if it has something. */
  browser?: string
  submitted: string
  /** What is known of wrong ones ends with it. */
  stored: string
  isRight: () => boolean | Promise<boolean>
}

/** Tests a password, unless its sender has tried too many others: then it fails at once, whatever the password. */
export async function guess({ browser, ...given }: Guess): Promise<boolean> {
  const { of, from, stored } = given
  if (!browser) return testOnce(given, guesses, `${of} ${from}`)
  const own = `${markOf(browser, from, stored)}`
  if (guesses_of_known.knows(own)) return testOnce(given, guesses_of_known, own)
  const is_right = await testOnce(given, guesses, `${of} ${from}`)
  if (is_right && !guesses_of_known.knows(own) && newcomers.take(from)) guesses_of_known.take(own, 0)
  return is_right
}

async function testOnce({ submitted, stored, isRight }: Guess, allowed: typeof guesses, whom: string) {
  const mark = markOf(whom, submitted, stored)
  const known = tests.get(mark)
  if (known) return known
  // taken before the test, or a thousand could be tested at once
  if (!allowed.take(whom)) throw tooMany()
  const test = (async () => isRight())()
  tests.set(mark, test)
  let is_wrong = false
  try {
    is_wrong = !(await test)
    return !is_wrong
  } finally {
    if (!is_wrong) {
      tests.delete(mark)
      allowed.giveBack(whom)
    }
  }
}
