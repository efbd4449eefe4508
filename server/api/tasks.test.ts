/*
 * Checks how much memory waiting tasks may take for each address and person. `Exporter.start` is
 * replaced by a promise that stays open, so each accepted task goes on counting until `end`
 * rejects it. The steps build on each other: what one leaves waiting is what the next is measured
 * against.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFolder } from '../store/folder.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { Exporter } from '../tasks/exporter.ts'
import type { Call } from './handling/router.ts'
import { exportFolder } from './tasks.ts'

let clear: () => Promise<void>
beforeEach(async () => (clear = await makeTestContent()))
afterEach(() => clear())

test('tasks that wait for their turn fill no memory', async () => {
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 's', $contributors: 'everyone' } })
  const { promise: turn, reject: end } = Promise.withResolvers<never>()
  vi.spyOn(Exporter.prototype, 'start').mockReturnValue(turn)
  const start = async (
    from: string,
    person?: string,
    length = 60_000_000,
    wish: unknown = 'x'.repeat(length),
  ) => {
    const json = vi.fn()
    const body = { wish }
    const call = {
      ...{ place: { path_to_folder: 'spaces/s' }, caller: { from, person }, body },
      ...{ request: { get: () => undefined }, response: { json } },
    }
    await exportFolder(call as unknown as Call)
    Object.assign(call, { body: {} }) // as after each request
    expect(json).toHaveBeenCalledOnce()
  }
  await start('here')
  // The waiting 60 million letters count twice, as near and as own, and the new wish adds as many:
  // about 180 million, over the limit of 100 million. The same wish from elsewhere finds nothing
  // in its way.
  await expect(start('here')).rejects.toMatchObject({ status: 429 })
  await start('elsewhere')

  // neither long wishes nor thousands of short ones keep a classmate from theirs
  for (const length of [4_000_000, 0])
    await expect(
      (async () => {
        // Twelve of these pass at 4 million letters. The thirteenth would make 25 times 4,020,011,
        // just over 100 million.
        for (let n = 0; n < 5000; n++) await start('school', 'authors/eve', length)
      })(),
    ).rejects.toMatchObject({ status: 429 })
  await start('school', 'authors/ada', 4_000_000)
  // Twenty more people fill the room with ever smaller wishes. Joe, who waits for nothing, still
  // gets his short one.
  for (let n = 0; n < 20; n++)
    for (let length = 4_000_000; length > 1000; length /= 2)
      await start('school', `authors/eve-${n}`, length).catch(() => {})
  await start('school', 'authors/joe', 1000)

  // lists of small things take many times their length
  setFlagsFromString('--expose-gc')
  // A new context is needed, since the flag set while running shows `gc` only in contexts made
  // after it.
  const memory = () => {
    runInNewContext('gc')()
    return process.memoryUsage().heapUsed
  }
  const before = memory()
  // Each wish is only some 90,000 letters long but parses into 30,000 objects, so keeping the
  // parsed form of all sixty would show in the heap.
  for (let n = 0; n < 60; n++) await start('home', 'authors/eve', 0, JSON.parse(`[${'{},'.repeat(30_000)}1]`))
  expect(memory() - before).toBeLessThan(30_000_000)
  end(new Error('over'))
  // Tasks give back their room a little after the rejection, hence the retries.
  await vi.waitFor(() => start('here'))
})
