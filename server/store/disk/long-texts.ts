import { AsyncLocalStorage } from 'node:async_hooks'
import { limited, lineNow, type Line } from './queues.ts'

const under_way = new AsyncLocalStorage<{
  line: Line
  demandReader: () => void
  bytes: number
  over: Promise<void>
  place?: Promise<void>
}>()
/**
 * Each may hold 16 MB in several forms, and is work for the one thread: more at once would end no sooner, and everybody's
 * small steps would wait for a piece of each.
 */
const places = limited(2)

/**
 * Writes out an answer that may hold long texts. From however many addresses they are asked for, they take turns, once
 * `placeForLong` is asked for; what is short waits for none of them. Once its turn comes, `demandReader` may end it.
 */
export async function withLongTexts<Result>(
  work: () => Promise<Result>,
  demandReader = () => {},
): Promise<Result> {
  const { promise: over, resolve: leave } = Promise.withResolvers<void>()
  const answer = { line: lineNow(), demandReader, bytes: 0, over }
  try {
    return await under_way.run(answer, work)
  } finally {
    count(answer.line, -answer.bytes)
    leave()
  }
}

/** Bytes. Together, more than a class ever has in one place. */
const LONG = 2_000_000

/**
 * The same of all answers to a household, if everybody there asked for as much as somebody does: the more that makes beyond it,
 * the shorter are those answers to them that don't wait. So whoever asks for little opens what a class has beside any crowd,
 * and what is short beside a thousand accounts.
 */
const MOST = 50_000_000
/** Others may come while the first of them have their answers. */
const FEWEST = 30
const households = new Map<string, Map<string, number>>()

function count([household, person = '']: Line, more: number): number {
  const people = households.get(household) ?? new Map<string, number>()
  const bytes = (people.get(person) ?? 0) + more
  if (bytes) people.set(person, bytes)
  else people.delete(person)
  if (people.size) households.set(household, people)
  else households.delete(household)
  return bytes * Math.max(people.size, FEWEST)
}

/**
 * To be awaited before long texts, or many records, are read: with how much that makes so far, as often as one likes, but
 * never in a turn that others with a place may want.
 */
export async function placeForLong(bytes: number) {
  const work = under_way.getStore()
  if (!work) return
  const more = Math.max(0, Math.min(bytes, LONG) - work.bytes)
  work.bytes += more
  if (bytes <= LONG * Math.min(1, MOST / count(work.line, more))) return
  work.place ??= new Promise((begin, end) => {
    const take = async () => {
      work.demandReader()
      begin()
      await work.over
    }
    places(take).catch(end)
  })
  await work.place
}
