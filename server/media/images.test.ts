/*
 * Makes real pictures, good and hostile ones, and checks what images.ts tells about them, draws
 * from them or refuses. Before the tests a content folder is set up and three small photos are
 * written to the cache folder, where later tests find them by name. A typical test writes a
 * further file there, calls one function, and reads the result back with sharp or colourAt. The
 * earlier tests look at sizes, colours and places; the later ones at limits, queues, ended
 * processes, abort signals and a full disk. All share the module's queues and its memory of looks,
 * so some tests look at a picture first, to have that step behind them.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { subscribe, unsubscribe } from 'node:diagnostics_channel'
import type { StatsFs } from 'node:fs'
import disk, { access, copyFile, readFile, rename, writeFile } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { crc32, deflateSync } from 'node:zlib'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { codeOf } from '#common/errors.ts'
import { runtime } from '../runtime.ts'
import { workFor } from '../store/disk/queues.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { endingWith } from './aside.ts'
import { placeIn } from './formats/gps.ts'
import {
  checkImage,
  convertAndCopyImage,
  getGPSFromFile,
  getImageMetadata,
  makeImageFromPath,
} from './images.ts'
import { colourAt, photo } from './test-media.ts'
import { turns } from './turns.ts'

const RED = [221, 0, 0]
const phonePhoto = new URL('./formats/phone.heic', import.meta.url).pathname

let clean: () => Promise<void>
/**
 * Reads the cache path at each call, so call it inside hooks and tests. Tables of test.each are
 * built before beforeAll has run, which is why they hold plain names, or functions that give a
 * path.
 */
const at = (name: string) => join(runtime.pathToCache, name)

beforeAll(async () => {
  clean = await makeTestContent()
  await photo(at('small.png'))
  // Stored as 400 × 300; orientation 6 asks for a quarter turn clockwise, so upright it is 300 ×
  // 400 with its red left side on top.
  await photo(at('lying.jpg'), { width: 400, height: 300, left: 'red', colour: 'blue', orientation: 6 })
  await photo(at('see-through.png'), { colour: { r: 0, g: 0, b: 0, alpha: 0 } })
})
// The arrow looks up clean when the tests are over. Handed over directly it would still be
// undefined, as beforeAll fills it later.
afterAll(() => clean())

/**
 * A precision of -1 lets each part differ by less than 5, so 221 matches 217 to 225. JPEG doesn't
 * keep colours exactly.
 */
const near = (colour: number[]) => colour.map((part) => expect.closeTo(part, -1))

// The longer upright side becomes the resolution. small.png is 100 × 50, so 320 makes it 3.2 times
// as large, unless enlarging is forbidden; lying.jpg counts as 300 × 400 and is halved to 150 ×
// 200.
test.each([
  { source: 'small.png', resolution: 320, size: [320, 160] },
  { source: 'small.png', resolution: 320, withoutEnlargement: true, size: [100, 50] },
  { source: 'lying.jpg', resolution: 200, size: [150, 200] },
  { source: phonePhoto, resolution: 48, size: [32, 48] },
])('$source fits into $resolution pixels as $size', async ({ source, size, ...options }) => {
  const full_path = source === phonePhoto ? source : at(source)
  await makeImageFromPath({ full_path, new_path: at('made'), ...options })
  const { width, height, format, orientation } = await sharp(at('made')).metadata()
  // toEqual takes a missing key for undefined, so this also demands that the JPEG has no
  // orientation left. With one, a viewer would turn the upright picture again.
  expect({ size: [width, height], format, orientation }).toEqual({ size, format: 'jpeg' })
})

test('turned photos stand upright, those of phones included', async () => {
  await makeImageFromPath({ full_path: at('lying.jpg'), new_path: at('upright'), resolution: 400 })
  expect(await colourAt(at('upright'), 150, 20)).toEqual(near([255, 0, 0]))
  await makeImageFromPath({ full_path: phonePhoto, new_path: at('upright'), resolution: 96 })
  expect(await colourAt(at('upright'), 32, 5)).toEqual(near(RED))
  // At 96 the phone's photo is 64 × 96, so y = 5 lies near its top and y = 90 near its bottom: red
  // above blue shows which way up it is.
  expect(await colourAt(at('upright'), 32, 90)).toEqual(near([0, 0, 221]))
})

