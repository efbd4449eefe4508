/*
 * Checks recordings from the choice of format to the bytes of the finished file, without a real
 * camera or encoder. Small WebM films are put together by hand from byte pieces, go through
 * `writeDuration` and are compared byte by byte. For `startRecorder`, a stubbed `MediaRecorder`
 * class either notes the format it is given or plays a slow device, while the tracks come from
 * `fakeDevices`.
 */
import { expect, test, vi } from 'vitest'
import { fakeDevices } from '../sources/fake-devices.ts'
import { levelOf } from './audio-activity.ts'
import { startRecorder } from './recorder.ts'
import { writeDuration } from './webm-duration.ts'

const header = [0x1a, 0x45, 0xdf, 0xa3, 0x82, 0x42, 0x86]
/**
 * The size after the four id bytes is 0x01 and seven 0xff, all bits set, which `readNumber` turns
 * into Infinity. Only with such a segment does `withDuration` insert a new element, since no
 * stored size has to grow with it.
 */
const segment_without_end = [0x18, 0x53, 0x80, 0x67, 0x01, ...Array(7).fill(0xff)]
const scale = [0x2a, 0xd7, 0xb1, 0x83, 0x0f, 0x42, 0x40]
/**
 * The size fits into one byte behind the marker bit, so the content must stay below 127 bytes: 127
 * itself would read as "unknown".
 */
const info = (...content: number[]) => [0x15, 0x49, 0xa9, 0x66, 0x80 | content.length, ...content]
const cluster = [0x1f, 0x43, 0xb6, 0x75, 0x81, 7]

/** 2000 as the eight bytes of a number. */
const two_seconds = [0x40, 0x9f, 0x40, 0, 0, 0, 0, 0]

test.each([
  {
    name: 'is added where there is none',
    film: [...header, ...segment_without_end, ...info(...scale), ...cluster],
    written: [
      ...header,
      ...segment_without_end,
      ...[0x15, 0x49, 0xa9, 0x66, 0x10, 0, 0, scale.length + 11, ...scale, 0x44, 0x89, 0x88, ...two_seconds],
      ...cluster,
    ],
  },
  {
    name: 'replaces one that was left open',
    film: [
      ...header,
      ...segment_without_end,
      ...info(0x44, 0x89, 0x88, ...Array(8).fill(0), ...scale),
      ...cluster,
    ],
    written: [
      ...header,
      ...segment_without_end,
      ...info(0x44, 0x89, 0x88, ...two_seconds, ...scale),
      ...cluster,
    ],
  },
  {
    name: 'leaves another kind of file alone',
    film: [0, 0, 0, 32, 102, 116],
    written: [0, 0, 0, 32, 102, 116],
  },
  { name: 'leaves nothing alone', film: [], written: [] },
])('the length of a film $name', async ({ film, written }) => {
  // 2000 is the length in milliseconds that `two_seconds` spells out.
  const whole = await writeDuration(new Blob([new Uint8Array(film)], { type: 'video/webm' }), 2000)
  expect([...new Uint8Array(await whole.arrayBuffer())]).toEqual(written)
  expect(whole.type).toBe('video/webm')
})

test('a film that its own device can’t read is kept as it came', async () => {
  // `slice` throws inside an async function, so the error arrives as a rejection that
  // `writeDuration` catches. `toBe` asks for the very same Blob, not for an equal one.
  const film = new Blob(['film'], { type: 'video/webm' })
  film.slice = () => {
    throw new DOMException('', 'NotReadableError')
  }
  expect(await writeDuration(film, 2000)).toBe(film)
})

test.each([
  { samples: [128, 128], level: 0 },
  { samples: [160, 96], level: 0.755 },
  { samples: [255, 0], level: 1 },
])('$samples are as loud as $level', ({ samples, level }) => {
  expect(levelOf(new Uint8Array(samples))).toBeCloseTo(level, 5)
})

// `knows` plays the browser's answer to `isTypeSupported`, and the first match in the list of
// formats wins. The third browser accepts WebM and bare MP4, yet gets WebM because that stands
// earlier.
test.each([
  { browser: 'notes each size of a film', knows: /./, type: 'video/mp4;codecs=avc3.42E01E,mp4a.40.2' },
  { browser: 'notes it once', knows: /avc1|webm/, type: 'video/mp4;codecs=avc1.42E01E,mp4a.40.2' },
  { browser: 'has its own idea of MP4', knows: /webm|^video\/mp4$/, type: 'video/webm;codecs=vp8,opus' },
  { browser: 'knows MP4 only without details', knows: /^video\/mp4$/, type: 'video/mp4' },
])('a browser that $browser records $type', async ({ knows, type }) => {
  const { media_devices } = fakeDevices()
  const asked: string[] = []
  vi.stubGlobal(
    'MediaRecorder',
    class {
      static isTypeSupported = (type: string) => knows.test(type)
      constructor(_stream: MediaStream, { mimeType }: MediaRecorderOptions) {
        asked.push(mimeType!)
      }
      start() {}
    },
  )
  const stream = await (media_devices.getUserMedia as MediaDevices['getUserMedia'])({ video: true })
  startRecorder('video', stream.getTracks())
  expect(asked).toEqual([type])
  vi.unstubAllGlobals()
})

test('a film that is stopped before a slow tablet has written its first picture isn’t lost', async () => {
  let written = ''
  class SlowRecorder {
    static isTypeSupported = () => true
    state = 'inactive'
    mimeType = 'video/mp4'
    onstart = () => {}
    onstop = () => {}
    ondataavailable = (_: { data: Blob }) => {}
    start() {
      // Set at once, as `stop` in the recorder gives up when it finds the state `inactive` after
      // its wait.
      this.state = 'recording'
      setTimeout(() => {
        // The picture exists only after 300 ms. A stop that didn't wait for `onstart` would hand
        // over an empty Blob, and `recorded` would give undefined.
        written = 'film'
        this.onstart()
      }, 300)
    }
    stop() {
      this.state = 'inactive'
      // The data has to come before `onstop`, which makes the recorder join the pieces it has so
      // far.
      this.ondataavailable({ data: new Blob([written]) })
      this.onstop()
    }
  }
  vi.stubGlobal('MediaRecorder', SlowRecorder)
  const { live, media_devices } = fakeDevices()
  const stream = await (media_devices.getUserMedia as MediaDevices['getUserMedia'])({ video: true })
  const recorder = startRecorder('video', stream.getTracks())
  recorder.stop()
  // The originals end while the recorder still waits for its first picture; it goes on with its
  // own clones.
  for (const track of stream.getTracks()) track.stop()
  expect(await (await recorder.recorded)?.text()).toBe('film')
  expect(live).toEqual([])
  vi.unstubAllGlobals()
})
