/*
 * Opens many answers at once through `workFor` and `withLongTexts`, and counts how many get past
 * `placeForLong` together. The later tests hold those answers open with `end`, so that the bytes
 * they announced stay counted while others ask. It has to be resolved before the answers are
 * awaited, or they would never finish.
 */
import { setImmediate as nextRound } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { placeForLong, withLongTexts } from './long-texts.ts'
import { workFor } from './queues.ts'

test('a hundred addresses fill no memory with long texts, and nobody’s short one waits', async () => {
  let at_once = 0
  let most = 0
  const long = async (n: number) => {
    await placeForLong(Infinity)
    most = Math.max(most, ++at_once)
    // The answer holds its place already and awaits the same promise again; if it took a second
    // one, two holders could wait for each other forever.
    await placeForLong(Infinity)
    await nextRound()
    at_once--
    if (n % 3 === 0) throw new Error('The folder has gone')
    return 'long'
  }
  const answers = Array.from({ length: 100 }, (_, n) =>
    workFor([`10.0.0.${n}`], () => withLongTexts(() => long(n))),
  )
  const all = Promise.allSettled(answers)
  expect(await Promise.race([all, withLongTexts(async () => 'short')])).toBe('short')
  // Every third one throws, 34 from 0 to 99, and still gives its place back.
  expect((await all).filter(({ status }) => status === 'fulfilled')).toHaveLength(66)
  expect(most).toBe(2)
})

test.each([
  [1000, 1],
  [30, 100],
])('somebody with %i accounts fills no memory with answers that are nearly long', async (accounts, each) => {
  let at_once = 0
  let most = 0
  const end = Promise.withResolvers<void>()
  const read = async () => {
    await placeForLong(900_000)
    most = Math.max(most, ++at_once)
    await end.promise
    at_once--
  }
  const answerTo = (household: string, person: string, work = read) =>
    workFor([household, person], () => withLongTexts(work))
  const answers = Array.from({ length: accounts * each }, (_, n) =>
    answerTo('10.0.0.1', `authors/${Math.floor(n / each)}`),
  )
  await nextRound()
  // Of 1000 people, 123 pass without a place: beyond that, 2,000,000 × 50,000,000 / (900,000 ×
  // people) falls below 900,000. Of 30 people, each passes 4 times, which makes 120. Two more hold
  // the places.
  expect(most).toBeLessThan(130)
  // others go on, there with what is small and elsewhere with everything
  await answerTo('10.0.0.1', 'authors/ada', () => placeForLong(50_000))
  await answerTo('10.0.0.2', 'authors/ben', () => placeForLong(900_000))
  end.resolve()
  await Promise.all(answers)
})

test('a class opens its projects beside thirty accounts there that read long ones without a pause', async () => {
  const end = Promise.withResolvers<void>()
  const answerTo = (person: string, work: () => Promise<void>) =>
    workFor(['10.0.0.1', person], () => withLongTexts(work))
  const read = () => placeForLong(Infinity).then(() => end.promise)
  const answers = Array.from({ length: 200 }, (_, n) => answerTo(`authors/${n % 30}`, read))
  // 31 people × 1,100,000 bytes stay below `MOST`, so the limit remains at 2,000,000 and this one
  // needs no place.
  const opens = answerTo('authors/ada', () => placeForLong(1_100_000)).then(() => 'open')
  expect(await Promise.race([opens, nextRound('waits')])).toBe('open')
  end.resolve()
  await Promise.all(answers)
})
