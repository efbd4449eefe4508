import { createHash } from 'node:crypto'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs'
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
  /** What was last stored of each text, as a digest. */
  private readonly stored = new Map<string, string>()

  constructor(folder: string) {
    this.folder = folder
  }

  private file = (id: string) => path.join(this.folder, `${digest(id)}.jsonl`)

  /** What an earlier process left a moment ago; not what it left before a power cut, which takes the last lines away. */
  read(): { snapshot: Snapshot; operations: Operation[] }[] {
    const machine_start = Date.now() - uptime() * 1000
    const oldest = Math.max(machine_start, Date.now() - longest_absence)
    if (!existsSync(this.folder)) return []
    try {
      return readdirSync(this.folder).flatMap((name) => {
        const file = path.join(this.folder, name)
        try {
          if (statSync(file).mtimeMs < oldest) throw new Error('Nobody waits for it')
          const lines = readFileSync(file, 'utf8')
          const [snapshot, ...changes] = lines
            .trimEnd()
            .split('\n')
            .map((line) => JSON.parse(line))
          this.lengths.set(snapshot.id, lines.length)
          const stored = changes.findLast((change) => 'stored' in change)
          if (stored) this.stored.set(snapshot.id, stored.stored)
          return { snapshot, operations: changes.filter((change) => 'v' in change) }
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
    const stored = this.stored.get(id)
    if (this.goesOn(id)) return this.write(id, operation)
    this.lengths.set(id, 0)
    this.write(id, snapshot, ...(stored ? [{ stored }] : []))
  }

  /** Notes what is stored of a text that people write now. */
  addStored(id: string, text: string) {
    const stored = digest(text)
    if (this.stored.get(id) === stored) return
    this.stored.set(id, stored)
    if (this.goesOn(id)) this.write(id, { stored })
  }

  /** The hourly clean-up takes folders that rested for a day. */
  private goesOn = (id: string) => (this.lengths.get(id) ?? longest) < longest && existsSync(this.file(id))

  /** Whether the stored text is still the one that was noted: while no server ran, people may have changed the files. */
  isStored = (id: string, text: string) => this.stored.get(id) === digest(text)

  private write(id: string, ...lines: object[]) {
    const text = lines.map((line) => `${JSON.stringify(line)}\n`).join('')
    const length = this.lengths.get(id)!
    try {
      if (length) appendFileSync(this.file(id), text)
      else {
        mkdirSync(this.folder, { recursive: true })
        writeFileSync(this.file(id), text)
      }
      this.lengths.set(id, length + text.length)
    } catch (error) {
      dev.logverbose(`The shared text ${id} is not noted:`, error)
      this.forget(id)
    }
  }

  /** Leaves an empty file until the next start: its removal might come after the same text began anew. */
  forget(id: string) {
    if (!this.lengths.delete(id) || !existsSync(this.file(id))) return
    try {
      writeFileSync(this.file(id), '')
    } catch (error) {
      dev.error(`The shared text ${id} can not be forgotten:`, error)
    }
  }
}
