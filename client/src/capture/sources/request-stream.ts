import { SCREEN, type Device } from './devices.ts'

export interface Wanted {
  video: MediaTrackConstraints | false
  audio: MediaTrackConstraints | false
  /** A screen comes by a request of its own. */
  screen?: Device
}

export interface Answer {
  stream?: MediaStream
  /** Why the picture is missing, although the sound may be there. */
  camera_failure?: unknown
}

/**
 * Asks for camera and microphone together: on iPads, a second request silences the first. When only one of the two is
 * there, free and allowed, that one comes alone.
 */
export async function requestStream({ video, audio, screen }: Wanted): Promise<Answer> {
  if (screen) return requestScreen({ video, audio, screen })
  const { mediaDevices } = navigator
  const attempts = video && audio ? [{ video, audio }, { video }, { audio }] : [{ video, audio }]
  let camera_failure: unknown
  for (const attempt of attempts) {
    try {
      const stream = await mediaDevices.getUserMedia(attempt)
      return attempt.video || !video ? { stream } : { stream, camera_failure }
    } catch (error) {
      if (attempt.video || !video) camera_failure = error
    }
  }
  return { camera_failure }
}

/** Whoever closes the browser's list of screens without a choice has changed their mind: the sound goes on alone. */
async function requestScreen({ video, audio, screen }: Wanted): Promise<Answer> {
  const { mediaDevices } = navigator
  const picture =
    screen?.deviceId === SCREEN
      ? mediaDevices.getDisplayMedia({ video: video || true })
      : mediaDevices.getUserMedia({ video })
  const [shown, heard] = await Promise.allSettled([picture, audio && mediaDevices.getUserMedia({ audio })])
  const tracks = [shown, heard].flatMap((half) =>
    half.status === 'fulfilled' && half.value ? half.value.getTracks() : [],
  )
  if (tracks.length > 0) return { stream: new MediaStream(tracks) }
  return { camera_failure: shown.status === 'rejected' ? shown.reason : undefined }
}
