/*
 * Runs the optimize_media recipe on small media and checks what comes out: the format, size,
 * length, colours, or the code of a failure. The media are drawn or copied once, before the first
 * test, into a project made for the purpose, and their paths are kept by name in one shared record
 * that the tests only read. Each test picks a name from it, adds its wishes and starts the recipe
 * through one of the two task runners. Two helpers write RAW files byte by byte, so that the
 * search for an embedded photo meets a turned photo, an empty one and very long notes.
 */
import { copyFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { crc32, deflateSync } from 'node:zlib'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Fields } from '#common/records.ts'
import { colourAt, film, photo, picture, tone } from '../../media/test-media.ts'
import { fullPathTo } from '../../media/thumbs/thumb-files.ts'
import { getVideoMetaData, makeVideoScreenshot } from '../../media/videos.ts'
import { runtime } from '../../runtime.ts'
import { addMedia, makeTestProject, project, runFilmTask, runTask } from '../test-project.ts'

let clean: () => Promise<void>
const media: Record<string, string> = {}

/** A camera's RAW file as far as it matters here: an embedded photo, and a note that the camera was turned. */
async function raw(path: string, embedded: Buffer) {
  const entries = [
    { tag: 0x2e, type: 7, count: embedded.length, value: 38 },
    { tag: 0x112, type: 3, count: 1, value: 6 },
  ]
  // Eight bytes of opening, two for the number of entries and twice twelve for the entries make
  // 34. The four zero bytes up to 38 say that no further directory follows, and the photo begins
  // right after them, which is why its entry holds 38 as its value.
  const head = Buffer.alloc(38)
  head.write('IIU\0\x08\0\0\0', 'latin1')
  head.writeUInt16LE(entries.length, 8)
  for (const [place, { tag, type, count, value }] of entries.entries()) {
    const at = 10 + 12 * place
    head.writeUInt16LE(tag, at)
    head.writeUInt16LE(type, at + 2)
    head.writeUInt32LE(count, at + 4)
    // The turn is a number of two bytes written as four. That works because the lower bytes come
    // first, so a reader that takes only two still finds 6.
    head.writeUInt32LE(value, at + 8)
  }
  await writeFile(path, Buffer.concat([head, embedded]))
}