test('transparency becomes white in a JPEG and stays in a PNG', async () => {
  const image = { full_path: at('see-through.png'), resolution: 100 }
  await makeImageFromPath({ ...image, new_path: at('white.jpeg') })
  // The hidden colour of see-through.png is black, so dropping its alpha without laying it on
  // white would give black here.
  expect(await colourAt(at('white.jpeg'), 50, 25)).toEqual([255, 255, 255])
  await makeImageFromPath({ ...image, new_path: at('clear.png'), format: 'png' })
  expect((await sharp(at('clear.png')).stats()).isOpaque).toBe(false)
})

test('an image is centred on a black canvas of the asked size', async () => {
  await photo(at('tv.png'), { width: 640, height: 480, colour: 'white' })
  // The height decides the scale: 720 / 480 = 1.5 makes the picture 960 wide, which leaves (1280 -
  // 960) / 2 = 160 black columns on each side. The samples lie just beside those edges, at 159 and
  // 161, and at 1118 and 1121.
  await convertAndCopyImage({ source: at('tv.png'), destination: at('wide.png'), width: 1280, height: 720 })
  const bars = await Promise.all(
    [10, 159, 161, 1118, 1121].map((left) => colourAt(at('wide.png'), left, 360)),
  )
  expect(bars.map(([red]) => red! > 128)).toEqual([false, false, true, true, false])
})

