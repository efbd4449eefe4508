import { createHash } from 'node:crypto'
import { LRUCache } from 'lru-cache'
import { allowance } from './allowance.ts'
import { Refusal } from './refusal.ts'

/** A class has its slips. The sentence that people read names the pause as well. */
const guesses = allowance({ free: 50, pause: 5000 })

/** Marks of wrong passwords. Whoever sends one again learns nothing new, as tablets do that know an old one. */
const wrong = new LRUCache<number, true>({ max: 100_000 })

/** A few bytes in which no two texts that matter are alike. */
const markOf = (...texts: string[]) =>
  createHash('sha256').update(JSON.stringify(texts)).digest().readUIntBE(0, 6)

/** The tests that are under way. Two classes that log in to one account at eight o'clock send one password. */
const tests = new Map<string, Promise<boolean>>()

const tooMany = () => new Refusal(429, 'too_many_guesses', 'Too many wrong passwords from one address')

/** Tests a password, unless its sender has tried too many others: then it fails at once, whatever the password. */
export function guess(tried: Guess): Promise<boolean> {
  const key = JSON.stringify([tried.of, tried.from, tried.submitted, tried.stored])
  const test = tests.get(key) ?? testOnce(tried).finally(() => tests.delete(key))
  tests.set(key, test)
  return test
}

interface Guess {
  /** Whose password it is. */
  of: string
  /** The household that it comes from. */
  from: string
  submitted: string
  /** What is known of wrong ones ends with it. */
  stored: string
  isRight: () => boolean | Promise<boolean>
}

async function testOnce({ of, from, submitted, stored, isRight }: Guess): Promise<boolean> {
  const whom = `${of} ${from}`
  const mark = markOf(whom, submitted, stored)
  if (wrong.has(mark)) return false
  // taken before the test, or a thousand could be tested at once
  if (!guesses.take(whom)) throw tooMany()
  let is_wrong = false
  try {
    is_wrong = !(await isRight())
    if (is_wrong) wrong.set(mark, true)
    return !is_wrong
  } finally {
    if (!is_wrong) guesses.giveBack(whom)
  }
}
