/*
 * Makes small media with the transcoder, runs film recipes on them and measures what comes out:
 * size, length, number of frames, colours at given moments, sound and reported progress. The media
 * are made once before the first test, and their paths are shared through `media`, where tests
 * look them up by file name. Expected numbers follow from the lengths given there, counted at 30
 * frames a second unless a recipe keeps the rate of its source.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextRound } from 'node:timers/promises'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Fields } from '#common/records.ts'
import { colourAt, film, loudness, photo, picture, tone } from '../../media/test-media.ts'
import { runtime } from '../../runtime.ts'
import { updateFolder } from '../../store/folder.ts'
import { addMedia, animation, makeTestProject, runFilmTask, runTask } from '../test-project.ts'

let clean: () => Promise<void>
/**
 * Paths by file name, filled before the first test; a name that was not added gives undefined.
 */
const media: Record<string, string> = {}

/**
 * Three seconds of red, then one of blue, so the picture changes only once, at second 3.
 */
const redThenBlue = 'color=red:s=320x180:d=3[a];color=blue:s=320x180:d=1[b];[a][b]concat'

beforeAll(async () => {
  clean = await makeTestProject()
  // Two seconds at 25 frames a second are 50 frames, the count that the tests of another sound
  // rely on.
  const one = (colour: string) => ['-f', 'lavfi', '-i', `color=${colour}:s=320x180:r=25:d=2`]
  // The green film is `lime` because the transcoder's `green` is only half bright: lime reads as
  // 090 in `colourOf`, green would read as 040.
  const makers: Record<string, (path: string) => Promise<unknown>> = {
    'red.png': (path) => photo(path, { colour: 'red' }),
    'blue.png': (path) => photo(path, { colour: 'blue' }),
    'green.mp4': (path) => film(path, ...one('lime'), ...tone(2)),
    'silent.mp4': (path) => film(path, ...one('white')),
    'song.mp3': (path) => film(path, ...tone(1.5)),
    'late.mp4': (path) =>
      film(path, ...picture('320x180', 2), '-itsoffset', '1', ...tone(1), '-map', '0', '-map', '1'),
    // As a screen is recorded: a picture comes only when something has changed.
    'still.mp4': (path) => film(path, '-f', 'lavfi', '-i', `${redThenBlue},mpdecimate`, '-vsync', 'vfr'),
    // As a browser records: a stream of milliseconds that names no frame rate.
    'recorded.webm': (path) =>
      film(path, ...picture('320x180', 3, 20), ...tone(3), '-c:v', 'libvpx', '-f', 'webm', '-live', '1'),
  }
  await Promise.all(
    Object.entries(makers).map(async ([name, make]) => (media[name] = await addMedia(name, make))),
  )
})
afterAll(() => clean())

/** What is seen in the middle of the picture at some moment: the parts of red, green and blue, from 0 to 9. */
async function colourOf(path: string, second: number) {
  // The frame is named after the second alone, so calls that run at the same time must ask for
  // different moments.
  const frame = join(runtime.pathToCache, `${second}.png`)
  await film(frame, '-ss', String(second), '-i', path, '-frames:v', '1')
  // Steps of 26 turn 0 to 255 into one digit: 255 gives 9, 128 gives 4 and 25 still gives 0, so
  // small losses of the encoder don't matter. Pure red reads as 900.
  return (await colourAt(frame, 160, 90)).map((part) => Math.floor(part / 26)).join('')
}

test('trimming keeps the selection at its own pace', async () => {
  const selection = { start: 0.5, end: 2 }
  const made = await runFilmTask({ recipe: 'trim_video', base_media_path: media['recorded.webm'], selection })
  expect(made).toMatchObject({ size: [320, 180], length: expect.closeTo(1.5, 1) })
  // One and a half seconds are 30 frames at the recorded 20 a second, or 45 at 30. Taking the
  // milliseconds of the stream for its frame rate would give about 1500.
  expect(made.frames).toBeLessThan(50)

  const still = await runFilmTask({ recipe: 'trim_video', base_media_path: media['still.mp4'], selection })
  // No picture begins between 0.5 and 2 in this source, as red stands from 0 to 3. The cut must
  // still show the red that began before it.
  expect(await colourOf(still.path, 0.5)).toBe('900')
})

test('a picture lasts as long as the sound on it', async () => {
  const made = await runFilmTask({
    ...{
      recipe: 'mix_audio_and_image',
      base_image_path: media['red.png'],
      base_audio_path: media['song.mp3'],
    },
    ...{ output_width: 319, output_height: 0 },
  })
  // The odd width 319 becomes 320, and the height 0 asks for the usual 720.
  expect(made).toMatchObject({ size: [320, 720], length: expect.closeTo(1.5, 1) })
  expect(made.steps.slice(0, 2)).toEqual([5, 10])
})

// The film has 50 frames and the song lasts 1.5 seconds. Three seconds wanted leave the 50 frames
// as they are while silence fills up the sound; one second keeps 25; without a wish the longer of
// the two, the film, decides.
test.each([
  { duration: 3, length: 3, frames: 50 },
  { duration: 1, length: 1, frames: 25 },
  { duration: undefined, length: 2, frames: 50 },
])(
  'a film with another sound lasts $length seconds when $duration are wanted',
  async ({ duration, length, frames }) => {
    const made = await runFilmTask({
      ...{
        recipe: 'mix_audio_and_video',
        base_video_path: media['green.mp4'],
        base_audio_path: media['song.mp3'],
      },
      duration,
    })
    expect(made).toMatchObject({ length: expect.closeTo(length, 1), frames })
  },
)

