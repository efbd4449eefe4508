import { createHash, randomUUID } from 'node:crypto'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  statfsSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { readdir, rmdir } from 'node:fs/promises'
import { uptime } from 'node:os'
import path from 'node:path'
import type { ContentPath } from '#common/records.ts'
import { fileOfSharedText } from '#common/shared-texts.ts'
import { inBackground } from '../log/background.ts'
import { dev } from '../log/dev-log.ts'
import { runtime } from '../runtime.ts'
import { discard } from '../store/disk/patience.ts'
import { giveWay } from '../store/disk/slices.ts'

export const digestOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32)

/** Beside the work folder, which goes with its process. */
export const placeOfLog = () =>
  path.join(path.dirname(runtime.pathToCache), `texts-${digestOf(runtime.pathToUserContent)}`)

/** Each folder has one here, too: it goes and moves as a whole, however many texts a school keeps. */
function placeOf(path: ContentPath): string {
  const steps = path.match(/[^/]+(\/[^/]+)?/g) ?? []
  return steps.map((step) => digestOf(step).slice(0, 24)).join('/')
}

/** Longer than two weeks of holidays. */
const longest_absence = 16 * 24 * 3_600_000
/** Bytes. */
const most_together = 2_000_000_000

/**
 * Notes shared texts on the disk, each in a file: as it was at some time, and line by line what happened since. Nothing
 * is awaited: the system writes a line of a letter or two into its memory, which a killed server doesn't take along.
 */
export class TextLog {
  private readonly folder: string
  /** Bytes since it was last tidied. */
  private written = 0

  constructor(folder: string) {
    this.folder = folder
  }

  private file(id: string) {
    return path.join(this.folder, `${placeOf(fileOfSharedText(id)!)}.jsonl`)
  }

  /** The last lines, back to where there is enough: it is told how long each is. */
  read(id: string, isEnough: (line: unknown, length: number) => boolean = () => false): unknown[] {
    try {
      if (!this.lengthOf(id)) return []
      const written = readFileSync(this.file(id), 'utf8').split('\n').filter(Boolean)
      const lines: unknown[] = []
      for (const text of written.reverse()) {
        const line = JSON.parse(text)
        lines.push(line)
        if (isEnough(line, text.length)) break
      }
      return lines.reverse()
    } catch (error) {
      dev.logverbose(`The shared text ${id} starts anew:`, error)
      return []
    }
  }

  has = (id: string) => existsSync(this.file(id))

  /**
   * Somebody may have cleared up the caches, and nothing counts from before the machine started: a power cut takes the last
   * lines away.
   */
  lengthOf(id: string): number {
    const found = statSync(this.file(id), { throwIfNoEntry: false })
    return found && found.mtimeMs > Date.now() - uptime() * 1000 ? found.size : 0
  }

  /** Where the disk is full, the text is not noted. */
  write(id: string, lines: unknown[], how: 'anew' | 'on' = 'on') {
    const text = lines.map((line) => `${JSON.stringify(line)}\n`).join('')
    try {
      mkdirSync(path.dirname(this.file(id)), { recursive: true })
      if (how === 'on') appendFileSync(this.file(id), text)
      else writeFileSync(this.file(id), text)
      this.written += text.length
      if (this.written > this.room() / 2) this.tidy()
    } catch (error) {
      dev.logverbose(`The shared text ${id} is not noted:`, error)
      this.forget(id)
    }
  }

  /** For all texts: whoever writes in thousands of long ones would fill the disk, where nobody sees it. */
  private room(): number {
    const { blocks, bavail, bsize } = statfsSync(this.folder)
    // some network drives don't tell how large they are
    return blocks ? Math.min(most_together, (bavail * bsize) / 2) : most_together
  }

  /** The removal of a file might come after the same text began anew. */
  forget(id: string) {
    try {
      if (this.has(id)) writeFileSync(this.file(id), '')
    } catch (error) {
      dev.error('A shared text can not be forgotten:', error)
    }
  }

  /** Whoever makes another folder there must not read what was written in this one. */
  forgetWithin(path_to_folder: ContentPath) {
    const removed = randomUUID()
    this.rename(placeOf(path_to_folder), removed)
    inBackground('removing shared texts', discard(path.join(this.folder, removed)))
  }

  /** The texts of a folder go on at its new place. */
  move(from: ContentPath, to: ContentPath) {
    this.forgetWithin(to)
    this.rename(placeOf(from), placeOf(to))
  }

  private rename(from: string, to: string) {
    const [source, destination] = [path.join(this.folder, from), path.join(this.folder, to)]
    if (!existsSync(source)) return
    try {
      mkdirSync(path.dirname(destination), { recursive: true })
      renameSync(source, destination)
    } catch (error) {
      dev.error('Shared texts stay where their folder was:', error)
    }
  }

  /** To be called now and then. */
  tidy() {
    this.written = 0
    inBackground('removing old shared texts', this.removeOld())
  }

  /** The oldest go first. The clean-up of the caches takes folders that rested for a day. */
  private async removeOld() {
    if (!existsSync(this.folder)) return
    const now = new Date()
    utimesSync(this.folder, now, now)
    const known: { file: string; size: number; mtimeMs: number }[] = []
    for await (const file of this.filesIn(this.folder)) {
      // a school may keep a hundred thousand
      await giveWay()
      const found = statSync(file, { throwIfNoEntry: false })
      if (found) known.push({ file, size: found.size, mtimeMs: found.mtimeMs })
    }
    let room = this.room()
    for (const { file, size, mtimeMs } of known.sort((one, other) => other.mtimeMs - one.mtimeMs))
      if ((room -= size) < 0 || mtimeMs < now.getTime() - longest_absence) await discard(file)
  }

  /** Folders may leave meanwhile; those that are empty go. */
  private async *filesIn(folder: string): AsyncGenerator<string> {
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      const full_path = path.join(folder, entry.name)
      if (entry.isDirectory()) {
        yield* this.filesIn(full_path)
        await rmdir(full_path).catch(() => {})
      } else yield full_path
    }
  }
}
