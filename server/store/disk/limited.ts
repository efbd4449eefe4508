/** Lets at most `places` jobs run at once; the others wait in turn, and are told so by `onWait`. */
export function limited(places: number) {
  const waiting: (() => void)[] = []
  let running = 0

  return async function run<Result>(job: () => Promise<Result>, onWait?: () => void): Promise<Result> {
    if (running < places) running++
    else {
      onWait?.()
      await new Promise<void>((start) => waiting.push(start))
    }
    try {
      return await job()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else running--
    }
  }
}
