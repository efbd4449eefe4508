import { wait } from '@/core/values/wait.ts'
import { writeDuration } from './webm-duration.ts'

export type RecordedKind = 'video' | 'audio'

/**
 * The first that the browser can write. The server makes of an MP4 what plays everywhere, also on old iPads, which know
 * no WebM. Only `avc3` goes on when the tablet is turned: `avc1` notes the size once. A bare MP4 comes last: some
 * browsers put into it what only they play.
 */
const formats: Record<RecordedKind, string[]> = {
  video: [
    'video/mp4;codecs=avc3.42E01E,mp4a.40.2',
    'video/mp4;codecs=avc1.42E01E,mp4a.40.2',
    'video/webm;codecs=vp8,opus',
    'video/mp4',
  ],
  audio: ['audio/mp4;codecs=mp4a.40.2', 'audio/webm;codecs=opus', 'audio/mp4'],
}

/** Browsers put pieces aside as they come, so that the page's memory doesn't grow with the recording. */
const PIECE_MS = 1000

/** A slow tablet writes its first picture long after it was filmed, and whoever stops it before gets nothing. */
const LONGEST_BEGINNING = 10_000

/** Records tracks until it is stopped, or until one of them ends: a camera may be unplugged. */
export function startRecorder(kind: RecordedKind, shown: MediaStreamTrack[]) {
  // The others end with their view, perhaps too early.
  const tracks = shown.map((track) => track.clone())
  try {
    return record(kind, tracks)
  } catch (error) {
    for (const track of tracks) track.stop()
    throw error
  }
}

function record(kind: RecordedKind, tracks: MediaStreamTrack[]) {
  const recorder = new MediaRecorder(new MediaStream(tracks), {
    mimeType: formats[kind].find((type) => MediaRecorder.isTypeSupported(type)),
    ...(kind === 'video' && { videoBitsPerSecond: 4_112_000 }),
  })
  const pieces: Blob[] = []
  recorder.ondataavailable = ({ data }) => pieces.push(data)

  // Counted from the call: its event may come long after the first picture.
  const began_at = performance.now()
  let paused_at: number | undefined
  let ended_at: number | undefined
  let pauses = 0
  const elapsed = () => (ended_at ?? paused_at ?? performance.now()) - began_at - pauses

  const has_begun = new Promise<void>((resolve) => (recorder.onstart = () => resolve()))
  /** The film or sound; nothing when no picture and no sound came. */
  const recorded = new Promise<void>((resolve) => (recorder.onstop = () => resolve())).then(async () => {
    end()
    const file = new Blob(pieces, { type: recorder.mimeType.replace(/;.*/, '') })
    return file.size ? writeDuration(file, Math.max(1, Math.round(elapsed()))) : undefined
  })
  recorder.start(PIECE_MS)
  for (const track of tracks) track.addEventListener('ended', stop)

  function end() {
    ended_at ??= paused_at ?? performance.now()
    for (const track of tracks) {
      track.removeEventListener('ended', stop)
      track.stop()
    }
  }

  async function stop() {
    await Promise.race([has_begun, wait(LONGEST_BEGINNING)])
    if (recorder.state === 'inactive') return
    recorder.stop()
    end()
  }

  return {
    has_begun,
    recorded,
    /** Milliseconds that have been recorded. */
    elapsed,
    stop,
    pause() {
      paused_at = performance.now()
      recorder.pause()
    },
    resume() {
      pauses += performance.now() - (paused_at ?? performance.now())
      paused_at = undefined
      recorder.resume()
    },
  }
}

export type Recorder = ReturnType<typeof startRecorder>
