/*
 * Checks how jobs of different lengths share the three places of `turns`, on a fake clock that
 * lets hours pass at once. Jobs are queued with `workFor` under somebody's line, the clock is
 * moved on, and then the minutes at which they ended, their order or the number of starts are
 * compared. Each call of `workshop` has its own places and counters, so nothing carries over from
 * one test to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { workFor } from '../store/disk/queues.ts'
import { demandWanted, untilUnwanted } from './aside.ts'
import { expectToTake, runInTurn, turns } from './turns.ts'

const minute = 60_000
const wait = (ms: number) => new Promise<void>((over) => setTimeout(over, ms))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Does jobs in three places, and tells when they ended, in minutes, and how often they began. */
function workshop() {
  const inTurn = turns(3)
  const start = Date.now()
  const ends: Record<string, number> = {}
  let [begun, running, most] = [0, 0, 0]
  async function work(minutes: number, is_known: boolean) {
    // Counts starts, not jobs. With a known hour, 36 seconds end the first run as a long job, and
    // the 3600 that follow change nothing, as a signal keeps its first reason. They end the second
    // run, and the third does the work.
    begun++
    // as a montage does, which looks at one clip after the other
    if (is_known) for (const part of [0.01, 1]) expectToTake(part * 60 * minutes)
    await runInTurn(() => transcode(minutes))
  }
  async function transcode(minutes: number) {
    most = Math.max(most, ++running)
    const { signal } = untilUnwanted()
    const done = Promise.withResolvers<void>()
    const timer = setTimeout(done.resolve, minutes * minute)
    signal?.addEventListener('abort', done.reject)
    // An abort rejects the promise, so a job that gives way also clears its timer and no longer
    // counts as running.
    await done.promise.finally(() => {
      clearTimeout(timer)
      running--
    })
  }
  return {
    ends,
    told: () => ({ begun, most }),
    want: (line: string, minutes: number, is_known = false) =>
      void workFor(['school', line], () => inTurn(() => work(minutes, is_known))).then(
        () => (ends[line] = Math.round((Date.now() - start) / minute)),
      ),
  }
}

test('a short job passes long ones, whoever wants them, and those are done in the end', async () => {
  const { want, ends, told } = workshop()
  const people = ['ada', 'ben', 'cleo', 'dan']
  for (const line of people) want(line, 60)
  want('eve', 1)
  await vi.advanceTimersByTimeAsync(10 * minute)
  expect(Object.keys(ends)).toEqual(['eve'])
  await vi.advanceTimersByTimeAsync(200 * minute)
  expect(Object.keys(ends).sort()).toEqual([...people, 'eve'])
  expect(told().most).toBe(3)
})

test('a job whose length is known waits for none that takes ten times as long', async () => {
  const { want, ends, told } = workshop()
  for (let n = 0; n < 10; n++) want(`film of an hour ${n}`, 60, true)
  want('film of two minutes', 2, true)
  want('film of seconds', 0.2, true)
  await vi.advanceTimersByTimeAsync(5 * minute)
  // The shortest film expects 12 seconds, below the 30 that make a job long, and its minute rounds
  // to 0. The one of two minutes may use a second place, which films of an hour can't.
  expect(ends).toEqual({ 'film of seconds': 0, 'film of two minutes': 2 })
  await vi.advanceTimersByTimeAsync(600 * minute)
  expect(Object.keys(ends)).toHaveLength(12)
  expect(told().most).toBe(3)
})

test('between the clips of a montage of hours, others make their films', async () => {
  const inTurn = turns(3)
  const start = Date.now()
  const ends: Record<string, number> = {}
  async function film(name: string, clips: number) {
    await inTurn(async () => {
      expectToTake(clips * 5 * 60)
      for (let clip = 0; clip < clips; clip++) await runInTurn(() => wait(5 * minute))
    })
    ends[name] = (Date.now() - start) / minute
  }
  for (const [name, clips] of Object.entries({ 'three hours': 36, 'two hours': 24, 'a quarter': 3 }))
    void workFor([name], () => film(name, clips))
  await vi.advanceTimersByTimeAsync(350 * minute)
  // Each clip takes a turn at the one place for the longest jobs. Three films alternate until the
  // shortest has its 3 clips, 9 × 5 = 45; two share the next 42 clips, 45 + 210 = 255; the last 12
  // take another 60.
  expect(ends).toEqual({ 'a quarter': 45, 'two hours': 255, 'three hours': 315 })
})

test('however many of the longest jobs somebody wants, one is under way', async () => {
  const inTurn = turns(3)
  const under_way: string[] = []
  async function animate(name: string) {
    expectToTake(3600)
    demandWanted()
    // `demandWanted` stops the run that `expectToTake` has just ended, so a name is noted only
    // once its job runs as one of the longest.
    under_way.push(name)
    await runInTurn(() => wait(10 * minute))
  }
  for (const name of ['ada', 'ada', 'ada', 'ben']) void workFor([name], () => inTurn(() => animate(name)))
  await vi.advanceTimersByTimeAsync(minute)
  expect(under_way).toEqual(['ada', 'ben'])
  await vi.advanceTimersByTimeAsync(60 * minute)
  expect(under_way).toHaveLength(4)
})

test('who wants a second long job waits with it until others had their turn', async () => {
  const { want, ends } = workshop()
  const people = ['ada', 'ben', 'cleo']
  for (const line of [...people, ...people]) want(line, 60)
  want('eve', 1)
  await vi.advanceTimersByTimeAsync(6 * minute)
  // The last of the three that began gives way after 121 seconds, and eve's minute follows: 181
  // seconds, rounded to 3.
  expect(ends).toEqual({ eve: 3 })
})

test('who wants a hundred long jobs keeps nobody waiting', async () => {
  const { want, ends } = workshop()
  for (let n = 0; n < 100; n++) want('ada', 10)
  for (let n = 0; n < 10; n++) {
    want(`${n}`, 0.1)
    await vi.advanceTimersByTimeAsync(3 * minute)
  }
  // Minutes are rounded, so a wait of less than 24 seconds before the job of 6 seconds counts as
  // 0.
  const waits = Array.from({ length: 10 }, (_, n) => ends[n]! - 3 * n)
  expect(Math.max(...waits)).toBe(0)
})

test.for([['ada ada ada'], ['ada ada ada ben']])(
  'of %s, nobody begins anew for what ada wants besides',
  async ([wishes]) => {
    const { want, told } = workshop()
    const people = wishes!.split(' ')
    for (const line of people) want(line, 5)
    await vi.advanceTimersByTimeAsync(10 * minute)
    expect(told().begun).toBe(people.length)
  },
)

test('what a class makes is made once, in the order of its wishes', async () => {
  const { want, ends, told } = workshop()
  want('long', 30)
  for (let pupil = 0; pupil < 20; pupil++) want(`${pupil}`, 2)
  await vi.advanceTimersByTimeAsync(20 * minute)
  // `long` keeps one place and the pupils fill the other two in pairs. Their two minutes don't
  // exceed the limit, and `long` is not the last that began, so none gives way and 21 starts
  // suffice.
  expect(ends).toMatchObject({ 0: 2, 1: 2, 18: 20, 19: 20 })
  await vi.advanceTimersByTimeAsync(10 * minute)
  expect(ends).toMatchObject({ long: 30 })
  expect(told().begun).toBe(21)
})