test('a stop-motion film shows each picture for its time, to the frame', async () => {
  const images_list = [
    { m: 'red.png.meta.txt', d: 3 },
    'blue.png.meta.txt',
    'gone.png.meta.txt',
    'green.mp4.meta.txt',
  ]
  await updateFolder({ path_to_folder: animation, data: { images_list } })
  // These copies go into the animation's own folder and their paths aren't kept, so `media` still
  // names the project's pictures.
  for (const colour of ['red', 'blue'])
    await addMedia(`${colour}.png`, (path) => photo(path, { colour }), animation)
  const wish = { recipe: 'stopmotion', field: 'images_list' }
  const made = await runFilmTask({ ...wish, frame_rate: 8 }, animation)
  // Red counts three times and blue once, while the missing picture and the film count for
  // nothing: 4 pictures at 8 a second are 0.5 seconds, or 15 frames. Red ends at 0.375, between
  // the two moments looked at below.
  expect(made).toMatchObject({ frames: 15, length: 0.5, sound: 0.5, colours: 'bt709' })
  expect(await colourOf(made.path, 0.3)).toBe('900')
  expect(await colourOf(made.path, 0.45)).toBe('009')

  const small = { output_format: 'gif', output_width: 64, output_height: 64 }
  const { path } = await runTask({ ...wish, ...small }, animation)
  const { width, pageHeight, delay } = await sharp(path, { animated: true, pages: -1 }).metadata()
  expect([width, pageHeight]).toEqual([64, 64])
  // The same four pictures without a `frame_rate` take a second. The precision of -2 allows the
  // sum to be up to 50 milliseconds off.
  expect(delay!.reduce((sum, time) => sum + time)).toBeCloseTo(1000, -2)
})

test('others go on while an animation looks for thousands of pictures', async () => {
  const images_meta = Array.from({ length: 10_000 }, (_, n) => `${n}.png.meta.txt`)
  let is_over = false
  const made = runTask({ recipe: 'stopmotion', images_meta }, animation).finally(() => (is_over = true))
  let longest = 0
  // Each round measures the processor time that this thread spends before the event loop comes
  // round again. Waiting and the work of other processes don't count. The usage comes in
  // microseconds, so the division gives milliseconds.
  while (!is_over) {
    const before = process.threadCpuUsage()
    await nextRound()
    const { user, system } = process.threadCpuUsage(before)
    longest = Math.max(longest, (user + system) / 1000)
  }
  expect((await made).info).toBe('There are no pictures to animate')
  expect(longest).toBeLessThan(300)
})

/**
 * Replaces each `name` by its path; an item is a video unless it brings a `type` of its own.
 */
const montage = (...items: (Fields & { name: string })[]) =>
  runFilmTask({
    recipe: 'video_assemblage',
    montage: items.map(({ name, ...item }) => ({ path: media[name], type: 'video', ...item })),
  })

test('a montage shows its clips in order and fades where it is asked to', async () => {
  const made = await montage(
    { name: 'red.png', type: 'image', image_duration: 1, transition_in: 'fade' },
    { name: 'green.mp4', transition_in: 'fade', transition_out: 'fade' },
    { name: 'song.mp3', type: 'audio' },
    { name: 'silent.mp4', transition_out: 'fade' },
    { name: 'blue.png', type: 'image', image_duration: 0.45, transition_out: 'fade' },
  )
  // 30 + 60 + 60 + 14 frames, of which six are shared
  expect(made).toMatchObject({ frames: 158, sound: expect.closeTo(158 / 30, 2) })
  expect(await loudness(made.path)).toBeCloseTo(-21, 0)
  // Red begins in black. Green lies over its last six frames, 24 to 29, so 0.9 (frame 27) is half
  // of each: 440. White runs from frame 84 to 143, since the song takes no place. Blue has 14
  // frames and fades over its last four, so 5.23 catches it nearly black.
  const seen = await Promise.all([0, 0.5, 0.9, 1.5, 3, 5, 5.23].map((second) => colourOf(made.path, second)))
  expect(seen).toEqual(['000', '900', '440', '090', '999', '009', '002'])
})

test('progress moves from the first pictures on, also where some are kept for the end', async () => {
  const clip = { path: media['green.mp4'], type: 'video', transition_in: 'fade' }
  const montage = await runFilmTask({ recipe: 'video_assemblage', montage: [clip, clip] })
  const lighter = await runFilmTask({ recipe: 'optimize_media', base_media_path: media['green.mp4'] })
  // The first of two clips covers 36 to 65 of the montage's progress, so steps between 37 and 50
  // prove that it moves within a clip, even one that holds back its tail for a crossfade.
  for (const [{ steps }, from, to] of [[montage, 37, 50] as const, [lighter, 16, 40] as const]) {
    expect(steps.filter((step) => step >= from && step <= to).length).toBeGreaterThan(1)
    expect(steps).toEqual(steps.toSorted((a, b) => a - b))
  }
})

test('a sound that begins late stays with its picture in a montage', async () => {
  const made = await montage({ name: 'late.mp4' }, { name: 'silent.mp4' })
  const sound = join(runtime.pathToCache, 'sound.wav')
  await film(sound, '-i', made.path, '-t', '0.8')
  // The first 100 bytes are skipped because a WAV file begins with a header, which isn't zero. The
  // tone begins at second 1, so 0.8 seconds of samples must all be silence.
  expect((await readFile(sound)).subarray(100).every((byte) => byte === 0)).toBe(true)
})

test('a montage names the clip that is missing', async () => {
  // Nothing was ever made at this path, so the recipe finds no file there.
  media['gone.mp4'] = media['green.mp4']!.replace('green', 'gone')
  await expect(montage({ name: 'green.mp4' }, { name: 'gone.mp4' })).rejects.toThrow('at position 2.')
  await expect(montage({ name: 'song.mp3', type: 'audio' })).rejects.toThrow('No videos to merge')
})
