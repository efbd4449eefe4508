import { readdir } from 'node:fs/promises'

/**
 * Measures the budgets that the house has set itself. Each file of `bench/` measures some of them; give parts of
 * their names to run only those. Everything is a ratio of two works of one run, since machines differ.
 */
export interface Measure {
  work: string
  against: string
  /** What the work took, what the other took (in milliseconds, if nothing else is said), and how many times as much it may take. */
  took: number
  other: number
  at_most: number
}

const wanted = process.argv.slice(2)
const folder = new URL('bench/', import.meta.url)
let missed = 0
for (const name of (await readdir(folder)).sort()) {
  if (wanted.length > 0 && !wanted.some((part) => name.includes(part))) continue
  const { measure } = (await import(new URL(name, folder).href)) as { measure?: () => AsyncIterable<Measure> }
  if (!measure) continue
  for await (const { work, against, took, other, at_most } of measure()) {
    const ratio = took / other
    if (ratio > at_most) missed++
    const verdict = ratio > at_most ? 'TOO MUCH' : 'good'
    const times = `${took.toFixed(1)} / ${other.toFixed(1)}`.padStart(18)
    console.log(`${ratio.toFixed(2)} of ${at_most}  ${verdict.padEnd(8)}${times}  ${work} / ${against}`)
  }
}
process.exitCode = missed > 0 ? 1 : 0
