import { SCREEN, type Device } from './devices.ts'

export interface Wanted {
  video: MediaTrackConstraints | false
  audio: MediaTrackConstraints | false
  /** A screen comes by a request of its own. */
  screen?: Device
}

export interface Answer {
  stream: MediaStream
  /** Why the picture is missing, although the sound is there. */
  camera_failure?: unknown
}

/**
 * Asks for camera and microphone together: on iPads, a second request silences the first. When only one of the two is
 * there, free and allowed, that one comes alone.
 */
export async function requestStream({ video, audio, screen }: Wanted): Promise<Answer> {
  const { mediaDevices } = navigator
  if (!video && !audio) throw new DOMException('', 'NotFoundError')
  if (screen) return requestScreen({ video, audio, screen })
  try {
    return { stream: await mediaDevices.getUserMedia({ video, audio }) }
  } catch (error) {
    if (!video || !audio) throw error
  }
  try {
    return { stream: await mediaDevices.getUserMedia({ video }) }
  } catch (camera_failure) {
    const stream = await mediaDevices.getUserMedia({ audio }).catch(() => {
      throw camera_failure
    })
    return { stream, camera_failure }
  }
}

/** Whoever closes the browser's list of screens without a choice has changed their mind: the sound goes on alone. */
async function requestScreen({ video, audio, screen }: Wanted): Promise<Answer> {
  const { mediaDevices } = navigator
  const picture =
    screen?.deviceId === SCREEN
      ? mediaDevices.getDisplayMedia({ video: video || true })
      : mediaDevices.getUserMedia({ video })
  const halves = await Promise.allSettled([picture, audio && mediaDevices.getUserMedia({ audio })])
  const tracks = halves.flatMap((half) =>
    half.status === 'fulfilled' && half.value ? half.value.getTracks() : [],
  )
  if (tracks.length === 0) throw halves.find((half) => half.status === 'rejected')!.reason
  return { stream: new MediaStream(tracks) }
}