/** A picture that unfolds into megabytes of notes, under the name of a camera's RAW file. */
async function withNotes(path: string) {
  // Builds one chunk of a PNG. The length counts the data alone, while the checksum covers the
  // type and the data, and both are written with the highest byte first.
  const part = (type: string, data: Buffer) => {
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)]
    length.writeUInt32BE(data.length)
    sum.writeUInt32BE(crc32(Buffer.concat([Buffer.from(type), data])))
    return Buffer.concat([length, Buffer.from(type), data, sum])
  }
  const picture = await sharp({ create: { width: 1, height: 1, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  // The last chunk of a PNG has no data and takes 12 bytes: length, type and checksum. The note
  // must go in before it, since nothing may follow the end.
  const end = picture.length - 12
  // Twenty million equal letters pack into a few dozen kilobytes, so the file stays small while
  // its note is costly to unfold.
  const note = part('zTXt', Buffer.concat([Buffer.from('Note\0\0'), deflateSync(Buffer.alloc(2e7, 'x'))]))
  await writeFile(path, Buffer.concat([picture.subarray(0, end), note, picture.subarray(end)]))
}

beforeAll(async () => {
  clean = await makeTestProject()
  const half = { create: { width: 40, height: 60, channels: 3, background: 'red' } } as const
  // Lies on its side, red on the left and blue on the right. Turned clockwise, as the RAW file
  // notes, it is 60 wide and 80 high with red on top.
  const lying = sharp({ create: { width: 80, height: 60, channels: 3, background: 'blue' } })
  const embedded = await lying
    .composite([{ input: half, left: 0, top: 0 }])
    .jpeg()
    .toBuffer()
  const makers: Record<string, (path: string) => Promise<unknown>> = {
    'phone.HEIC': (path) => copyFile(new URL('../../media/formats/phone.heic', import.meta.url), path),
    'camera.RW2': (path) => raw(path, embedded),
    'empty.RW2': (path) => raw(path, Buffer.alloc(0)),
    'notes.dng': withNotes,
    'scan.tiff': (path) => photo(path, { colour: '#fff' }),
    'stamp.png': (path) => photo(path, { colour: '#0000' }),
    'plain.webp': (path) => sharp(embedded).webp().toFile(path),
    'clip.mov': (path) => film(path, ...picture('320x180', 2), ...tone(2), '-c:a', 'pcm_s16le'),
    'sunset.webm': (path) =>
      film(
        path,
        '-f',
        'lavfi',
        '-i',
        'color=red:s=320x180:d=1[a];color=navy:s=320x180:d=1.5[b];[a][b]concat',
      ),
    'song.wav': (path) => film(path, ...tone(3)),
  }
  // The ending of each name chooses the converter, whatever the file holds: notes.dng is a PNG
  // inside and is still treated as a RAW file.
  for (const [name, make] of Object.entries(makers)) media[name] = await addMedia(name, make)
})
afterAll(() => clean())

/**
 * The wishes come last, so a test can replace any of the usual values.
 */
const optimize = (name: string, wishes: Fields = {}) =>
  runTask({ recipe: 'optimize_media', base_media_path: media[name], suggested_file_name: 'copy', ...wishes })

// A height of 0 leaves that side to the picture's proportions: the stamp asked for a width of 200
// becomes 200 by 100. With both sides given the result has exactly that size, as the 80 by 60 webp
// shows. The transparent stamp is the one that stays a png.
test.each([
  { name: 'phone.HEIC', wishes: {}, format: 'jpeg', size: [64, 96] },
  { name: 'camera.RW2', wishes: {}, format: 'jpeg', size: [60, 80] },
  { name: 'scan.tiff', wishes: {}, format: 'jpeg', size: [100, 50] },
  { name: 'stamp.png', wishes: { image_width: 200, image_height: 0 }, format: 'png', size: [200, 100] },
  { name: 'plain.webp', wishes: { image_width: 100, image_height: 100 }, format: 'jpeg', size: [100, 100] },
])('$name becomes a $format of $size', async ({ name, wishes, format, size }) => {
  const { path, info } = await optimize(name, wishes)
  // A failure shows in the info, so it is checked before the path is opened.
  expect(info).toBeUndefined()
  const made = await sharp(path).metadata()
  expect([made.format, made.width, made.height]).toEqual([format, ...size])
})

test('a photo out of a camera stands upright', async () => {
  const { path } = await optimize('camera.RW2')
  // Both points lie on the middle line, one near the top and one near the bottom of the 80 rows.
  // An unturned photo would show the same colour at neither place.
  const [top, bottom] = await Promise.all([10, 70].map((y) => colourAt(path!, 30, y)))
  expect(top![0]).toBeGreaterThan(200)
  expect(bottom![2]).toBeGreaterThan(200)
})

test('a RAW file without a photo inside says so', async () => {
  expect((await optimize('empty.RW2')).info).toBe('no_preview_detected')
})

test.each([
  {
    name: 'clip.mov',
    wishes: { image_width: 160, image_height: 90, video_bitrate: 500 },
    ext: 'mp4',
    size: [160, 90],
  },
  { name: 'clip.mov', wishes: { video_bitrate: 'no_video', audio_bitrate: 128 }, ext: 'm4a', length: 2 },
  { name: 'song.wav', wishes: { trim_start: 1, trim_end: 2, audio_bitrate: 0 }, ext: 'm4a', length: 1 },
  { name: 'song.wav', wishes: { trim_start: 1 }, ext: 'm4a', length: 3 },
])('$name with $wishes becomes an $ext', async ({ name, wishes, ext, size, length = 2 }) => {
  // Without both ends of a cut the whole sound is kept, hence 3 seconds for the last case. The
  // lengths may differ by less than 0.05 seconds.
  const made = await runFilmTask({ recipe: 'optimize_media', base_media_path: media[name], ...wishes })
  expect(made.path).toMatch(new RegExp(`\\.${ext}$`))
  expect(made).toMatchObject({ size, length: expect.closeTo(length, 1) })
})

test('nobody waits while the notes of a camera are read, however long they are', async () => {
  // Counts the processor time of this thread in microseconds, not the time on the clock, so
  // waiting for the disk or for other threads does not weigh in.
  const before = process.threadCpuUsage()
  expect((await optimize('notes.dng')).info).toBe('no_preview_detected')
  expect(process.threadCpuUsage(before).user / 1e6).toBeLessThan(1)
})

test('a film brings its stills along, as they would be taken from it', async () => {
  const { path, name } = await optimize('sunset.webm')
  const infos = await getVideoMetaData({ path: path! })
  const taken = join(runtime.pathToCache, 'taken.jpeg')
  for (const [still, part] of [
    ['0', 0],
    ['50pc', 0.5],
  ] as const) {
    // Both rounds write to the same file, so they must run one after the other. The film is red
    // for 1 second and navy for 1.5, so the still at half, 1.25 seconds, cannot be mistaken for
    // the first.
    await makeVideoScreenshot(path!, taken, infos, part)
    const brought = join(fullPathTo(project), `${name}.${still}.jpeg`)
    const [one, other] = await Promise.all([brought, taken].map((picture) => colourAt(picture, 160, 90)))
    expect(
      one!.every((value, i) => Math.abs(value - other![i]!) < 6),
      `${one} is not ${other}`,
    ).toBe(true)
  }
})