test('a small file that unfolds into too many pixels is refused', async () => {
  // 900 million pixels in less than a hundred bytes, against the 210 million that demandSize lets
  // through.
  await writeFile(at('bomb.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="30000" height="30000"/>')
  const made = makeImageFromPath({ full_path: at('bomb.svg'), new_path: at('never'), resolution: 50 })
  await expect(made).rejects.toMatchObject({ code: 'image_too_large' })
})

test('a small AVIF that takes gigabytes while it is decoded ends only its own process', async () => {
  const full_path = new URL('./formats/flat.avif', import.meta.url).pathname
  const made = makeImageFromPath({ full_path, new_path: at('never'), resolution: 50 })
  // withImage answers image_too_large by trying again with larger limits, so a drawing that breaks
  // them gives this code to its caller after the largest have failed too.
  await expect(made).rejects.toMatchObject({ code: 'image_too_large' })
})

test('a phone’s photo that can’t be decoded says why', async () => {
  const photo = await readFile(phonePhoto)
  // Everything after the name of the mdat box becomes zero: the boxes before it still describe a
  // photo, but its coded data is gone.
  await writeFile(at('torn.heic'), photo.fill(0, photo.indexOf('mdat') + 4))
  const made = makeImageFromPath({ full_path: at('torn.heic'), new_path: at('never'), resolution: 50 })
  await expect(made).rejects.toThrow('HEIF processing error')
})

// 12,000 × 9000 is 108 million pixels, below the limit of 210 million; 15,000 × 15,000 is 225
// million, above it.
test.each([
  [12_000, 9000, 'opened'],
  [15_000, 15_000, 'image_too_large'],
])('a HEIC photo of %i × %i pixels is %s', async (width, height, outcome) => {
  const photo = await readFile(phonePhoto)
  // After its name an ispe box has four bytes of version and flags, then width and height as
  // big-endian numbers of four bytes. Hence 8 to the width, and 4 more to the height.
  const size = photo.lastIndexOf('ispe') + 8
  photo.writeUInt32BE(width, size)
  photo.writeUInt32BE(height, size + 4)
  await writeFile(at('large.heic'), photo)
  expect(await checkImage(at('large.heic')).then(() => 'opened', codeOf)).toBe(outcome)
})

test('a drawing shows no other file', async () => {
  await photo(at('secret.png'), { colour: 'red' })
  // The drawing lies in the same folder as secret.png, so the relative name would find it. Were it
  // loaded, the centre would be red instead of white.
  const inside = '<image href="secret.png" width="100" height="50"/>'
  await writeFile(
    at('x.svg'),
    `<svg xmlns="http://www.w3.org/2000/svg" width="100" height="50">${inside}</svg>`,
  )
  await makeImageFromPath({ full_path: at('x.svg'), new_path: at('x.jpeg'), resolution: 100 })
  expect(await colourAt(at('x.jpeg'), 50, 25)).toEqual([255, 255, 255])
})

test('a drawing is as large as it says, and is never drawn to be measured', async () => {
  const sizeOf = async (attributes: string, inside = '') => {
    // The comment holds a decoy: whoever takes the first thing that looks like an svg tag would
    // report a width of 7.
    const head = '<?xml version="1.0"?><!-- <svg width="7"> -->'
    await writeFile(
      at('x.svg'),
      `${head}<svg xmlns="http://www.w3.org/2000/svg" ${attributes}>${inside}</svg>`,
    )
    const { width, height } = await getImageMetadata({ full_media_path: at('x.svg') })
    return [width, height]
  }
  expect(await sizeOf('width="1in" height="50px"')).toEqual([72, 50])
  // A percentage gives no size of its own, so the viewBox does, with commas or spaces between its
  // numbers. In the next case the height is given and the width follows from the viewBox: 50 × 400
  // / 200 = 100.
  expect(await sizeOf('width="100%" viewBox="0 0 400,200"')).toEqual([400, 200])
  expect(await sizeOf('height="50" viewBox="0 0 400 200"')).toEqual([100, 50])
  // 3000 groups, each behind a mask of 3000 half-transparent squares: drawing this would take far
  // longer than a look may. With neither size nor viewBox the answer is the usual 300 × 150.
  const veils = '<g mask="url(#m)"><rect width="3000" height="3000"/></g>'.repeat(3000)
  const mask = `<mask id="m">${'<rect width="3000" height="3000" opacity=".5"/>'.repeat(3000)}</mask>`
  expect(await sizeOf('', mask + veils)).toEqual([300, 150])
})

test(
  'a folder of drawings made of thousands of nested pieces tells their sizes at once',
  { timeout: 20_000 },
  async () => {
    // Thousands of tags that are never closed, then closing ones that match none of them. At a
    // tenth of a second each, 500 such files would take 50 seconds, well over the timeout of 20.
    const inside = '<b>'.repeat(10_800) + '</x>'.repeat(8000)
    // each took a tenth of a second, in which nobody else could do anything
    for (let n = 1; n <= 500; n++) {
      await writeFile(
        at('x.svg'),
        `<svg xmlns="http://www.w3.org/2000/svg" width="${n}" height="9">${inside}`,
      )
      // The same file is rewritten each time, often with the same length. A look is remembered by
      // device, inode, size and time of change in nanoseconds, so each width must come from a new
      // look.
      expect(await getImageMetadata({ full_media_path: at('x.svg') })).toMatchObject({ width: n })
    }
  },
)

test('photos tell where they were taken', async () => {
  expect(await getGPSFromFile(phonePhoto)).toEqual({
    latitude: expect.closeTo(48.8583, 3),
    longitude: expect.closeTo(-2.2944, 3),
  })
  expect(await getGPSFromFile(at('lying.jpg'))).toBeUndefined()
  const taken = async (GPSLatitude: string) => {
    // Degrees, minutes and seconds as fractions: 46 + 30 / 60 + 0 = 46.5, which S makes negative.
    const IFD3 = { GPSLatitude, GPSLatitudeRef: 'S', GPSLongitude: '6/1 30/1 0/1', GPSLongitudeRef: 'E' }
    await sharp(at('lying.jpg')).withExif({ IFD3 }).toFile(at('taken.jpg'))
    return getGPSFromFile(at('taken.jpg'))
  }
  expect(await taken('46/1 30/1 0/1')).toEqual({ latitude: -46.5, longitude: 6.5 })
  // 4294967263 is 2³² - 33, what -33 becomes when it is written without a sign. No latitude is
  // that large, so no place is given.
  expect(await taken('4294967263/1 30/1 0/1')).toBeUndefined()
})

test('a small picture keeps nobody waiting by what it says of itself', async () => {
  // each of thousands of fields names the whole block as its value
  const exif = Buffer.alloc(60_000, 1)
  exif.write('II*\0\x08\0\0\0', 'latin1')
  // 4900 fields of 12 bytes fill the block from byte 10 to 58,810. The loop gives each its own
  // tag, from 40,000 on, as the write drops the fraction of at / 12; bytes it doesn't write keep
  // the 1 of the allocation.
  exif.writeUInt16LE(4900, 8)
  for (let at = 10; at < 58_800; at += 12) {
    exif.writeUInt16LE(40_000 + at / 12, at)
    exif.writeUInt32LE(0xffff_ffff, at + 4)
  }
  // The last sign makes this no valid length, after 60,000 spaces. A pattern that starts again at
  // each space would need billions of steps. The expected width of 300 is the default for a
  // drawing without a usable size.
  const width = `1${' '.repeat(60_000)}!`
  await writeFile(at('x.svg'), `<svg xmlns="http://www.w3.org/2000/svg" width="${width}"/>`)
  const began = performance.now()
  // placeIn runs right here and not in a process of its own, so nothing could end it from outside:
  // it has to be quick by itself.
  expect(placeIn(exif)).toBeUndefined()
  expect(performance.now() - began).toBeLessThan(1000)
  // one that takes long fails
  expect(await getImageMetadata({ full_media_path: at('x.svg') })).toMatchObject({ width: 300 })
})

test('a picture in a format that no camera writes is not read: its notes would keep the disk from everybody', async () => {
  await photo(at('notes.v'))
  const notes = Array.from({ length: 30_000 }, (_, n) => `<field type="gint" name="${n}">1</field>`)
  // latin1 turns each byte into one character and back, so the pixels survive being handled as
  // text.
  const text = (await readFile(at('notes.v'), 'latin1')).replace('<meta>', `<meta>${notes.join('')}`)
  // The name says JPEG while the content doesn't, so the refusal must come from what the file
  // holds.
  await writeFile(at('notes.jpg'), text, 'latin1')
  await expect(getImageMetadata({ full_media_path: at('notes.jpg') })).rejects.toThrow('unsupported')
})

/** Files of which the image library goes through all parts before it tells anything. */
const endless = {
  async 'a photo with millions of empty notes'() {
    // Five million segments of four bytes. Their length of 2 counts just the length field itself,
    // so each is empty.
    const notes = Buffer.alloc(20_000_000, Buffer.from('\xff\xe1\0\x02', 'latin1'))
    return [Buffer.from('\xff\xd8', 'latin1'), notes]
  },
  async 'a phone’s photo with a million empty parts'() {
    const photo = await readFile(phonePhoto)
    // The first four bytes of a HEIC file are the size of its first box. The empty boxes go right
    // behind that one, so the file still begins like a photo.
    const start = photo.readUInt32BE()
    return [
      photo.subarray(0, start),
      Buffer.alloc(8_000_000, '\0\0\0\x08free'),
      photo.subarray(start, start + 100),
    ]
  },
  async 'a TIFF of pages with thousands of fields that nobody knows'() {
    await photo(at('page.tiff'))
    const plain = await readFile(at('page.tiff'))
    const list = plain.readUInt32LE(4)
    const own = plain.subarray(list + 2, list + 2 + 12 * plain.readUInt16LE(list))
    const unknown = Buffer.alloc(12 * 3000)
    // The low half is the tag, 60,000 to 62,999, and the high half the type 1. The tags stay below
    // 65,536, so they don't spill into the type.
    for (let n = 0; n < 3000; n++) unknown.writeUInt32LE(0x1_0000 + 60_000 + n, 12 * n)
    const page = Buffer.concat([Buffer.alloc(2), own, unknown, Buffer.alloc(4)])
    page.writeUInt16LE(own.length / 12 + 3000)
    // The header now points behind the old end of the file, where the new pages begin.
    plain.writeUInt32LE(plain.length, 4)
    const pages = Array.from({ length: 600 }, (_, n) => {
      // Each page ends with the offset of the next. All are built in the same buffer, so each must
      // be copied before the next offset is written.
      page.writeUInt32LE(plain.length + (n + 1) * page.length, page.length - 4)
      return Buffer.from(page)
    })
    return [plain, ...pages]
  },
  async 'a picture with packed texts that would fill the memory'() {
    await photo(at('plain.png'))
    const plain = await readFile(at('plain.png'))
    // 7 MB of one letter pack into a few kilobytes; 40 such texts unfold to 280 MB.
    const words = deflateSync(Buffer.alloc(7_000_000, 'a'))
    const text = Buffer.concat([Buffer.from('zTXtwords\0\0', 'latin1'), words])
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)]
    // A PNG chunk's length leaves out its four-letter name, while its checksum covers name and
    // data.
    length.writeUInt32BE(text.length - 4)
    sum.writeUInt32BE(crc32(text))
    const texts = Array<Buffer[]>(40).fill([length, text, sum]).flat()
    // The signature takes 8 bytes and the header chunk 25, which must come first: so the texts go
    // in at byte 33.
    return [plain.subarray(0, 33), ...texts, plain.subarray(33)]
  },
}

