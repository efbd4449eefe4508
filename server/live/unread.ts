import { longest_body } from '#common/shared-texts.ts'

export const longest_message = 2 * longest_body

/**
 * At once, of one sender. Editors send a few; millions would be taken apart in one go, while everybody waits, and a thousand
 * tiny ones of each of thousands of windows would fill the memory.
 */
export const most_messages = 100

/**
 * Of one message on a web socket. Browsers make a hundred of the longest; thousands of single letters, each kept until the
 * last has come, would take two hundred times their length.
 */
export const most_fragments = 300

/** What somebody sends and nobody has read: it isn't complete, or waits for its turn. */
export interface Unread {
  household: string
  bytes: number
  /** Ends the connection and lets go of what it sent. */
  drop: () => void
}

/** A class that pastes the longest texts at once is below. */
const most = 30 * longest_message

/** Bytes. Whatever grows by so many is looked at, and not for each letter: there may be thousands. */
const long = 100_000

/** The oldest first. */
const long_ones = new Set<Unread>()

/** Messages that never end would fill the memory: when a household has too much of them, the oldest go. */
export function hold(unread: Unread, bytes: number) {
  const before = unread.bytes
  unread.bytes += bytes
  if (Math.floor(unread.bytes / long) === Math.floor(before / long)) return
  long_ones.add(unread)
  const of_household = [...long_ones].filter(({ household }) => household === unread.household)
  let sum = of_household.reduce((sum, one) => sum + one.bytes, 0)
  for (const one of of_household) {
    if (sum <= most) return
    sum -= one.bytes
    release(one)
    one.drop()
  }
}

export function release(unread: Unread) {
  unread.bytes = 0
  long_ones.delete(unread)
}
