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
  const start = async (from: string) => {
    const json = vi.fn()
    const call = {
      ...{ place: { path_to_folder: 'spaces/s' }, caller: { from }, body: { wish: 'x'.repeat(60_000_000) } },
      ...{ request: { get: () => undefined }, response: { json } },
    }
    await exportFolder(call as unknown as Call)
    expect(json).toHaveBeenCalledOnce()
  }
  await start('here')
  await expect(start('here')).rejects.toMatchObject({ status: 429 })
  await start('elsewhere')
  end(new Error('over'))
  await vi.waitFor(() => start('here'))
})
