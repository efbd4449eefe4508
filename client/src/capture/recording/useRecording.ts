import { computed, onBeforeUnmount, ref, shallowRef } from 'vue'
import type { ContentPath } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { hub } from '@/core/hub.ts'
import { t } from '@/core/i18n/index.ts'
import { keepPage } from '@/core/page/hold-page.ts'
import { in_hand } from '@/core/page/in-hand.ts'
import { useWakeLock } from '@/core/page/wake-lock.ts'
import { toast } from '@/core/telling/toasts.ts'
import { wait } from '@/core/values/wait.ts'
import { startRecorder, type RecordedKind, type Recorder } from './recorder.ts'

const TICK = 100
const LONGEST_START = 1000

/** Films and sounds of a capture view. Whatever ends one, `keep` gets it: a view that closes loses nothing. */
export function useRecording({
  keep,
  takePreview,
}: {
  keep: (recorded: { file: Blob; kind: RecordedKind; preview?: string; by: ContentPath }) => void
  /** A picture of a sound, as it looks at its end. */
  takePreview: () => string | undefined
}) {
  /** The kinds of the tracks that are being recorded. */
  const recorded_kinds = shallowRef<string[]>()
  const is_recording = computed(() => recorded_kinds.value !== undefined)
  /** From the press until the first piece, and from the stop until the file is whole. */
  const is_busy = ref(false)
  const is_paused = ref(false)
  const seconds = ref(0)
  let recorder: Recorder | undefined
  let preview: string | undefined

  useWakeLock(() => is_recording.value)

  async function start(kind: RecordedKind, tracks: MediaStreamTrack[]) {
    if (recorder) return
    is_paused.value = false
    seconds.value = 0
    try {
      recorder = startRecorder(kind, tracks)
    } catch (error) {
      toast.error(`${t('failed_to_start_recording')}\n${(error as Error).message}`)
      return
    }
    const release = keepPage()
    in_hand.value++
    const current = recorder
    // the film may outlast their login
    const by = api.tokenpath.token_path
    const counter = setInterval(() => (seconds.value = Math.floor(current.elapsed() / TICK) / 10), TICK)
    // A finger that taps twice doesn't end it at once.
    is_busy.value = true
    Promise.race([current.has_begun, wait(LONGEST_START)]).then(() => (is_busy.value = false))
    recorded_kinds.value = tracks.map((track) => track.kind)
    hub.emit('capture.isRecording', kind)

    const file = await current.recorded
    if (kind === 'audio') preview ??= takePreview()
    clearInterval(counter)
    recorder = undefined
    recorded_kinds.value = undefined
    is_paused.value = is_busy.value = false
    hub.emit('capture.isRecordingStopped')
    if (file) keep({ file, kind, preview, by })
    else toast.error(t('nothing_was_recorded'))
    release()
    in_hand.value--
    preview = undefined
  }

  function stop() {
    if (!recorder) return
    is_busy.value = true
    preview ??= takePreview()
    recorder.stop()
  }

  function togglePause() {
    is_paused.value = !is_paused.value
    if (is_paused.value) recorder?.pause()
    else recorder?.resume()
  }

  onBeforeUnmount(stop)

  return { recorded_kinds, is_recording, is_busy, is_paused, seconds, start, stop, togglePause }
}
