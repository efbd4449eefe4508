interface Wait {
  onWait?: () => void
  /**
   * Jobs of one line wait in turn, and lines take turns: a long one holds up no other. Lines may form lines again, as
   * those of several accounts at one address do: the outermost is named first.
   */
  line?: string | string[]
}

interface Waiting {
  starts: (() => void)[]
  lines: Map<string, Waiting>
}

const nobody = (): Waiting => ({ starts: [], lines: new Map() })

function queue(waiting: Waiting, [line, ...inner]: string[], start: () => void) {
  if (line === undefined) return void waiting.starts.push(start)
  if (!waiting.lines.has(line)) waiting.lines.set(line, nobody())
  queue(waiting.lines.get(line)!, inner, start)
}

/** Takes whoever is next; their line goes to the end. */
function next({ starts, lines }: Waiting, admits = (_line: string) => true): (() => void) | undefined {
  if (starts.length > 0) return starts.shift()
  for (const [line, waiting] of lines) {
    if (!admits(line)) continue
    const start = next(waiting)
    lines.delete(line)
    if (waiting.starts.length + waiting.lines.size > 0) lines.set(line, waiting)
    return start
  }
}

/**
 * Lets at most `places` jobs run at once, and of one line at most `places_a_line`; the others wait in turn, and are
 * told so by `onWait`.
 */
export function limited(places: number, places_a_line = places) {
  const waiting = nobody()
  const running = new Map<string, number>()
  let taken = 0

  const admits = (line: string) => taken < places && (running.get(line) ?? 0) < places_a_line

  function take(line: string, change: 1 | -1) {
    const count = (running.get(line) ?? 0) + change
    taken += change
    if (count) running.set(line, count)
    else running.delete(line)
  }

  return async function run<Result>(job: () => Promise<Result>, { onWait, line = '' }: Wait = {}) {
    const lines = [line].flat()
    const outermost = lines[0]!
    if (admits(outermost)) take(outermost, 1)
    else {
      onWait?.()
      await new Promise<void>((start) =>
        queue(waiting, lines, () => {
          take(outermost, 1)
          start()
        }),
      )
    }
    try {
      return await job()
    } finally {
      take(outermost, -1)
      next(waiting, admits)?.()
    }
  }
}