test.each(Object.entries(endless))('%s is refused, and photos beside it are seen', async (_what, parts) => {
  await writeFile(at('endless.jpg'), Buffer.concat(await parts()))
  const photos = Array.from({ length: 30 }, (_, n) => at(`beside-${n}.jpg`))
  await Promise.all(photos.map((path) => copyFile(at('lying.jpg'), path)))
  const looks = photos.map((full_media_path) => getImageMetadata({ full_media_path }))
  // a fast machine may come to where each is found to be broken
  await expect(getImageMetadata({ full_media_path: at('endless.jpg') })).rejects.toThrow()
  // Width and height are those of the stored picture, before it is turned.
  for (const { width, height } of await Promise.all(looks)) expect([width, height]).toEqual([400, 300])
})

test('photos are seen though the system ends what looks at them, or somebody moves them meanwhile', async () => {
  await getImageMetadata({ full_media_path: at('lying.jpg') })
  const children = execFileSync('ps', ['-o', 'pid=', '--ppid', `${process.pid}`], { encoding: 'utf8' })
  const photos = Array.from({ length: 5 }, (_, n) => at(`away-${n}.jpg`))
  for (const path of photos) await copyFile(at('lying.jpg'), path)
  // the one that lists them is gone by then
  for (const child of children.trim().split(/\s+/)) spawnSync('kill', ['-KILL', child])
  // The catch is attached at once, because the look at the photo moved next may fail before
  // anybody awaits it.
  const looks = photos.map((full_media_path) => getImageMetadata({ full_media_path }).catch(codeOf))
  await rename(photos[4]!, at('moved.jpg'))
  // Moving keeps inode, size and time, so this finds the look begun under the old path. If that
  // one failed, getImageMetadata looks again under the new path. The moved photo's own first look
  // may end either way, so it is left out below.
  expect(await getImageMetadata({ full_media_path: at('moved.jpg') })).toMatchObject({ width: 400 })
  for (const look of (await Promise.all(looks)).slice(0, 4)) expect(look).toMatchObject({ width: 400 })
})

