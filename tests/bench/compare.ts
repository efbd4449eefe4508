export interface Result {
  /** How many times as long ours takes, or the figure itself where nothing is comparable. */
  figure: number
  unit: '×' | 'MB' | 'requests'
  detail: string
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const began = performance.now()
  await work()
  return performance.now() - began
}

/** The value below which the given share of the values lies. */
export function quantile(values: number[], share: number): number {
  const sorted = values.toSorted((one, other) => one - other)
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))]!
}

export function ratio(ours: number, bare: number): Result {
  return { figure: ours / bare, unit: '×', detail: `${ours.toFixed(1)} ms against ${bare.toFixed(1)} ms` }
}

/** Runs both in turn, so that what else the machine does meets them alike, and compares their medians. */
export async function compare(
  ours: (round: number) => Promise<unknown>,
  bare: (round: number) => Promise<unknown>,
  rounds = 9,
): Promise<Result> {
  const times = { ours: [] as number[], bare: [] as number[] }
  for (let round = 0; round <= rounds; round++) {
    const taken = { bare: await time(() => bare(round)), ours: await time(() => ours(round)) }
    if (round === 0) continue // the first one warms both up
    times.ours.push(taken.ours)
    times.bare.push(taken.bare)
  }
  return ratio(quantile(times.ours, 0.5), quantile(times.bare, 0.5))
}
