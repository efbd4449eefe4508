import { appendFileSync, existsSync, mkdirSync, readdirSync, renameSync, writeFileSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import type { Response } from 'express'
import type { JournalFile } from '#common/records.ts'
import { runtime } from '../runtime.ts'
import { dev } from './dev-log.ts'
import { hideSecrets } from './secrets.ts'

export interface JournalEntry {
  message?: string
  event?: string
  from?: string
  details?: Record<string, unknown>
}

let folder = ''
let file = ''
/** Lines that wait for the next one, since there was no file yet, or a virus scanner held it. */
let unwritten = ''
const longest_unwritten = 100_000
/**
 * Strangers write here, too, with each request: no more than this in a day, or they would fill the disk. What people do
 * who are logged in is noted until there is twice as much.
 */
const most_a_day = 100_000_000
let [day, written] = ['', 0]

/** Starts the file of this run, in the content folder. */
function init(): boolean {
  try {
    folder = join(runtime.pathToUserContent, 'journal')
    mkdirSync(folder, { recursive: true })
    file = startFile()
    process.on('uncaughtException', (error) => crash(error, 'uncaughtException'))
    process.on('unhandledRejection', (reason) => crash(reason, 'unhandledRejection'))
    return true
  } catch (error) {
    console.error(`Failed to setup journal file: ${messageOf(error)}`)
    file = ''
    return false
  }
}

/** Two runs may start within one second, even if the first has ended: the later one takes the next free name. */
function startFile(): string {
  const earlier = readdirSync(folder)
  for (const moment = new Date(); ; moment.setSeconds(moment.getSeconds() + 1)) {
    const start = stamp(moment)
    if (earlier.some((name) => name.startsWith(start))) continue
    const path = join(folder, `${start}.jsonl`)
    try {
      writeFileSync(path, asLine({ message: 'TRESK LOG STARTED' }), { flag: 'wx' })
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

function asLine({ message, event, from, details }: JournalEntry): string {
  const ts = new Date().toISOString()
  const line = {
    ts,
    message: message || undefined,
    event: event || undefined,
    from: from || undefined,
    details,
  }
  return JSON.stringify(line, hideSecrets) + '\n'
}

function log({ event = 'info', ...entry }: JournalEntry) {
  try {
    const line = asLine({ ...entry, event })
    const today = new Date().toDateString()
    if (today !== day) [day, written] = [today, 0]
    const most = entry.details?.author_path ? 2 * most_a_day : most_a_day
    if (written > most && entry.from !== 'journal') return
    written += line.length
    unwritten = (unwritten + line).slice(-longest_unwritten)
    if (!file) return
    // at once, so that lines keep their order and the last ones before a crash are there
    appendFileSync(file, unwritten)
    unwritten = ''
  } catch (error) {
    console.error(`Failed to write to journal file: ${messageOf(error)}`)
  }
}

/** Writes the last record and gives the file the end of the run in its name; to be called once, as the process ends. */
function close() {
  log({ message: 'TRESK CLEAN SHUTDOWN', event: 'shutdown', from: 'journal' })
  if (!file) return
  const ended = file.replace(/\.jsonl$/, `_until_${stamp(new Date())}.jsonl`)
  try {
    if (existsSync(ended)) return
    renameSync(file, ended)
    file = ended
  } catch {
    // the record is there; only the name lacks its end
  }
}

/** Records why the process cannot go on, and ends it. */
function crash(reason: unknown, trigger: string): never {
  const stack = reason instanceof Error ? (reason.stack ?? null) : null
  dev.error(reason)
  log({
    message: `TRESK CRASHED (${trigger})`,
    event: 'crash',
    from: 'journal',
    details: { error: messageOf(reason), stack },
  })
  process.exit(1)
}

function messageOf(reason: unknown): string {
  const message = (reason as Error | undefined)?.message
  return message || (reason ? String(reason) : 'Unknown error')
}

async function getLogs(): Promise<JournalFile[]> {
  const names = folder ? await readdir(folder).catch(() => []) : []
  return Promise.all(names.filter((name) => extname(name) === '.jsonl').map(describe))
}

async function describe(filename: string): Promise<JournalFile> {
  const filesize = await stat(join(folder, filename)).then(
    ({ size }) => size,
    () => 0,
  )
  const [start = '', end = ''] = basename(filename, '.jsonl').split('_until_')
  const startDate = fromStamp(start)
  const endDate = fromStamp(end)
  const duration =
    startDate !== null && endDate !== null ? Math.max(0, Math.floor((endDate - startDate) / 1000)) : null
  const download_url = `/_api2/_logs/${encodeURIComponent(filename)}`
  return { filename, filesize, startDate, endDate, duration, download_url }
}

/** Answers a request with one file of the journal. */
function downloadLog({ filename, res }: { filename: string; res: Response }) {
  if (!filename || /[/\\]/.test(filename) || extname(filename) !== '.jsonl') {
    res.status(400).json({ code: 'invalid_filename' })
  } else if (!folder || !existsSync(join(folder, filename))) {
    res.status(404).json({ code: 'not_found' })
  } else {
    res.download(filename, filename, { root: folder })
  }
}

/** The local date and time as file names carry it: `2026-12-24_17-01-14`. */
export function stamp(date: Date): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())]
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two)
  return `${day.join('-')}_${time.join('-')}`
}

function fromStamp(text: string): number | null {
  const [date, time = ''] = text.split('_')
  const moment = new Date(`${date}T${time.replaceAll('-', ':')}`).getTime()
  return Number.isNaN(moment) ? null : moment
}

dev.onError((line) => log({ message: line, event: 'error', from: 'dev-log' }))

export const journal = { init, log, close, crash, getLogs, downloadLog }
