import { createHash } from 'node:crypto'
import { appendFileSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { uptime } from 'node:os'
import path from 'node:path'
import type { Snapshot } from 'sharedb'
import { inBackground } from '../log/background.ts'
import { dev } from '../log/dev-log.ts'
import { runtime } from '../runtime.ts'
import { discard } from '../store/disk/patience.ts'

export interface Operation {
  v: number
  m?: unknown
}

const digest = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32)

/** Beside the work folder, which goes with its process. */
export const placeOfLog = () =>
  path.join(path.dirname(runtime.pathToCache), `texts-${digest(runtime.pathToUserContent)}`)

/** Who comes back until then goes on in the same text, as after a Wi-Fi that was away or a tablet that slept. */
export const longest_absence = 600_000

/** From then on a text is noted anew. */
const longest = 16_000_000

/**
 * Notes shared texts and their changes on the disk, so that whoever writes while the server ends and starts again goes
 * on where they were. A change is noted before its writer hears that it arrived. Nothing is awaited: the system writes
 * a line of a letter or two into its memory.
 */
export class TextLog {
  private readonly folder: string
  /** The length of what stands there of each text: its state at some time, and all changes since. */
  private readonly lengths = new Map<string, number>()

  constructor(folder: string) {
    this.folder = folder
  }

  private file = (id: string) => path.join(this.folder, `${digest(id)}.jsonl`)

  /** What an earlier process left a moment ago; not what it left before a power cut, which takes the last lines away. */
  read(): { snapshot: Snapshot; operations: Operation[] }[] {
    const machine_start = Date.now() - uptime() * 1000
    const oldest = Math.max(machine_start, Date.now() - longest_absence)
    try {
      mkdirSync(this.folder, { recursive: true })
      return readdirSync(this.folder).flatMap((name) => {
        const file = path.join(this.folder, name)
        try {
          if (statSync(file).mtimeMs < oldest) throw new Error('Nobody waits for it')
          const lines = readFileSync(file, 'utf8')
          const [snapshot, ...operations] = lines
            .trimEnd()
            .split('\n')
            .map((line) => JSON.parse(line))
          this.lengths.set(snapshot.id, lines.length)
          return { snapshot, operations }
        } catch (error) {
          dev.logverbose(`The shared text ${name} starts anew:`, error)
          inBackground('removing a shared text', discard(file))
          return []
        }
      })
    } catch (error) {
      dev.error('Shared texts can not be read back:', error)
      return []
    }
  }

  /** Notes a change together with what it made of the text. */
  add(snapshot: Snapshot, operation: Operation) {
    const { id } = snapshot
    const length = this.lengths.get(id) ?? longest
    const is_new = length >= longest
    const line = `${JSON.stringify(is_new ? snapshot : operation)}\n`
    try {
      // the hourly clean-up takes folders that rested for a day
      if (is_new) mkdirSync(this.folder, { recursive: true })
      if (is_new) writeFileSync(this.file(id), line)
      else appendFileSync(this.file(id), line)
      this.lengths.set(id, (is_new ? 0 : length) + line.length)
    } catch (error) {
      dev.logverbose(`The shared text ${id} is not noted:`, error)
      this.forget(id)
    }
  }

  /** Leaves an empty file until the next start: its removal might come after the same text began anew. */
  forget(id: string) {
    if (!this.lengths.delete(id)) return
    try {
      writeFileSync(this.file(id), '')
    } catch (error) {
      dev.error(`The shared text ${id} can not be forgotten:`, error)
    }
  }
}
