import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'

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
  window?: WindowPlace
}

export function recall(): Kept {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return {}
  }
}

export function keep(changes: Kept) {
  mkdirSync(data_folder, { recursive: true })
  // whole or not at all: without it, the next start would find none of the projects
  writeFileSync(`${file}.new`, JSON.stringify({ ...recall(), ...changes }, null, 2), { flush: true })
  renameSync(`${file}.new`, file)
}
