import { useTimeoutFn } from '@vueuse/core'
import { reactive, ref, shallowRef, watch } from 'vue'
import { t } from '@/core/i18n/index.ts'
import { toast } from '@/core/telling/toasts.ts'
import { wait } from '@/core/values/wait.ts'
import { useCameraTurn } from './camera-turn.ts'
import { createConstraintsFromSelected, looseConstraints, type CaptureOptions } from './constraints.ts'
import {
  chooseDevices,
  isScreen,
  listDevices,
  readSelection,
  storeSelection,
  type Device,
  type Selection,
} from './devices.ts'
import { reasonOf, whatIsMissing, withLineBreaks } from './failures.ts'
import { requestStream } from './request-stream.ts'
import { hasSize, isCustom, MEDIUM, predefined_resolutions, type Resolution } from './resolutions.ts'

/** Some devices need a moment before they can be had again. */
const PAUSE = 200
const TYPING_RESTS = 700

/**
 * Owns the live stream of a capture view: asks for it, renews it when another source or size is chosen, and ends it
 * with the view. What was chosen is remembered on the device.
 */
export function useStream({
  kinds_in_use,
  setStream,
  show,
}: {
  /** The kinds of tracks that a recording needs; nothing while there is none. */
  kinds_in_use: () => string[] | undefined
  setStream: (stream?: MediaStream) => void
  /** Another source or size has to be chosen. */
  show: () => void
}) {
  const connected_devices = shallowRef<Device[]>([])
  const selected_devices = shallowRef<Selection>({})
  const custom_camera_resolution = reactive<Resolution>({ label: 'custom_f', width: 1280, height: 720 })
  const desired_camera_resolution = shallowRef<Resolution>(MEDIUM)
  const unavailable_camera_resolutions = ref<Resolution['label'][]>([])
  const options = reactive<CaptureOptions>({
    echoCancellation: { supported: false, enabled: false },
    noiseSuppression: { supported: false, enabled: false },
    cursor: { supported: false, enabled: false },
  })
  const is_loading = ref(true)
  /** Why there is no picture, in words. */
  const failure = ref<string>()

  let local_stream: MediaStream | undefined
  let last_working_resolution: Resolution | undefined
  let latest_request = 0
  const typing = useTimeoutFn(() => setCameraStreamFromDefaults(), TYPING_RESTS, { immediate: false })

  /** Starts a request; only the latest one may act. */
  function begin() {
    const request = ++latest_request
    is_loading.value = true
    typing.stop()
    return () => request !== latest_request
  }

  function holdStream(stream?: MediaStream) {
    if (!stream) return
    local_stream = stream
    for (const track of stream.getTracks()) track.addEventListener('ended', replaceLost)
    setStream(stream)
  }

  /** Looks for another camera or microphone, but never interrupts a recording that goes on without the lost one. */
  function replaceLost() {
    const needed = kinds_in_use()
    const is_missed = local_stream
      ?.getTracks()
      .some(({ readyState, kind }) => readyState === 'ended' && (!needed || needed.includes(kind)))
    if (is_missed) initializeCaptureSettings()
  }
  watch(kinds_in_use, replaceLost)

  function endStream() {
    stopTracks(local_stream)
    local_stream = undefined
    setStream()
  }

  async function releaseDevices() {
    if (!local_stream) return
    endStream()
    await wait(PAUSE)
  }

  /** Asks for what was used last time, or for whatever there is; what it gives says what else can be chosen. */
  async function initializeCaptureSettings() {
    const missing = whatIsMissing()
    if (missing) {
      failure.value = t(missing)
      is_loading.value = false
      return
    }
    const isStale = begin()
    await releaseDevices()
    if (isStale()) return
    unavailable_camera_resolutions.value = []
    last_working_resolution = undefined
    desired_camera_resolution.value = MEDIUM
    switchOptionsOn()

    const stored = readSelection()
    const { stream, camera_failure } = await requestStream(looseConstraints(stored, options))
    if (isStale()) return stopTracks(stream)
    holdStream(stream)

    await refreshDevices()
    if (isStale()) return
    selected_devices.value = chooseDevices(connected_devices.value, stored, { stream })
    takeNoteOfSize(stream)
    settle(camera_failure)
    // Whoever has no camera at all may still want to record sounds.
    if (camera_failure && connected_devices.value.some(isCamera)) {
      toast.error(`${t('couldnt_load_getusermedia')}\n${failure.value}`)
      show()
    } else if (stream && !fitsSelection(stream)) await setCameraStreamFromDefaults()
  }

  async function refreshDevices() {
    try {
      connected_devices.value = await listDevices()
    } catch (error) {
      toast.error(`${t('failed_listing_devices')}\n${reasonOf(error)}`)
    }
  }

  /** Begins anew at somebody's press, after which browsers may be asked for the chosen screen again, too. */
  async function reload() {
    const before = selected_devices.value
    if (!isScreen(before.video_input_device)) return initializeCaptureSettings()
    await refreshDevices()
    selected_devices.value = chooseDevices(connected_devices.value, before, { can_be_screen: true })
    await setCameraStreamFromDefaults()
  }

  /** One request for what is chosen now. A size that the camera refuses gives way to the last one that worked. */
  async function setCameraStreamFromDefaults() {
    const isStale = begin()
    const resolution = desired_camera_resolution.value
    await releaseDevices()
    if (isStale()) return
    const { stream, camera_failure } = await requestStream(
      createConstraintsFromSelected(selected_devices.value, resolution, options),
    )
    if (isStale()) return stopTracks(stream)
    holdStream(stream)
    settle(camera_failure)
    if (!camera_failure) {
      last_working_resolution = { ...resolution }
      return
    }

    show()
    toast.error(
      `${withLineBreaks(t('failed_to_start_streams_change_source_or_res'))}\n${reasonOf(camera_failure)}`,
    )
    if (isCustom(resolution) || !last_working_resolution) return
    unavailable_camera_resolutions.value.push(resolution.label)
    const before = last_working_resolution
    last_working_resolution = undefined
    await chooseResolution(before)
  }

  function settle(camera_failure: unknown) {
    failure.value = camera_failure ? reasonOf(camera_failure) : undefined
    is_loading.value = false
  }

  function switchOptionsOn() {
    const supported = navigator.mediaDevices.getSupportedConstraints() as Record<string, boolean | undefined>
    for (const [name, option] of Object.entries(options)) {
      option.supported = supported[name] === true
      if (option.supported) option.enabled = true
    }
  }

  /** A camera that has no medium size gives another one; that is then the chosen one. */
  function takeNoteOfSize(stream?: MediaStream) {
    const settings = stream?.getVideoTracks()[0]?.getSettings()
    if (!settings?.width || !settings.height) return
    const preset = predefined_resolutions.find((resolution) => hasSize(settings, resolution))
    const { width, height } = settings
    desired_camera_resolution.value = preset ?? Object.assign(custom_camera_resolution, { width, height })
    last_working_resolution = { ...desired_camera_resolution.value }
  }

  function fitsSelection(stream: MediaStream) {
    const { video_input_device: camera, audio_input_device: microphone } = selected_devices.value
    return stream.getTracks().every((track) => {
      const { deviceId } = track.getSettings()
      const chosen = track.kind === 'video' ? camera : microphone
      return !deviceId || !chosen?.deviceId || chosen.deviceId === deviceId
    })
  }

  async function chooseDevice(member: keyof Selection, device?: Device) {
    selected_devices.value = { ...selected_devices.value, [member]: device }
    storeSelection(selected_devices.value)
    if (member === 'audio_output_device') return
    if (member === 'video_input_device') {
      unavailable_camera_resolutions.value = []
      last_working_resolution = undefined
    }
    await setCameraStreamFromDefaults()
  }

  async function chooseResolution(resolution: Resolution) {
    const { width, height } = resolution
    desired_camera_resolution.value = isCustom(resolution)
      ? Object.assign(custom_camera_resolution, { width, height })
      : resolution
    await setCameraStreamFromDefaults()
  }

  /** Asks the camera only once the typing rests. */
  function changeCustomSize(size: Partial<Resolution>) {
    Object.assign(custom_camera_resolution, size)
    typing.start()
  }

  const has_turn = useCameraTurn()
  watch(
    has_turn,
    (is_ours) => {
      const camera = selected_devices.value.video_input_device
      if (!is_ours) {
        begin()
        endStream()
      } else if (camera && !isScreen(camera)) setCameraStreamFromDefaults()
      else initializeCaptureSettings()
    },
    // The other view asks in the same moment.
    { flush: 'sync' },
  )

  return {
    connected_devices,
    selected_devices,
    custom_camera_resolution,
    desired_camera_resolution,
    unavailable_camera_resolutions,
    options,
    is_loading,
    failure,
    reload,
    chooseDevice,
    chooseResolution,
    changeCustomSize,
  }
}

const isCamera = (device: Device) => device.kind === 'videoinput' && !isScreen(device)

function stopTracks(stream?: MediaStream) {
  for (const track of stream?.getTracks() ?? []) track.stop()
}
