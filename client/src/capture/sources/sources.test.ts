/*
 * Mounts the capture settings on top of faked browser devices and checks what is asked of them,
 * which streams the view hands on and what it tells the person. A test sets up the devices before
 * it opens the view, because the view asks for a stream as soon as it is there. Time is faked as
 * well, so pauses and typing delays pass only when a test lets them.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { toasts } from '@/core/telling/toasts.ts'
import { kitComponents } from '@/kit/global-components.ts'
import CaptureSettings from './CaptureSettings.vue'
import { fakeDevices } from './fake-devices.ts'

enableAutoUnmount(afterEach)
beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
  // The list is shared by all who import it, so it is emptied in place.
  toasts.length = 0
})
afterEach(() => vi.useRealTimers())

async function open() {
  const view = mount(CaptureSettings, { global: { components: kitComponents, stubs: { transition: true } } })
  await settle()
  // Letting go of a stream is emitted too, without a stream. The last event therefore tells what
  // the view has now, and undefined means nothing.
  const streams = () => (view.emitted('setStream') ?? []).map(([stream]) => stream as MediaStream | undefined)
  return {
    view,
    /** The kinds of the tracks that the view has now. */
    has: () =>
      streams()
        .at(-1)
        ?.getTracks()
        .map(({ kind }) => kind),
    opens_settings: () => Boolean(view.emitted('show')),
    size: (name: string) =>
      view
        .findAll('label')
        .find((label) => label.text().startsWith(name))!
        .find('input'),
  }
}
/**
 * Outlasts the 700 ms after typing and the 200 ms before devices are asked again, even one after
 * the other.
 */
const settle = () => vi.advanceTimersByTimeAsync(1000)

test('asks once for camera and microphone together, and ends both with the view', async () => {
  const { asked, live } = fakeDevices()
  const { view, has } = await open()
  expect([asked, has()]).toEqual([['camera 1280 + microphone'], ['video', 'audio']])
  view.unmount()
  expect(live).toEqual([])
})

// What is told is both a toast and the wish to show the settings. They come when the picture
// failed although a camera is listed; a missing camera or a refused microphone passes quietly.
test.each<{ name: string; fake: Parameters<typeof fakeDevices>[0]; has?: string[]; tells: boolean }>([
  { name: 'no microphone', fake: { devices: ['videoinput'] }, has: ['video'], tells: false },
  { name: 'no camera', fake: { devices: ['audioinput'] }, has: ['audio'], tells: false },
  {
    name: 'only the camera allowed',
    fake: { refuse: ({ audio }) => (audio ? 'NotAllowedError' : undefined) },
    has: ['video'],
    tells: false,
  },
  {
    name: 'a camera that another program uses',
    fake: { refuse: ({ video }) => (video ? 'NotReadableError' : undefined) },
    has: ['audio'],
    tells: true,
  },
  { name: 'nothing allowed', fake: { refuse: () => 'NotAllowedError' }, has: undefined, tells: true },
])('goes on with what there is: $name', async ({ fake, has, tells }) => {
  fakeDevices(fake)
  const settings = await open()
  expect(settings.has()).toEqual(has)
  expect([toasts.length > 0, settings.opens_settings()]).toEqual([tells, tells])
})

test('a page without encryption says which address to open', async () => {
  fakeDevices()
  // The message also depends on window.isSecureContext: were it true here, the text would be
  // browser_not_supported.
  Object.defineProperty(navigator, 'mediaDevices', { configurable: true, value: undefined })
  const { view } = await open()
  expect(view.find('.u-errorMsg').text()).toBe('capture_needs_https')
  expect(view.find('[role=status]').exists()).toBe(false)
})

test('a size that the camera refuses gives way to the one before, although the sound works', async () => {
  const { asked } = fakeDevices({
    // A request for sound alone has no width and counts as 0, so it succeeds while 3840 is
    // refused.
    refuse: ({ width = 0 }) => (width > 2000 ? 'OverconstrainedError' : undefined),
  })
  const { has, size } = await open()
  await size('high').setValue(true)
  await settle()
  // Takes the entries out as well, so that later checks see new requests only.
  expect(asked.splice(0)).toEqual(['camera 1280 + microphone', 'camera 1920 + microphone'])

  await size('very_high').setValue(true)
  await settle()
  // For 3840 there are three attempts: both together, the camera, the microphone. The last one
  // gives a stream, but the camera's failure comes with it, and so the view returns to 1920.
  expect(asked.at(-1)).toBe('camera 1920 + microphone')
  expect(has()).toEqual(['video', 'audio'])
  expect([toasts.length, size('very_high').element.disabled, size('high').element.checked]).toEqual([
    1,
    true,
    true,
  ])
})

