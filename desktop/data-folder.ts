import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { unless } from '../common/errors.ts'
import { patiently, rename } from '../server/store/disk/patience.ts'

/** Where programs of this person keep what is theirs. */
function userData(): string {
  if (process.platform === 'darwin') return path.join(homedir(), 'Library', 'Application Support')
  if (process.platform === 'win32') return process.env.APPDATA ?? path.join(homedir(), 'AppData', 'Roaming')
  return process.env.XDG_CONFIG_HOME || path.join(homedir(), '.config')
}

export const data_folder = path.join(userData(), 'tresk')
const file = path.join(data_folder, 'desktop.json')

export interface WindowPlace {
  left?: number
  top?: number
  width: number
  height: number
}

interface Kept {
  /** The content folder that an administrator chose; it counts from the next start. */
  custom_content_path?: string
  /** The one among the chosen folders that held projects when it was last open. */
  known_content_path?: string
  window?: WindowPlace
}

/** Fails when the file can't be read: what is kept next would leave out the chosen folder. */
export async function recall(): Promise<Kept> {
  const text = await patiently(() => readFile(file, 'utf8')).catch(unless('ENOENT'))
  try {
    return JSON.parse(text ?? '{}')
  } catch {
    return {}
  }
}

/** Nothing is at the place, or an empty folder where there were projects: a disk's own name stays on some systems. */
export async function isGone(content_path: string): Promise<boolean> {
  if (!existsSync(content_path)) return true
  const is_known = (await recall()).known_content_path === content_path
  return is_known && !readdirSync(content_path).some((name) => !name.startsWith('.'))
}

let last: Promise<void> = Promise.resolve()

/** Notes changes one after the other, or a moved window could take back the folder that was just chosen. */
export function keep(changes: Kept): Promise<void> {
  const next = last.catch(() => {}).then(async () => store({ ...(await recall()), ...changes }))
  last = next
  return next
}

async function store(kept: Kept) {
  mkdirSync(data_folder, { recursive: true })
  // whole or not at all: without it, the next start would find none of the projects
  writeFileSync(`${file}.new`, JSON.stringify(kept, null, 2), { flush: true })
  await rename(`${file}.new`, file)
}