test('a program that has looked at a picture ends by itself', () => {
  const images = new URL('./images.ts', import.meta.url)
  const program = `import { checkImage } from '${images}'\nawait checkImage('${at('lying.jpg')}')`
  const words = ['--input-type=module', '--eval', program]
  // Throws when the program fails or is still running after 15 seconds, so a picture process that
  // kept its parent alive would fail the test.
  execFileSync(process.execPath, words, { timeout: 15_000 })
})

test('a small photo whose colours take minutes to work out ends once nobody wants it', async () => {
  const full_path = new URL('./formats/slow-colours.png', import.meta.url).pathname
  // Has the look done and remembered, so that what follows is held up by the drawing alone.
  await checkImage(full_path)
  const end = new AbortController()
  const slow = endingWith(end.signal, () =>
    makeImageFromPath({ full_path, new_path: at('never'), resolution: 50 }),
  )
  // The expectation is attached before the abort, so the rejection finds somebody waiting for it.
  // The photo drawn in between shows that the slow one doesn't block others.
  const ended = expect(slow).rejects.toThrow()
  await makeImageFromPath({ full_path: at('lying.jpg'), new_path: at('beside'), resolution: 50 })
  end.abort()
  await ended
})

test('the photos of a class are drawn without starting a process for every few', async () => {
  const started = vi.fn()
  // Node announces each new child process on this channel, whoever starts it.
  subscribe('child_process', started)
  const copies = Array.from({ length: 100 }, (_, n) => at(`class-${n}.jpg`))
  await Promise.all(
    copies.map(async (full_path) => {
      await copyFile(at('lying.jpg'), full_path)
      await makeImageFromPath({ full_path, new_path: `${full_path}.50`, resolution: 50 })
    }),
  )
  unsubscribe('child_process', started)
  // lightJob lets one more than the number of cores draw at once. Processes that are used again
  // stay within about that number, while one for each photo would come to 100.
  expect(started.mock.calls.length).toBeLessThanOrEqual(availableParallelism() + 2)
})

test('what draws photos leaves the processor to the thread that everybody waits for', async () => {
  await makeImageFromPath({ full_path: at('lying.jpg'), new_path: at('polite'), resolution: 50 })
  const wish = ['-o', 'ni=,args=', '--ppid', `${process.pid}`]
  // The first column is the niceness: above 0, the system prefers other processes. The name is
  // matched too, because ps lists itself among the children.
  expect(execFileSync('ps', wish, { encoding: 'utf8' })).toMatch(/^ *[1-9]\d* .*picture-process/m)
})

