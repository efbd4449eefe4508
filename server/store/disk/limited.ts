interface Wait {
  onWait?: () => void
  /** Jobs of one line wait in turn, and lines take turns: a long one holds up no other. */
  line?: string
}

/** Lets at most `places` jobs run at once; the others wait in turn, and are told so by `onWait`. */
export function limited(places: number) {
  const lines = new Map<string, (() => void)[]>()
  let running = 0

  const wait = (line: string) =>
    new Promise<void>((start) => {
      const waiting = lines.get(line)
      if (waiting) waiting.push(start)
      else lines.set(line, [start])
    })

  function startNext() {
    const [next] = lines
    if (!next) return running--
    const [line, waiting] = next
    const start = waiting.shift()!
    lines.delete(line)
    if (waiting.length > 0) lines.set(line, waiting)
    start()
  }

  return async function run<Result>(job: () => Promise<Result>, { onWait, line = '' }: Wait = {}) {
    if (running < places) running++
    else {
      onWait?.()
      await wait(line)
    }
    try {
      return await job()
    } finally {
      startNext()
    }
  }
}
