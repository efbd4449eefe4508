import { t } from '@/core/i18n/index.ts'

/** Something that the page can record from or play on. */
export interface Device {
  label: string
  kind: MediaDeviceKind
  deviceId: string
  /** `environment` for a camera on the back of a device, `user` for one on its front. */
  facingMode?: string
  /** Windows and screens as the desktop program names them. */
  chromeMediaSource?: 'desktop'
}

export interface Selection {
  video_input_device?: Device
  audio_input_device?: Device
  audio_output_device?: Device
}

export const SCREEN = 'screen_capture'

/** Screens are shown only to whoever asks for it with a click. */
export const isScreen = (device?: Device) =>
  device?.deviceId === SCREEN || device?.chromeMediaSource === 'desktop'

const pictograph = '\u{1F5A5}\u{FE0F}'

/** Cameras, microphones and loudspeakers, then whatever else can be filmed. */
export async function listDevices(): Promise<Device[]> {
  const found = await navigator.mediaDevices.enumerateDevices()
  const devices = found.map((device): Device => {
    const { label, kind, deviceId } = device
    const { facingMode } = (device as InputDeviceInfo).getCapabilities?.() ?? {}
    return { label: label || `Unknown ${kind}`, kind, deviceId, facingMode: facingMode?.[0] }
  })
  const screen: Device = {
    label: `${pictograph} ${t('screen_capture')}`,
    kind: 'videoinput',
    deviceId: SCREEN,
  }
  const can_share_screen = 'getDisplayMedia' in navigator.mediaDevices
  return [...devices, ...(await listDesktopSources()), ...(can_share_screen ? [screen] : [])]
}

async function listDesktopSources(): Promise<Device[]> {
  try {
    const sources = await window.desktopAPI?.desktopCapturer?.({ types: ['window', 'screen'] })
    return (sources ?? []).map(({ id, name }) => ({
      label: `${pictograph} ${name}`,
      kind: 'videoinput',
      deviceId: id,
      chromeMediaSource: 'desktop',
    }))
  } catch (error) {
    console.warn('The windows could not be listed', error)
    return []
  }
}

/**
 * What to record from: the devices that were chosen before, else those that the browser gave, else the camera on the
 * back.
 */
export function chooseDevices(
  devices: Device[],
  stored: Selection,
  { stream, can_be_screen }: { stream?: MediaStream; can_be_screen?: boolean } = {},
): Selection {
  const choose = (member: keyof Selection, kind: MediaDeviceKind, track?: MediaStreamTrack) => {
    const offered = devices.filter((device) => device.kind === kind && (can_be_screen || !isScreen(device)))
    const named = (deviceId?: string) => offered.find((device) => deviceId && device.deviceId === deviceId)
    return (
      named(stored[member]?.deviceId) ??
      named(track?.getSettings().deviceId) ??
      offered.find(({ facingMode }) => facingMode === 'environment') ??
      offered[0]
    )
  }
  return {
    video_input_device: choose('video_input_device', 'videoinput', stream?.getVideoTracks()[0]),
    audio_input_device: choose('audio_input_device', 'audioinput', stream?.getAudioTracks()[0]),
    audio_output_device: choose('audio_output_device', 'audiooutput'),
  }
}

const KEY = 'selected_devices'

export function readSelection(): Selection {
  try {
    return JSON.parse(localStorage.getItem(KEY) ?? '{}') ?? {}
  } catch {
    localStorage.removeItem(KEY)
    return {}
  }
}

export const storeSelection = (selection: Selection) => localStorage.setItem(KEY, JSON.stringify(selection))
