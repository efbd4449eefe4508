/*
 * Runs ffmpeg on small films made in the cache folder and measures what comes out: sizes, codecs,
 * lengths and the colours of single points. `beforeAll` makes films for the tests to read, and
 * some tests add their own. Each `convert` writes to the same `made.mp4`, so a test has to look at
 * its result before the next conversion, and these tests can't run side by side.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { runtime } from '../runtime.ts'
import { workFor } from '../store/disk/queues.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { ffmpegTracker } from './ffmpeg-tracker.ts'
import { colourAt, film, phoneFilm, picture, tone } from './test-media.ts'
import { turns } from './turns.ts'
import {
  convertVideoToStandardFormat,
  getVideoMetaData,
  makeVideoScreenshot,
  type Conversion,
} from './videos.ts'

let clean: () => Promise<void>
const at = (name: string) => join(runtime.pathToCache, name)

/** The colours in which new phones film. */
const WIDE = 'zscale=pin=709:tin=709:min=gbr:p=2020:t=arib-std-b67:m=2020_ncl:r=limited:npl=203'

beforeAll(async () => {
  clean = await makeTestContent()
  const vp8 = ['-c:v', 'libvpx', '-b:v', '4M']
  await Promise.all([
    film(at('odd.webm'), ...picture('160x90', 2, 10), ...tone(2), '-vf', 'scale=161:91', ...vp8),
    phoneFilm(at('phone.mp4')),
    film(
      at('wide.mp4'),
      '-f',
      'lavfi',
      '-i',
      `color=red:s=64x64:d=1,format=gbrp,${WIDE},format=yuv420p10le`,
      ...['-colorspace', 'bt2020nc', '-color_primaries', 'bt2020', '-color_trc', 'arib-std-b67'],
    ),
    film(at('tv.mp4'), ...picture('360x288', 1), '-vf', 'setsar=64/45'),
    film(at('noise.mp4'), '-f', 'lavfi', '-i', 'nullsrc=s=320x240:d=4,geq=random(1)*255:128:128'),
  ])
})
afterAll(() => clean())

async function convert(source: string, options: Partial<Conversion>) {
  const destination = at('made.mp4')
  await convertVideoToStandardFormat({ source: at(source), destination, ...options })
  const { format, streams } = await ffmpegTracker.ffprobe(destination)
  return { seconds: Number(format.duration), streams }
}

// Odd sides grow to the next even number, since yuv420p halves the colour planes: 161 × 91 gives
// 162 × 92, and 639 × 359 gives 640 × 360. The pixels of `tv.mp4` are 64/45 as wide as high, so
// its 360 columns are shown 512 wide.
test.each<{ source: string; options: Partial<Conversion>; width: number; height: number }>([
  { source: 'odd.webm', options: {}, width: 162, height: 92 },
  { source: 'odd.webm', options: { image_width: 639, image_height: 359 }, width: 640, height: 360 },
  { source: 'tv.mp4', options: {}, width: 512, height: 288 },
])(
  '$source becomes an MP4 of $width × $height that every browser plays',
  async ({ source, options, ...size }) => {
    const { streams } = await convert(source, options)
    const shown = { sample_aspect_ratio: '1:1', r_frame_rate: '30/1', pix_fmt: 'yuv420p' }
    expect(streams[0]).toMatchObject({ codec_name: 'h264', ...shown, ...size })
  },
)

test('a film of a new phone is converted with the sound that can be read', async () => {
  const { streams } = await convert('phone.mp4', {})
  expect(streams.map(({ codec_name }) => codec_name)).toEqual(['h264', 'aac'])
})

test('a film in the wide colours of a phone looks like any other', async () => {
  await convert('wide.mp4', {})
  await film(at('wide.png'), '-i', at('made.mp4'), '-frames:v', '1')
  await makeVideoScreenshot(
    at('wide.mp4'),
    at('wide.jpg'),
    await getVideoMetaData({ path: at('wide.mp4') }),
    0.5,
  )
  // One picture comes from the converted film, the other straight from the source; both ways have
  // to turn the wide colours into plain red.
  for (const name of ['wide.png', 'wide.jpg']) {
    const [red, ...others] = await colourAt(at(name), 30, 30)
    expect([red! > 240, Math.max(...others) < 20]).toEqual([true, true])
  }
})

test('a film keeps its proportions between black bars', async () => {
  await convert('tv.mp4', { image_width: 640, image_height: 180 })
  await film(at('frame.png'), '-i', at('made.mp4'), '-frames:v', '1')
  // Shown at 512 × 288, the film fits into 640 × 180 as 320 × 180 and lies between 160 and 480.
  // The four points are just outside and inside those edges.
  const across = await Promise.all([150, 170, 468, 490].map((left) => colourAt(at('frame.png'), left, 20)))
  expect(across.map((colour) => Math.max(...colour) > 40)).toEqual([false, true, true, false])
})

test('the end of a film that was turned while it ran is not squeezed', async () => {
  const vp8 = ['-c:v', 'libvpx']
  await film(at('lying.webm'), '-f', 'lavfi', '-i', 'color=red:s=320x160:d=1', ...vp8)
  await film(at('upright.webm'), '-f', 'lavfi', '-i', 'color=red:s=160x320:d=1', ...vp8)
  await writeFile(at('both.txt'), "file 'lying.webm'\nfile 'upright.webm'")
  // `copy` joins without encoding, so the one stream changes from 320 × 160 to 160 × 320 after a
  // second.
  await film(at('turned.webm'), '-f', 'concat', '-i', at('both.txt'), '-c', 'copy')

  await convert('turned.webm', {})
  await film(at('end.png'), '-ss', '1.8', '-i', at('made.mp4'), '-frames:v', '1')
  // At 1.8 seconds the upright part runs. Scaled to a height of 160 it is 80 wide, between 120 and
  // 200; squeezed to the full width, it would be red at all four points.
  const across = await Promise.all([100, 130, 190, 220].map((left) => colourAt(at('end.png'), left, 80)))
  expect(across.map(([red]) => red! > 100)).toEqual([false, true, true, false])
})

