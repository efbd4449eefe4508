/** For tests: the cameras and microphones of a browser. */
export function fakeDevices({
  devices = ['videoinput', 'audioinput'],
  refuse = () => undefined,
}: {
  devices?: MediaDeviceKind[]
  /** The name of the failure that a request meets. */
  refuse?: (wanted: { video: boolean; audio: boolean; width?: number }) => string | undefined
} = {}) {
  const asked: string[] = []
  // Tracks enter as they are made, clones included, and leave when stopped, so an empty list means
  // that everything was let go.
  const live: FakeTrack[] = []

  class FakeTrack extends EventTarget {
    readyState = 'live'
    kind: string
    settings: MediaTrackSettings
    constructor(kind: string, settings: MediaTrackSettings) {
      super()
      this.kind = kind
      this.settings = settings
      live.push(this)
    }
    getSettings = () => this.settings
    clone = () => new FakeTrack(this.kind, this.settings)
    /**
     * Fires no event, as in browsers; only unplug tells the listeners. A second call finds the
     * track gone from the list.
     */
    stop() {
      this.readyState = 'ended'
      if (live.includes(this)) live.splice(live.indexOf(this), 1)
    }
    unplug() {
      this.stop()
      this.dispatchEvent(new Event('ended'))
    }
  }

  // A bare number isn't read: a width of { ideal: 1280 } gives 1280, plain 1280 gives undefined.
  const sizeOf = (side?: ConstrainULong) =>
    typeof side === 'object' ? (side.exact ?? side.ideal) : undefined
  const streamOf = (tracks: FakeTrack[]) => ({
    getTracks: () => tracks,
    getVideoTracks: () => tracks.filter(({ kind }) => kind === 'video'),
    getAudioTracks: () => tracks.filter(({ kind }) => kind === 'audio'),
  })

  async function getUserMedia({ video, audio }: MediaStreamConstraints) {
    const { width, height } = (video || {}) as MediaTrackConstraints
    const size = { width: sizeOf(width), height: sizeOf(height) }
    // Noted before any refusal, so failed attempts count too. A kind that isn't wanted drops out
    // of the text.
    asked.push([video && `camera ${size.width}`, audio && 'microphone'].filter(Boolean).join(' + '))
    // Reads the caller's own array at each request, so a test can take a device away later by
    // changing that array.
    const lacks = (kind: MediaDeviceKind, wanted: unknown) => wanted && !devices.includes(kind)
    const is_missing = lacks('videoinput', video) || lacks('audioinput', audio)
    const name = refuse({ video: !!video, audio: !!audio, width: size.width })
    // A name from refuse wins over NotFoundError, also when the device is missing.
    if (is_missing || name) throw new DOMException('refused', name ?? 'NotFoundError')
    return streamOf([
      ...(video ? [new FakeTrack('video', { deviceId: 'videoinput', ...size })] : []),
      ...(audio ? [new FakeTrack('audio', { deviceId: 'audioinput' })] : []),
    ])
  }

  const media_devices: Partial<Record<keyof MediaDevices, unknown>> = {
    getUserMedia,
    getSupportedConstraints: () => ({ echoCancellation: true }),
    enumerateDevices: async () => devices.map((kind) => ({ kind, deviceId: kind, label: kind })),
  }
  Object.assign(globalThis, {
    // An arrow function couldn't be called with new; this one returns an object, which new then
    // yields.
    MediaStream: function (tracks: FakeTrack[]) {
      return streamOf(tracks)
    },
  })
  // Without configurable, defining it again in the next test would throw.
  Object.defineProperty(navigator, 'mediaDevices', { configurable: true, value: media_devices })
  return { asked, live, media_devices }
}
