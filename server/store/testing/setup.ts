import { afterEach, beforeEach, vi } from 'vitest'
import { dev } from '../../log/dev-log.ts'
import { cache } from '../records/memory.ts'
import { makeTestContent } from './content.ts'

/** Gives each test of a file a content folder of its own, filled by `prepare`, and keeps the log quiet. */
export function useTestContent(prepare: () => Promise<unknown> = async () => {}) {
  let clear = async () => {}
  beforeEach(async () => {
    clear = await makeTestContent()
    cache.init()
    vi.spyOn(dev, 'log').mockImplementation(() => {})
    vi.spyOn(dev, 'error').mockImplementation(() => {})
    await prepare()
  })
  afterEach(async () => {
    vi.restoreAllMocks()
    await clear()
  })
}
