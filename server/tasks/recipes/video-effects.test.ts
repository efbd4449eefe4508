/*
 * Runs the video_effects recipe on short films whose colours tell left from right and, at the end,
 * late from early. Four films are made once and shared: a long one, one without sound, one with
 * sound, and one whose sound outlasts its picture. The tests read colours out of single frames and
 * compare sizes, lengths and sound.
 */
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Fields } from '#common/records.ts'
import { colourAt, film, loudness, phoneFilm, picture, tone } from '../../media/test-media.ts'
import { runtime } from '../../runtime.ts'
import { addMedia, makeTestProject, runFilmTask } from '../test-project.ts'

let clean: () => Promise<void>
let long: string
let silent: string
let loud: string
let brief: string

/** Left red and right green for eleven seconds, then blue for one. */
const twoHalves = (second: number) =>
  `color=red:s=160x180:r=30:d=${second - 1}[l];color=lime:s=160x180:r=30:d=${second - 1}[r];[l][r]hstack[a];` +
  `color=blue:s=320x180:r=30:d=1[b];[a][b]concat`

beforeAll(async () => {
  clean = await makeTestProject()
  long = await addMedia('long.mp4', (path) =>
    film(path, '-f', 'lavfi', '-i', twoHalves(12), ...tone(12), '-preset', 'ultrafast'),
  )
  silent = await addMedia('silent.mp4', (path) => film(path, '-f', 'lavfi', '-i', twoHalves(2)))
  loud = await addMedia('loud.mp4', (path) => phoneFilm(path, 2))
  brief = await addMedia('brief.mp4', (path) => film(path, ...picture('320x180', 1), ...tone(12)))
})
afterAll(() => clean())

/**
 * Uses the silent film unless the last argument names another, since that is spread at the end.
 */
const run = (effect_type: string, effect_opts: Fields, more: Fields = {}) =>
  runFilmTask({ recipe: 'video_effects', effect_type, effect_opts, base_media_path: silent, ...more })

/** The colours left and right, each part from 0 to 9. */
async function colours(path: string, second: number) {
  // Each call overwrites this one picture, so calls must be awaited in turn and never run side by
  // side.
  const frame = join(runtime.pathToCache, 'frame.png')
  await film(frame, '-ss', String(second), '-i', path, '-frames:v', '1', '-vf', 'scale=320:180')
  // The points are the middles of the two halves of a frame 320 wide.
  const sides = await Promise.all([80, 240].map((left) => colourAt(frame, left, 90)))
  // Dividing by 26 keeps each part to one digit, as 255 gives 9. Full red reads "900", and small
  // losses from encoding mostly vanish.
  return sides.map((colour) => colour.map((part) => Math.floor(part / 26)).join('')).join(' ')
}

// The silent film is red and green at half a second, "900 090" by this measure, so the mirror must
// exchange exactly these two.
test.each([
  { type: 'black_and_white', options: {}, seen: '222 555' },
  { type: 'mirror', options: { flip: 'hflip' }, seen: '090 900' },
  { type: 'colored_filter', options: { color_filter: '#0000ff' }, seen: '703 050' },
])('$type changes the colours', async ({ type, options, seen }) => {
  const made = await run(type, options)
  expect(made).toMatchObject({ size: [320, 180], length: expect.closeTo(2, 1), sound: undefined })
  expect(await colours(made.path, 0.5)).toBe(seen)
})

test('a turned film keeps its own size, its sides exchanged', async () => {
  // The wished size is there to be ignored: 320 by 180 has to become 180 by 320.
  const made = await run('rotate', { rotation: 'cw' }, { output_width: 1920, output_height: 1080 })
  expect(made.size).toEqual([180, 320])
})

test('a film plays backwards with its sound, however long it is', async () => {
  // Twelve seconds are more than the reversal takes in one piece, so this also tests the joining.
  // At 30 frames a second they make 360.
  const made = await run('reverse', {}, { base_media_path: long, keep_audio_track: true })
  expect(made).toMatchObject({ frames: 360, length: expect.closeTo(12, 1), sound: expect.closeTo(12, 1) })
  expect(await loudness(made.path)).toBeCloseTo(-21, 0)
  // The blue second was the last and must now come first, while left and right stay as they were.
  const seen = [await colours(made.path, 0.5), await colours(made.path, 1.5), await colours(made.path, 11.5)]
  expect(seen).toEqual(['009 009', '900 090', '900 090'])
  // Progress may never fall back from one piece to the next.
  expect(made.steps).toEqual(made.steps.toSorted((a, b) => a - b))
})

test('a film plays backwards though its sound lasts longer than its picture', async () => {
  // One second of picture under twelve of sound still gives 360 frames, as the last picture stands
  // still.
  const made = await run('reverse', {}, { base_media_path: brief, keep_audio_track: true })
  expect(made).toMatchObject({ frames: 360, sound: expect.closeTo(12, 1) })
})

// The film lasts 2 seconds, so half speed gives 4 and 40 percent gives 2 / 0.4 = 5. Below half
// speed the sound is dropped.
test.each([
  { type: 'mirror', options: { flip: 'vflip' }, length: 2, has_sound: true },
  { type: 'speed_up', options: {}, length: 1, has_sound: true },
  { type: 'slow_down', options: { playback_speed: 50 }, length: 4, has_sound: true },
  { type: 'slow_down', options: { playback_speed: 40 }, length: 5, has_sound: false },
])('$type with $options', async ({ type, options, length, has_sound }) => {
  const made = await run(type, options, { base_media_path: loud, keep_audio_track: true })
  expect(made.length).toBeCloseTo(length, 1)
  expect(made.sound !== undefined).toBe(has_sound)
})
