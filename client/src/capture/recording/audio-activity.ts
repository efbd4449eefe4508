const SILENCE = 128

/** How loud a block of samples is, from 0 to 1. */
export function levelOf(samples: Uint8Array) {
  let sum = 0
  let peak = 0
  for (const sample of samples) {
    const height = (sample - SILENCE) / SILENCE
    sum += height * height
    peak = Math.max(peak, Math.abs(height))
  }
  const rms = Math.min(1, 3.4 * Math.sqrt(sum / samples.length))
  return Math.min(1, 0.8 * rms + 0.2 * Math.min(1, 1.5 * peak))
}

/** Measures the sound of a stream; nothing of it is heard. */
export function createAudioActivity(stream: MediaStream) {
  const context = new AudioContext()
  // Browsers may hold back the sound of pages that nobody has touched yet.
  if (context.state === 'suspended') context.resume().catch(() => {})
  const source = context.createMediaStreamSource(stream)
  const analyser = new AnalyserNode(context, { fftSize: 512, smoothingTimeConstant: 0.15 })
  source.connect(analyser)
  const samples = new Uint8Array(analyser.fftSize)
  return {
    get() {
      analyser.getByteTimeDomainData(samples)
      return levelOf(samples)
    },
    destroy() {
      source.disconnect()
      context.close()
    },
  }
}
