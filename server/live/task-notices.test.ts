/*
 * Checks what `remember` keeps of an ended task: short fields whole, long ones not at all, and the
 * reason of a failure cut. Each test needs a room of its own, since the first end told in a room
 * stays and later notices there are ignored.
 */
import { expect, it } from 'vitest'
import type { FileRecord } from '#common/records.ts'
import { lastTold, remember } from './task-notices.ts'

const long = 'a'.repeat(1_000_000)

it('keeps for those who come late what a task made, and not the long words that came with it', () => {
  const made = { $path: 'spaces/a/projects/b/film.mp4.meta.txt', $thumbs: { 50: 'film.jpeg' }, fav: true }
  const file = { ...made, caption: long, keywords: [long] } as unknown as FileRecord
  remember('task_1', { name: 'taskEnded', notice: { task_id: '1', event: 'completed', message: { file } } })
  // `caption` and `keywords` exceed 5000 letters as JSON and vanish; `$thumbs` is short and stays.
  expect(lastTold('task_1')?.notice).toEqual({ task_id: '1', event: 'completed', message: { file: made } })
})

it('keeps why a task failed in a few lines', () => {
  const message = { info: `No place for ${long}`, code: 'ENOSPC' as const }
  remember('task_2', { name: 'taskEnded', notice: { task_id: '2', event: 'failed', message } })
  const told = lastTold('task_2')!.notice
  expect(told).toMatchObject({
    event: 'failed',
    message: { info: expect.stringMatching(/^No place for a+$/), code: 'ENOSPC' },
  })
  expect(JSON.stringify(told).length).toBeLessThan(2000)
})