test('the pictures of a film that had to give up its place are not made', async () => {
  const copy = { source: at('lying.jpg'), destination: at('frame.jpeg'), width: 64, height: 64 }
  await expect(endingWith(AbortSignal.abort(), () => convertAndCopyImage(copy))).rejects.toThrow()
  await expect(access(copy.destination)).rejects.toThrow()
})

test('the pictures of a film leave the last room of the disk to words', async () => {
  const copy = { source: at('lying.jpg'), destination: at('last.jpeg'), width: 64, height: 64 }
  const statfs = vi.spyOn(disk, 'statfs')
  // 99 MiB free of 500. convertAndCopyImage asks for room before it draws, so no file may be left
  // behind.
  statfs.mockResolvedValue({ blocks: 500, bavail: 99, bsize: 1_048_576 } as StatsFs)
  await expect(convertAndCopyImage(copy)).rejects.toMatchObject({ code: 'ENOSPC' })
  statfs.mockRestore()
  await expect(access(copy.destination)).rejects.toThrow()
})

/** A heavy picture gives up its place while it waits for others, and then begins anew. */
async function timesBegun(source: string, resolution: number) {
  let begun = 0
  await turns(3)(async () => {
    // Draws on the first run and ends at once on any later one. So 2 means that the picture gave
    // up its place and began anew, and 1 that it kept it.
    if (++begun === 1) await makeImageFromPath({ full_path: source, new_path: at('light'), resolution })
  })
  return begun
}

test.each([
  { what: 'large pictures', side: 5100 },
  // they would be light as a photo
  { what: 'smaller ones that are held whole', side: 2500 },
  // three copies of 1 MB in 210 million pixels took 5 GB of the server
  { what: 'large copies', side: 50, resolution: 5100 },
  // thirty people who send such would have a classmate wait 18 seconds for each photo
  { what: 'photos larger than any panorama', side: 9000, name: 'heavy.jpg' },
])('$what wait for each other, and leave a place to others', async (picture) => {
  const { side, resolution = 100, name = 'heavy.png' } = picture
  await photo(at(name), { width: side, height: side })
  expect(await timesBegun(at(name), resolution)).toBe(2)
})

// to find out by drawing it takes longer
test('so does a small one that has its colours in tables, from the start', { timeout: 5000 }, async () => {
  // The look already tells of colour tables, so withImage skips the light place. A light try could
  // run for 10 seconds before it gave up, longer than this test may take.
  expect(await timesBegun(new URL('./formats/slow-colours.png', import.meta.url).pathname, 50)).toBe(2)
  // a phone's photo for bright screens
  expect(await timesBegun(new URL('./formats/bright-tables.jpg', import.meta.url).pathname, 50)).toBe(2)
  expect(await timesBegun(at('lying.jpg'), 50)).toBe(1)
})

test.each([
  { what: 'photos', height: 8192, other: () => at('lying.jpg') },
  { what: 'pictures that take much memory', height: 9000, other: () => phonePhoto },
])('whoever sends $what, each slow, leaves a place to others', async ({ height, other }) => {
  // a small file that keeps a processor busy for seconds
  const start = await readFile(new URL('./formats/slow-photo.jpg', import.meta.url))
  start.writeUInt16BE(height, 163)
  // The last six bytes, repeated about a million times, serve as picture data for the height
  // written above, so the stored file can stay small.
  await writeFile(at('slow.jpg'), Buffer.concat([start, Buffer.alloc(6_300_000, start.subarray(-6))]))
  await checkImage(at('slow.jpg'))

  const take = (person: string, full_path: string, place = 0) =>
    workFor(['school', person], () =>
      makeImageFromPath({ full_path, new_path: at(`${person}-${place}`), resolution: 50 }),
    )
  const end = new AbortController()
  const ended = vi.fn()
  // As many drawings as lightJob has places, all for one person and each with its own path to
  // write to. If places went to whoever came first, they could take every one.
  const all = Array.from({ length: availableParallelism() + 1 }, (_, place) =>
    endingWith(end.signal, () => take('ben', at('slow.jpg'), place)).finally(ended),
  )
  await take('mia', other())
  // None of the slow drawings has ended yet, so mia's picture got its place beside them and not
  // after one of them.
  expect(ended).not.toHaveBeenCalled()
  end.abort()
  // The aborted drawings reject, which allSettled accepts; waiting for them keeps them from
  // running on after the test.
  await Promise.allSettled(all)
})
