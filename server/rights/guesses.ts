import { createHash } from 'node:crypto'
import { LRUCache } from 'lru-cache'
import { Refusal } from './refusal.ts'

/** So many different wrong passwords may come from one address at once: a class has its slips. */
const free = 50
/** And then another one in this time, which the sentence that people read names as well. */
const pause = 5000

interface Guesser {
  /** Marks of its last wrong passwords. Whoever sends one again learns nothing new, as tablets do that know an old one. */
  wrong: number[]
  left: number
  at: number
}

const guessers = new LRUCache<string, Guesser>({ max: 10_000 })
/** Marks of browsers that gave the right password, and so don't wait for those who guess at the same address. */
const admitted = new LRUCache<number, true>({ max: 20_000 })

/** A few bytes in which no two texts that matter are alike. */
const markOf = (...texts: string[]) =>
  createHash('sha256').update(JSON.stringify(texts)).digest().readUIntBE(0, 6)

export const tooMany = () => new Refusal(429, 'too_many_guesses', 'Too many wrong passwords from one address')

/** Tests a password, unless its sender has tried too many others: then it fails at once, whatever the password. */
export async function guess({
  of,
  from = '',
  submitted,
  stored,
  browser,
  isRight,
}: {
  /** Whose password it is. */
  of: string
  /** Who tries it, or the household that it comes from. */
  from?: string
  submitted: string
  /** What is known of wrong ones ends with it. */
  stored: string
  /** What only the sender's browser knows. */
  browser?: string
  isRight: () => boolean | Promise<boolean>
}): Promise<boolean> {
  const known = browser && markOf(browser, submitted, stored)
  if (known && admitted.has(known)) return isRight()

  const key = `${of} ${from}`
  const now = performance.now()
  const guesser = guessers.get(key) ?? { wrong: [], left: free, at: now }
  const mark = markOf(submitted, stored)
  if (guesser.wrong.includes(mark)) return false
  guesser.left = Math.min(free, guesser.left + (now - guesser.at) / pause)
  guesser.at = now
  if (guesser.left < 1) throw tooMany()

  // taken before the test, or a thousand could be tested at once
  guesser.left--
  guessers.set(key, guesser)
  let is_wrong = false
  try {
    is_wrong = !(await isRight())
    if (is_wrong) guesser.wrong = [...guesser.wrong, mark].slice(-free)
    else if (known) admitted.set(known, true)
    return !is_wrong
  } finally {
    if (!is_wrong) guesser.left++
  }
}
