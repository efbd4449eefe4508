import { createReadStream } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { runtime } from '../runtime.ts'

/** As long as bins keep what was removed. */
const KEPT_MS = 30 * 24 * 3_600_000

export interface PastEvent {
  at: number
  event: string
  // eslint-disable-next-line @typescript-eslint/no-explicit-any -- each event has its own
  details: Record<string, any>
}

/** What the journal of the last weeks says of these events, in their order, until this server started. */
export async function pastEvents(events: string[]): Promise<PastEvent[]> {
  const folder = join(runtime.pathToUserContent, 'journal')
  const names = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.jsonl')).sort()
  const marks = events.map((event) => `"event":"${event}"`)
  const found: PastEvent[] = []
  for (const name of names) {
    const file = join(folder, name)
    if ((await stat(file)).mtimeMs < Date.now() - KEPT_MS) continue
    for await (const line of createInterface({ input: createReadStream(file), crlfDelay: Infinity })) {
      if (!marks.some((mark) => line.includes(mark))) continue
      const entry = read(line)
      if (entry && events.includes(entry.event) && entry.at < performance.timeOrigin) found.push(entry)
    }
  }
  return found
}

/** The last line of a run that was killed may be half of one. */
function read(line: string): PastEvent | undefined {
  try {
    const { ts, event, details = {} } = JSON.parse(line)
    return { at: Date.parse(ts), event, details }
  } catch {
    return undefined
  }
}
