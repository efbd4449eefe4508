/*
 * Turns the chosen devices, size and options into what a stream is requested with. A first request
 * only states wishes, so it still succeeds when last time's camera is gone; a later one names
 * devices and size exactly and fails if they can't be had. Screens take their own branches, which
 * carry the device along as `screen`.
 */
import { isScreen, SCREEN, type Device, type Selection } from './devices.ts'
import type { Wanted } from './request-stream.ts'
import { MEDIUM, type Resolution } from './resolutions.ts'

export type CaptureOption = 'echoCancellation' | 'noiseSuppression' | 'cursor'
export type CaptureOptions = Record<CaptureOption, { supported: boolean; enabled: boolean }>

const soundConstraints = ({ echoCancellation, noiseSuppression }: CaptureOptions): MediaTrackConstraints => ({
  echoCancellation: echoCancellation.enabled,
  noiseSuppression: noiseSuppression.enabled,
})

/** For a first request: whatever comes closest to what was used last time. */
export function looseConstraints(
  { video_input_device: camera, audio_input_device: microphone }: Selection,
  options: CaptureOptions,
): Wanted {
  // A remembered screen doesn't count here; the camera on the back is wished for instead.
  const is_known = camera?.deviceId && !isScreen(camera)
  const which = is_known ? { deviceId: { ideal: camera.deviceId } } : { facingMode: { ideal: 'environment' } }
  return {
    video: { ...which, width: { ideal: MEDIUM.width }, height: { ideal: MEDIUM.height } },
    audio: {
      ...soundConstraints(options),
      ...(microphone?.deviceId && { deviceId: { ideal: microphone.deviceId } }),
    },
  }
}

export function createConstraintsFromSelected(
  { video_input_device: camera, audio_input_device: microphone }: Selection,
  { width, height }: Resolution,
  options: CaptureOptions,
): Wanted {
  // `false` asks for no sound at all, whereas an empty object would ask for any microphone.
  const audio = microphone ? { ...soundConstraints(options), ...exactly(microphone) } : false
  if (!camera) return { video: false, audio }
  // Must come before the camera's case below: a window's id belongs into the `mandatory` form, not
  // into `exact`.
  if (camera.chromeMediaSource) return { video: desktopConstraints(camera), audio, screen: camera }
  if (camera.deviceId === SCREEN) {
    const { supported, enabled } = options.cursor
    return { video: supported ? cursorConstraint(enabled) : {}, audio, screen: camera }
  }
  // With a width or height of 0 or none, the size is left to the browser.
  const size = width && height ? { width: { exact: width }, height: { exact: height } } : {}
  return { video: { ...exactly(camera), ...size }, audio }
}

/**
 * A device without an id adds nothing, so the browser may pick one.
 */
const exactly = ({ deviceId }: Device) => (deviceId ? { deviceId: { exact: deviceId } } : {})

/**
 * The cast is needed since the type doesn't list `cursor`.
 */
const cursorConstraint = (is_shown: boolean) =>
  ({ cursor: is_shown ? 'always' : 'never' }) as MediaTrackConstraints

/** The desktop program's own way to name a window or screen. */
const desktopConstraints = ({ deviceId }: Device) =>
  ({
    mandatory: { chromeMediaSource: 'desktop', chromeMediaSourceId: deviceId },
  }) as unknown as MediaTrackConstraints
