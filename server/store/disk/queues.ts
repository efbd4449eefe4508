export interface Wait {
  onWait?: () => void
  /** Jobs of one line wait in turn, and lines take turns: a long one holds up no other. */
  line?: string
}

/**
 * Lets at most `places` jobs run at once, and of one line at most `places_a_line`; the others wait in turn, and are
 * told so by `onWait`.
 */
export function limited(places: number, places_a_line = places) {
  const waiting = new Map<string, (() => void)[]>()
  const running = new Map<string, number>()
  let taken = 0

  const admits = (line: string) => taken < places && (running.get(line) ?? 0) < places_a_line

  function take(line: string, change: 1 | -1) {
    const count = (running.get(line) ?? 0) + change
    taken += change
    if (count) running.set(line, count)
    else running.delete(line)
  }

  /** Starts whoever is next; their line goes to the end. */
  function startNext() {
    for (const [line, starts] of waiting) {
      if (!admits(line)) continue
      waiting.delete(line)
      const start = starts.shift()!
      if (starts.length > 0) waiting.set(line, starts)
      return start()
    }
  }

  async function run<Result>(job: () => Promise<Result>, { onWait, line = '' }: Wait = {}) {
    if (admits(line)) take(line, 1)
    else {
      onWait?.()
      await new Promise<void>((start) => {
        if (!waiting.has(line)) waiting.set(line, [])
        waiting.get(line)!.push(() => {
          take(line, 1)
          start()
        })
      })
    }
    try {
      return await job()
    } finally {
      take(line, -1)
      startNext()
    }
  }

  /** Whether a job that comes now begins at once, whosever it is. */
  const hasPlace = () => taken < places
  const isWaitedFor = () => waiting.size > 0
  return Object.assign(run, { hasPlace, isWaitedFor })
}