test('the asked bitrate is a ceiling', async () => {
  const { streams } = await convert('noise.mp4', { video_bitrate: 300 })
  // Noise hardly compresses, so without a limit the rate would be far higher. The bound allows
  // half as much again as the 300 asked for.
  expect(Number((streams[0] as { bit_rate?: string }).bit_rate)).toBeLessThan(450_000)
})

test('a film takes the place of a long one if it is large, however small it becomes, or lasts longer than it says', async () => {
  await film(at('large.mkv'), ...picture('7680x4320', 2, 1), '-preset', 'ultrafast')
  await film(at('liar.mkv'), '-f', 'lavfi', '-i', 'color=red:s=32x32:r=30:d=600', '-preset', 'ultrafast')
  const bytes = await readFile(at('liar.mkv'))
  // Writes another number over the eight bytes behind the three that are sought, so that the file
  // no longer tells its 600 seconds.
  bytes.writeDoubleBE(1000, bytes.indexOf('448988', 'hex') + 3)
  await writeFile(at('liar.mkv'), bytes)
  for (const source of ['large.mkv', 'liar.mkv']) {
    let begun = 0
    await turns(3)(async () => {
      // Only the first start converts. When the film turns out to be long, the job gives up its
      // place and begins again without work, hence 2; a job that stayed short would leave 1.
      if (begun++ === 0) await convert(source, { image_width: 160, image_height: 90 })
    })
    expect(begun, source).toBe(2)
  }
})

test('a part of the sound alone, with its progress', async () => {
  const reported: number[] = []
  const { seconds, streams } = await convert('odd.webm', {
    ...{ video_bitrate: 'no_video', audio_bitrate: 64, trim_start: 0.5, trim_end: 1.5 },
    reportProgress: (percent) => reported.push(percent),
  })
  expect(streams.map(({ codec_name }) => codec_name)).toEqual(['aac'])
  expect(seconds).toBeCloseTo(1, 1)
  // The precision of -1 allows a difference below 5, so the last report lies between 95 and 105.
  expect(reported.at(-1)).toBeCloseTo(100, -1)
})

test('without picture and sound nothing is left to convert', async () => {
  await expect(
    convert('odd.webm', { video_bitrate: 'no_video', audio_bitrate: 'no_audio' }),
  ).rejects.toThrow()
})

test('the size of a film is the one that is shown', async () => {
  const infos = await getVideoMetaData({ path: at('tv.mp4') })
  expect(infos).toMatchObject({ width: 512, height: 288, ratio: 0.5625 })
})

test('lengths are told with three digits', async () => {
  await film(at('long.wav'), ...tone(1234.5), '-ar', '8000')
  // Three significant digits: 1234.5 becomes 1230.
  expect((await getVideoMetaData({ path: at('long.wav') })).duration).toBe(1230)
})

test('a bare sound that begins loudly is as long as it is', async () => {
  // A second of noise, then 19 of silence. A bare AAC file states no length, and one reckoned from
  // the bitrate of its beginning would be far too short.
  const loud_first = "aevalsrc='lt(t,1)*random(0)|lt(t,1)*random(1)':d=20"
  await film(at('bare.aac'), '-f', 'lavfi', '-i', loud_first, '-c:a', 'aac')
  expect((await getVideoMetaData({ path: at('bare.aac') })).duration).toBeCloseTo(20, 0)
})

test.runIf(availableParallelism() > 2)(
  'whoever sends films that take long leaves a place for the pictures of others',
  async () => {
    // Taken before the spy is set, so that the mock can hand other films to the real function
    // without calling itself.
    const { createTrackedFfmpeg } = ffmpegTracker
    let end = () => {}
    // The executor runs at once, so `end` is already replaced when the test calls it. Until then,
    // whatever reads `noise.mp4` stays under way.
    const long = new Promise<never>((_, fail) => (end = () => fail(new Error('ended'))))
    const make = vi
      .spyOn(ffmpegTracker, 'createTrackedFfmpeg')
      .mockImplementation((job) => (job.args.includes(at('noise.mp4')) ? long : createTrackedFfmpeg(job)))
    const take = (person: string, film: string) =>
      workFor(['school', person], () => makeVideoScreenshot(at(film), at(`${person}.jpeg`), {}, 0))
    const all = Promise.allSettled(
      Array.from({ length: availableParallelism() }, () => take('ben', 'noise.mp4')),
    )
    // Ben asks for as many pictures as there are processors, and none of them ends. This returns
    // only if they leave a place free; otherwise the test runs into its time limit.
    await take('mia', 'tv.mp4')
    end()
    await all
    make.mockRestore()
  },
)

test('what a film says of itself does not weigh on those who see its folder', async () => {
  const words = 'a'.repeat(200_000)
  await writeFile(
    at('words.txt'),
    `;FFMETADATA1\nlocation=${words}\n[STREAM]\nwords=${words}\nlanguage=${words}\n`,
  )
  // Offers the long words as tags of the file and of its first stream, 600,000 characters in all,
  // of which the infos may keep only a little.
  const tags = ['-i', at('words.txt'), '-map', '0', '-map_metadata', '1', '-map_metadata:s:0', '1:s:0']
  await film(at('words.mkv'), ...picture(), ...tags)
  expect(JSON.stringify(await getVideoMetaData({ path: at('words.mkv') })).length).toBeLessThan(5000)
})
