/*
 * Makes films with ffmpeg in the cache folder, has `indexRecording` replace them in place, and
 * probes what lies there afterwards. The first tests look at the result, the later ones at time
 * limits and turns, mostly with spies on `ffmpegTracker`. `indexRecording` swallows its errors, so
 * a failure shows in an unchanged file and not in a rejection. The tests share `odd.mp4`.
 */
import { readFile, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { runtime } from '../runtime.ts'
import { workFor } from '../store/disk/queues.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { ffmpegTracker } from './ffmpeg-tracker.ts'
import { indexRecording } from './recordings.ts'
import { colourAt, film, picture, tone } from './test-media.ts'

let clean: () => Promise<void>
const at = (name: string) => join(runtime.pathToCache, name)

beforeAll(async () => {
  clean = await makeTestContent()
})
afterAll(() => clean())

/** As browsers write it: piece by piece, each size beside its pictures. */
const in_pieces = [
  ...['-tag:v', 'avc3', '-movflags', 'frag_keyframe+empty_moov+default_base_moof'],
  ...['-bsf:v', 'dump_extra'],
]
/**
 * A key picture comes every 10 pictures and `frag_keyframe` begins a piece at each, so 3 seconds
 * at 25 a second give about eight pieces.
 */
const h264 = ['-c:v', 'libx264', '-preset', 'ultrafast', '-g', '10']

async function store(name: string) {
  const full_path = at(name)
  await indexRecording(full_path)
  const { format, streams } = await ffmpegTracker.ffprobe(full_path)
  const bytes = await readFile(full_path)
  return {
    length: Number(format.duration),
    kinds: streams.map((stream) => (stream as { codec_tag_string?: string }).codec_tag_string),
    /** Players find each moment by a list before the pictures, and not by looking through all pieces. */
    has_index:
      bytes.includes('stts') && bytes.indexOf('stts') < bytes.indexOf('mdat') && !bytes.includes('moof'),
    sizes: new Set(await ffmpegTracker.sizes(full_path)),
  }
}

test('a recorded film gets an index, also where its sound stopped for a moment', async () => {
  // Drops the sound between seconds 1 and 2, while the picture runs on.
  const hole = ['-af', "aselect='lt(t,1)+gt(t,2)'"]
  await film(at('call.mp4'), ...picture('64x64', 3), ...tone(3), ...hole, ...h264, ...in_pieces)
  const picturesOf = () => film(at('pictures.txt'), '-i', at('call.mp4'), '-an', '-f', 'framemd5')
  await picturesOf()
  const recorded = await readFile(at('pictures.txt'), 'utf8')
  const { length, ...stored } = await store('call.mp4')
  expect(stored).toEqual({ kinds: ['avc1', 'mp4a'], has_index: true, sizes: new Set(['64,64']) })
  expect(length).toBeCloseTo(3, 1)
  await picturesOf()
  // Takes the hash at the end of each line and leaves out the times, which a new index may shift.
  // Equal hashes show that the pictures were copied and not encoded again.
  const hashes = (text: string) => text.match(/\w{32}$/gm)
  expect(hashes(await readFile(at('pictures.txt'), 'utf8'))).toEqual(hashes(recorded))
})

test('a film whose tablet was turned at its beginning is upright in one size', async () => {
  // Three of the four seconds are upright, so the middle of the list of sizes says 80,160, and
  // that is the size the film gets.
  for (const [name, size, seconds] of [
    ['lying', '160x80', 1],
    ['upright', '80x160', 3],
  ] as const)
    await film(at(`${name}.ts`), '-f', 'lavfi', '-i', `color=red:s=${size}:d=${seconds}`, ...h264)
  await writeFile(at('both.txt'), 'file lying.ts\nfile upright.ts')
  await film(at('turned.mp4'), '-f', 'concat', '-i', at('both.txt'), '-c', 'copy', ...in_pieces)
  expect(new Set(await ffmpegTracker.sizes(at('turned.mp4')))).toEqual(new Set(['160,80', '80,160']))

  const { length, ...stored } = await store('turned.mp4')
  expect(stored).toEqual({ kinds: ['avc1'], has_index: true, sizes: new Set(['80,160']) })
  expect(length).toBeCloseTo(4, 0)
  await film(at('begin.png'), '-i', at('turned.mp4'), '-frames:v', '1')
  // The first picture was lying: 160x80 shrinks to 80x40 and stands in the middle of 160 rows,
  // from 60 to 100. So row 80 is red, while 40 and 120 are border.
  const down = await Promise.all([40, 80, 120].map((top) => colourAt(at('begin.png'), 40, top)))
  expect(down.map(([red]) => red! > 100)).toEqual([false, true, false])
})

test('what can’t be read stays as it came', async () => {
  await writeFile(at('odd.mp4'), 'no film')
  await indexRecording(at('odd.mp4'))
  expect(await readFile(at('odd.mp4'), 'utf8')).toBe('no film')
})

test('a film that names one moment a thousand times over doesn’t grow', async () => {
  await film(at('trap.mp4'), ...picture('64x64', 60), ...tone(60))
  const bytes = await readFile(at('trap.mp4'))
  // The last table of a name belongs to the sound track. Its entry count stands 8 bytes after the
  // start of the name, behind version and flags, and the entries follow.
  const write = (name: string, ...numbers: number[]) =>
    numbers.forEach((number, place) => bytes.writeUInt32BE(number, bytes.lastIndexOf(name) + 8 + 4 * place))
  const pieces = bytes.readUInt32BE(bytes.lastIndexOf('stco') + 8)
  write('stco', pieces, ...Array<number>(pieces).fill(0))
  write('stsc', 1, 1, 1, 1)
  write('stts', 1, pieces, 1024)
  // Each piece now holds one sample of 100,000 bytes from the start of the file, so a thousand
  // pieces would copy 100 MB. That passes the limit of four times the size plus 10 MB, and the
  // copy is thrown away.
  write('stsz', 100_000, pieces)
  await writeFile(at('trap.mp4'), bytes)
  await indexRecording(at('trap.mp4'))
  expect((await readFile(at('trap.mp4'))).equals(bytes)).toBe(true)
})

test('a film that takes a minute to look into is indexed soon, since others wait for it', async () => {
  const grey = ['-f', 'lavfi', '-i', 'color=gray:s=6000x5900:r=10:d=0.1', '-pix_fmt', 'yuv420p']
  await film(at('one.mp4'), ...grey, '-c:v', 'libx264', '-preset', 'veryfast', '-qp', '51')
  // Repeats one picture of 35 megapixels 6000 times without encoding: quick to make, slow to
  // decode. `soon` doesn't stop work that has begun, so the search for sizes must end by itself.
  const again = ['-stream_loop', '6000', '-i', at('one.mp4'), '-c', 'copy']
  await film(at('flood.mp4'), ...again, '-movflags', 'frag_keyframe+empty_moov')
  const began = performance.now()
  await indexRecording(at('flood.mp4'))
  expect(performance.now() - began).toBeLessThan(30_000)
  expect((await readFile(at('flood.mp4'))).includes('moof')).toBe(false)
})

test('a small film is given up soon when it can’t be copied, and a long one has its time', async () => {
  const copying = vi
    .spyOn(ffmpegTracker, 'createTrackedFfmpeg')
    .mockRejectedValue(new Error('It takes minutes'))
  const secondsFor = async (bytes: number) => {
    await writeFile(at('odd.mp4'), 'no film')
    // Lengthens the file with zeros, since the timeout depends on its size alone: 5.5 seconds for
    // 5 MB, 105 for 1 GB.
    await truncate(at('odd.mp4'), bytes)
    await indexRecording(at('odd.mp4'))
    return copying.mock.lastCall![0].options?.timeout
  }
  expect(await secondsFor(5_000_000)).toBeLessThan(10)
  expect(await secondsFor(1_000_000_000)).toBeGreaterThan(60)
  copying.mockRestore()
})

test('films that others send hold up no answer', async () => {
  const { promise: others_are_read, resolve } = Promise.withResolvers<string[]>()
  vi.spyOn(ffmpegTracker, 'sizes').mockImplementation(() => others_are_read)
  // These two take both places of `indexing` and fetch their real time signals before the spy
  // below is set, so the abort strikes only `mine`, which is still in line.
  const others = [1, 2].map(() => indexRecording(at('odd.mp4')))
  const time = new AbortController()
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(time.signal)
  const mine = indexRecording(at('odd.mp4'))
  time.abort()
  await mine
  resolve([])
  await Promise.all(others)
  vi.restoreAllMocks()
})

test('who sends film after film leaves a place to others', async () => {
  const { promise: long_films_are_read, resolve } = Promise.withResolvers<string[]>()
  vi.spyOn(ffmpegTracker, 'sizes').mockImplementation(async (path) =>
    path.endsWith('long.mp4') ? long_films_are_read : [],
  )
  // Three films of one person would fill both places if one weren't left to others. Ben must
  // finish before `resolve`, while Mia's still hang. Neither file exists, so each run ends at
  // `stat` with a swallowed error.
  const long_films = [1, 2, 3].map(() => workFor(['mia'], () => indexRecording(at('long.mp4'))))
  await workFor(['ben'], () => indexRecording(at('short.mp4')))
  resolve([])
  await Promise.all(long_films)
  vi.restoreAllMocks()
})
