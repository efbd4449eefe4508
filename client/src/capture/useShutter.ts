import { computed, ref, watch, type Ref } from 'vue'
import { onHub } from '@/core/hub.ts'
import type { CapturedItem } from './keeping/captured-item.ts'
import { isDrawing, type CaptureMode } from './modes.ts'
import { useRecording } from './recording/useRecording.ts'
import { useSelfTimer } from './screen/useSelfTimer.ts'
import { useTimelapse } from './stopmotion/useTimelapse.ts'

/** Where the camera's picture and sound come from. */
interface Stage {
  takePicture: () => Promise<Blob>
  /** The tracks of what is shown, and what has to be done when their film is over. */
  startFilm: () => { tracks: MediaStreamTrack[]; end: () => void }
  takeDrawing: () => Blob | undefined
  has_picture?: boolean
  has_drawing?: boolean
  takeWave: () => string | undefined
}

/** What the camera's button does: in each mode something else, at once, after a countdown, or again and again. */
export function useShutter({
  mode,
  stage,
  stream,
  can_capture,
  keep,
  addToAnimation,
}: {
  mode: Ref<CaptureMode>
  stage: Ref<Stage | null>
  stream: Ref<MediaStream | undefined>
  /** There is something to capture from, and nothing else to decide about. */
  can_capture: () => boolean
  keep: (item: CapturedItem) => void
  /** Answers whether there is an animation that has it. */
  addToAnimation: (picture: Promise<Blob>) => Promise<boolean>
}) {
  const enable_audio_recording_in_video = ref(true)
  const { recorded_kinds, is_recording, is_busy, is_paused, seconds, ...recording } = useRecording({
    keep: ({ file, kind, ...recorded }) => keep({ mode: kind, type: kind, rawData: file, ...recorded }),
    takePreview: () => stage.value?.takeWave(),
  })
  // Another dialog may have taken the camera.
  watch(stream, recording.stop)
  const { timer, remaining, is_counting_down, press, cancel } = useSelfTimer(capture)
  const { timelapse, until_next_picture, is_lapsing, ...lapse } = useTimelapse(takeForAnimation)
  // Whoever goes Back has left the animation, too.
  watch(mode, lapse.stop)

  /** A film, a sound or a time-lapse; the camera's button ends it. */
  const is_running = computed(() => is_recording.value || is_lapsing.value)
  /** The kinds of tracks that it needs without a break. */
  const kinds_in_use = computed(() => (is_lapsing.value ? ['video'] : recorded_kinds.value))
  const is_taking_picture = ref(false)
  /** The button would do nothing at this moment. */
  const is_disabled = computed(() => {
    if (is_running.value) return is_busy.value
    if (!can_capture() || is_taking_picture.value) return true
    if (mode.value === 'audio') return false
    return !(isDrawing(mode.value) ? stage.value?.has_drawing : stage.value?.has_picture)
  })

  function capture() {
    if (is_disabled.value) return
    if (mode.value === 'photo') takePhoto()
    else if (mode.value === 'video' || mode.value === 'audio') record(mode.value)
    else if (mode.value === 'stopmotion') {
      takeForAnimation()
      if (timelapse.enabled) lapse.start()
    } else {
      const rawData = stage.value?.takeDrawing()
      if (rawData) keep({ mode: mode.value, type: 'svg', rawData })
    }
  }

  async function takePhoto() {
    is_taking_picture.value = true
    try {
      keep({ mode: 'photo', type: 'image', rawData: await stage.value!.takePicture() })
    } catch (error) {
      console.warn('There was no picture to take', error)
    }
    is_taking_picture.value = false
  }

  async function record(kind: 'video' | 'audio') {
    const film = kind === 'video' ? stage.value!.startFilm() : undefined
    const with_sound = kind === 'audio' || enable_audio_recording_in_video.value
    const sounds = with_sound ? stream.value!.getAudioTracks() : []
    await recording.start(kind, [...(film?.tracks ?? []), ...sounds])
    film?.end()
  }

  async function takeForAnimation() {
    is_taking_picture.value = true
    // A time-lapse without an animation would go on and keep nothing.
    if (!(await addToAnimation(stage.value!.takePicture()))) lapse.stop()
    is_taking_picture.value = false
  }

  function stop() {
    lapse.stop()
    recording.stop()
  }
  onHub('capture.stopRecording', stop)

  const timers = { delay: timer, timelapse }
  function setTimer(name: keyof typeof timers, change: { enabled: boolean; seconds?: number }) {
    Object.assign(timers[name], change)
    if (!change.enabled) (name === 'delay' ? cancel : lapse.stop)()
  }

  return {
    enable_audio_recording_in_video,
    is_recording,
    is_paused,
    /** That have been recorded. */
    seconds,
    togglePause: recording.togglePause,
    /** Seconds until the capture. */
    remaining,
    is_counting_down,
    until_next_picture,
    endTimelapse: lapse.stop,
    is_running,
    kinds_in_use,
    is_taking_picture,
    is_disabled,
    press: () => (is_running.value ? stop() : press()),
    stop,
    timers,
    setTimer,
  }
}