test('a size of one’s own is asked for once the typing rests', async () => {
  const { asked } = fakeDevices()
  const { view, size } = await open()
  await size('custom_f').setValue(true)
  await settle()
  // Forgets the requests made by opening the view and by switching to the custom size.
  asked.length = 0
  const [width] = view.findAll('input[type=text]')
  // No faked time passes between the entries, and each one starts the 700 ms afresh, so 8 and 80
  // never reach the camera.
  for (const typed of ['8', '80', '800']) await width!.setValue(typed)
  await settle()
  expect(asked).toEqual(['camera 800 + microphone'])
})

test('the view opened last has the camera, and the one behind gets it back', async () => {
  const { live } = fakeDevices()
  const behind = await open()
  const front = await open()
  // Two live tracks, not four: the view behind has stopped its own before the front one uses the
  // camera.
  expect([behind.has(), front.has(), live.length]).toEqual([undefined, ['video', 'audio'], 2])
  front.view.unmount()
  await settle()
  expect([behind.has(), live.length]).toEqual([['video', 'audio'], 2])
  behind.view.unmount()
})

test('a screen is offered where it can be had, and asked for only by a click', async () => {
  const selected = { video_input_device: { deviceId: 'screen_capture', kind: 'videoinput' } }
  // The screen is already the remembered choice, which makes opening the view the risky moment: it
  // must not bring up the browser's list by itself.
  localStorage.setItem('selected_devices', JSON.stringify(selected))
  const { media_devices } = fakeDevices()
  const cameras = ({ view }: Awaited<ReturnType<typeof open>>) => view.find('select').findAll('option').length
  expect(cameras(await open())).toBe(1)

  const getDisplayMedia = vi.fn(() => Promise.reject(new DOMException('', 'NotAllowedError')))
  // This is the very object behind navigator.mediaDevices, so the next view that opens finds the
  // new method and offers a second option.
  media_devices.getDisplayMedia = getDisplayMedia
  const settings = await open()
  expect([cameras(settings), getDisplayMedia.mock.calls.length]).toEqual([2, 0])
  await settings.view.find('select').setValue('1')
  await settle()
  // The refused screen costs only the picture; the microphone is asked separately and its track
  // remains.
  expect([getDisplayMedia.mock.calls.length, settings.has()]).toEqual([1, ['audio']])
  await settings.view.get('button').trigger('click')
  await settle()
  // Pressing the button asks for the screen again instead of falling back to the camera.
  expect([getDisplayMedia.mock.calls.length, settings.view.find('select').element.value]).toEqual([2, '1'])
})

test('another camera takes the place of one that was unplugged', async () => {
  const { asked, live } = fakeDevices()
  const { has } = await open()
  // The event makes the view start over. The fake still lists a camera, so the second request gets
  // a fresh track.
  live.find(({ kind }) => kind === 'video')!.unplug()
  await settle()
  expect([asked.length, has()]).toEqual([2, ['video', 'audio']])
})

test.each([
  { lost: 'microphone', kind: 'audio', needed: 'video' },
  { lost: 'camera', kind: 'video', needed: 'audio' },
])('a $lost that a recording doesn’t need is missed only after it', async ({ kind, needed }) => {
  // Kept in a variable because the fake reads this same array again later: removing an entry below
  // makes the device vanish from requests and from the list.
  const devices: MediaDeviceKind[] = ['videoinput', 'audioinput']
  const { asked, live } = fakeDevices({ devices })
  const { view, has } = await open()
  await view.setProps({ kinds_in_use: [needed] })
  devices.splice(devices.indexOf(`${kind}input` as MediaDeviceKind), 1)
  live.find((track) => track.kind === kind)!.unplug()
  await settle()
  // Still the one request from the beginning: asking again would have stopped the track that the
  // recording needs.
  expect([asked.length, live.map((track) => track.kind)]).toEqual([1, [needed]])

  // The end of the recording is what triggers the search now, as the lost track's event has long
  // passed.
  await view.setProps({ kinds_in_use: undefined })
  await settle()
  expect([has(), view.findAll('select').length]).toEqual([[needed], 1])
})
