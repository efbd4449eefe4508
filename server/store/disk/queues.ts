import { AsyncLocalStorage } from 'node:async_hooks'

/** Who stands in a line: a household, somebody in it, and which part of what they want. */
export type Line = readonly [household: string, person?: string, part?: string]

/** Others may wait for this part. */
const urgent = 'urgent'

const lines = new AsyncLocalStorage<Line>()

/** Does what somebody wants: whatever it waits for, they stand in their own line, and lines take turns. */
export const workFor = <Result>(line: Line, work: () => Result): Result => lines.run(line, work)

export const lineNow = (): Line => lines.getStore() ?? ['']

/** Does what others wait for, too: whatever else the same person wants comes after it. */
export function workForOthers<Result>(work: () => Result): Result {
  const [household, person] = lineNow()
  return workFor([household, person, urgent], work)
}

/**
 * What waits: households take turns, so do the people in each, whatever number of accounts one of them has, and the parts of
 * what somebody wants.
 */
export function queue<Job>() {
  const households = new Map<string, Map<string, Map<string, Job[]>>>()

  function join([household, person = '', part = '']: Line, job: Job) {
    const people = households.get(household) ?? new Map<string, Map<string, Job[]>>()
    const parts = people.get(person) ?? new Map<string, Job[]>()
    const jobs = parts.get(part) ?? []
    jobs.push(job)
    households.set(household, people.set(person, parts.set(part, jobs)))
  }

  /** Takes out the next job of a line that is admitted; whoever wanted it goes to the end. */
  function next(isAdmitted: (line: Line) => boolean = () => true): Job | undefined {
    for (const [household, people] of households)
      for (const [person, parts] of people) {
        if (!isAdmitted([household, person])) continue
        const [first] = parts.has(urgent) ? [urgent] : parts.keys()
        const jobs = parts.get(first!)!
        const job = jobs.shift()
        parts.delete(first!)
        people.delete(person)
        households.delete(household)
        if (jobs.length > 0) parts.set(first!, jobs)
        if (parts.size > 0) people.set(person, parts)
        if (people.size > 0) households.set(household, people)
        return job
      }
  }

  const has = (isAdmitted: (line: Line) => boolean) =>
    [...households].some(([household, people]) =>
      [...people.keys()].some((person) => isAdmitted([household, person])),
    )

  return { join, next, has, isEmpty: () => households.size === 0 }
}

/**
 * Lets at most `places` jobs run at once, and of one line at most `places_a_line`: by default, nobody takes the last one from
 * others. These wait in turn, first those of whom none runs yet or has just run, and are told so by `onWait`.
 */
export function limited(places: number, places_a_line = Math.max(1, places - 1)) {
  const waiting = queue<() => void>()
  const running = new Map<string, number>()
  let taken = 0

  const nameOf = ([household, person = '']: Line) => `${household} ${person}`
  const hasShareLeft = (line: Line) => (running.get(nameOf(line)) ?? 0) < places_a_line
  const admits = (line: Line) => hasPlace() && hasShareLeft(line)

  function take(line: Line, change: 1 | -1) {
    const name = nameOf(line)
    const count = (running.get(name) ?? 0) + change
    taken += change
    if (count) running.set(name, count)
    else running.delete(name)
  }

  async function run<Result>(job: () => Promise<Result>, onWait?: () => void) {
    const line = lineNow()
    if (admits(line)) take(line, 1)
    else {
      onWait?.()
      await new Promise<void>((start) =>
        waiting.join(line, () => {
          take(line, 1)
          start()
        }),
      )
    }
    try {
      return await job()
    } finally {
      take(line, -1)
      const had = nameOf(line)
      const isNew = (line: Line) => nameOf(line) !== had && !running.has(nameOf(line))
      const next = waiting.next((line) => admits(line) && isNew(line)) ?? waiting.next(admits)
      next?.()
    }
  }

  /** Whether a job that comes now begins at once, if its line has none yet. */
  const hasPlace = () => taken < places
  /** Whether somebody waits for others: who has their share waits for their own. */
  const isWaitedFor = () => waiting.has(hasShareLeft)
  return Object.assign(run, { hasPlace, isWaitedFor })
}

const turns = new Map<string, ReturnType<typeof limited>>()

/**
 * Runs the jobs of one key one after the other, while people take turns; a failed job doesn't hold up the next. Whoever has
 * the turn waits for nothing else that they have begun, or everybody would.
 */
export async function takeTurns<Result>(key: string, job: () => Promise<Result>): Promise<Result> {
  const turn = turns.get(key) ?? limited(1)
  turns.set(key, turn)
  try {
    return await turn(() => workForOthers(job))
  } finally {
    if (turn.hasPlace() && turns.get(key) === turn) turns.delete(key)
  }
}
