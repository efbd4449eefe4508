/*
 * Starts the transcoder and its probe for real, mostly on generated pictures, and checks progress,
 * error messages, limits and the ways in which a run is ended. The cases share one content folder
 * and the state of the tracker. The case about the exit has to set the tracker back, since no run
 * begins after `onExit` until `init` is called.
 */
import { execFileSync } from 'node:child_process'
import { rm, stat, writeFile } from 'node:fs/promises'
import { getPriority } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { runtime } from '../runtime.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { endingWith } from './aside.ts'
import { ffmpegTracker, mediaInput } from './ffmpeg-tracker.ts'
import { picture } from './test-media.ts'

let clean: () => Promise<void>
const at = (name: string) => join(runtime.pathToCache, name)
const run = ffmpegTracker.createTrackedFfmpeg

beforeAll(async () => {
  clean = await makeTestContent()
})
afterAll(() => clean())

/**
 * With `-re` the pictures are read at their own speed, so this would last ten minutes: each test
 * that uses it has to end it.
 */
const endless = () => ['-re', ...picture('64x64', 600), '-f', 'null', '-']

test('progress is the written time against the given length', async () => {
  const reported: number[] = []
  await run({
    args: ['-re', ...picture('64x64', 2), '-f', 'null', '-'],
    length: 4,
    // Two seconds are written against a given length of four: 2 / 4 * 100 = 50. With `-re` the run
    // takes long enough for several reports.
    reportProgress: (percent) => reported.push(percent),
  })
  expect(reported.length).toBeGreaterThan(1)
  expect(reported.at(-1)).toBeCloseTo(50, 0)
})

test('a failure names its reason but no folder of this machine', async () => {
  const args = [...mediaInput(at('gone.mp4')), at('out.mp4')]
  await expect(run({ args })).rejects.toThrow(/^gone\.mp4: No such file or directory$/)
  await expect(run({ args })).rejects.toMatchObject({ code: 'media_is_missing' })
  // On Linux, `/dev/full` refuses each write as a full disk does, so no disk has to be filled.
  await expect(run({ args: [...picture(), '-f', 'avi', '/dev/full'] })).rejects.toMatchObject({
    code: 'ENOSPC',
  })
  await writeFile(at('text.mp4'), 'hello')
  await expect(ffmpegTracker.ffprobe(at('text.mp4'))).rejects.toThrow(/^text\.mp4: Invalid data/)
})

test('a playlist that passes for a film reads no other file', async () => {
  // A real film, so that the runs below fail because playlists are not among the allowed formats,
  // and not because the file they name is unreadable.
  await run({ args: [...picture(), at('secret.ts')] })
  await writeFile(at('playlist.mp4'), `#EXTM3U\n#EXTINF:1,\n${at('secret.ts')}\n#EXT-X-ENDLIST\n`)
  await writeFile(at('list.mp4'), `ffconcat version 1.0\nfile secret.ts\n`)
  for (const name of ['playlist.mp4', 'list.mp4']) {
    await expect(run({ args: [...mediaInput(at(name)), at('out.mp4')] })).rejects.toThrow()
    await expect(ffmpegTracker.ffprobe(at(name))).rejects.toThrow()
  }
  await rm(at('out.mp4'), { force: true })
})

test('a film whose pictures would fill the memory is not opened', async () => {
  // 9000 * 4400 makes 39,600,000 pixels, more than the 36,000,000 of `MOST_PIXELS`. It can be made
  // here because only `mediaInput` sets that limit.
  const large = ['-f', 'lavfi', '-i', 'color=red:s=9000x4400', '-frames:v', '1', '-c:v', 'mjpeg']
  await run({ args: [...large, at('large.avi')] })
  await expect(run({ args: [...mediaInput(at('large.avi')), '-f', 'null', '-'] })).rejects.toThrow()

  // Twenty tracks, where `mediaInput` allows 16.
  const tracks = Array.from({ length: 20 }, () => ['-map', '0']).flat()
  await run({ args: [...picture('64x64'), ...tracks, at('tracks.mp4')] })
  await expect(ffmpegTracker.ffprobe(at('tracks.mp4'))).rejects.toThrow()
})

test('a run that takes too long is stopped, one without a limit of its own is not', async () => {
  // These options replace those of the settings as a whole, so the timeout falls back to 600
  // seconds. Without that default, the timer would get NaN and stop the run almost at once.
  await run({ args: [...picture(), '-f', 'null', '-'], options: { priority: 5 } })
  const late = run({ args: endless(), options: { priority: 5, timeout: 0.5 } })
  await expect(late).rejects.toThrow('stopped after 0.5 seconds')
  await expect(late).rejects.toMatchObject({ code: 'took_too_long' })
})

test('a film leaves the processor to those who work meanwhile', async () => {
  const end = new AbortController()
  const film = endingWith(end.signal, () => run({ args: endless() }))
  const listed = () => execFileSync('ps', ['-o', 'ni=,comm=', '--ppid', String(process.pid)]).toString()
  // Until the transcoder is listed, the pattern finds nothing and gives NaN, which is greater than
  // no number, so the poll goes on. A higher number means that it yields to others.
  await expect.poll(() => Number(/^ *(\S+) ffmpeg/m.exec(listed())?.[1])).toBeGreaterThan(getPriority())
  end.abort()
  await expect(film).rejects.toThrow()
})

test('a preview ends with its media, a film does not', async () => {
  const end = new AbortController()
  const preview = endingWith(end.signal, () => run({ args: endless() }))
  setTimeout(() => end.abort(), 200)
  // Started outside `endingWith`, so it gets no signal. It lasts a second and is still unfinished
  // when the other run is ended after 200 ms.
  const film = run({ args: ['-re', ...picture('64x64', 1), '-f', 'null', '-'] })
  await expect(preview).rejects.toThrow()
  await film
})

test('at exit every run is killed and none begins', async () => {
  const runs = [1, 2].map(() => run({ args: endless() }))
  // Listens to both runs before they are killed, or their failures would count as unhandled.
  const killed = Promise.allSettled(runs)
  setTimeout(ffmpegTracker.onExit, 200)
  expect((await killed).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  await expect(run({ args: [...picture(), at('after.mp4')] })).rejects.toThrow('stopping')
  await expect(stat(at('after.mp4'))).rejects.toThrow('ENOENT')
  // Allows runs again, but also starts the timer for reports, which the next line clears.
  ffmpegTracker.init()
  ffmpegTracker.killAllProcesses()
})
