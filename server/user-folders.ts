/*
 * Finds where this system keeps caches and documents, and words the advice for when macOS refuses
 * the documents. What the environment or the desktop names goes first, and usual folders under the
 * home directory stand in for it.
 */
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { codeOf } from '#common/errors.ts'

export function getCacheFolder(): string {
  if (process.platform === 'darwin') return path.join(homedir(), 'Library', 'Caches')
  if (process.platform === 'win32') {
    return process.env.LOCALAPPDATA ?? path.join(homedir(), 'AppData', 'Local')
  }
  // With `||`, an empty variable counts as unset, too.
  return process.env.XDG_CACHE_HOME || path.join(homedir(), '.cache')
}

export function getDocumentsFolder(): string {
  return namedByDesktop() ?? path.join(homedir(), 'Documents')
}

/** macOS asks once whether a program may use the documents, and remembers a "no". */
export function adviceOnRefusal(error: unknown): string {
  if (process.platform !== 'darwin' || codeOf(error) !== 'EPERM') return ''
  return `\nmacOS keeps your documents from this program. Under System Settings > Privacy & Security > Files and Folders, allow the "Documents Folder" to the program in which you typed the command (mostly "Terminal"), then start again.`
}

/** Linux desktops translate the folder's name and note it down. */
function namedByDesktop(): string | undefined {
  const config = process.env.XDG_CONFIG_HOME || path.join(homedir(), '.config')
  try {
    const names = readFileSync(path.join(config, 'user-dirs.dirs'), 'utf8')
    const found = /^XDG_DOCUMENTS_DIR="(.+)"/m.exec(names)?.[1]?.replace('$HOME', homedir())
    // `$HOME/Dokumente` has become `/home/x/Dokumente` by now. An entry that names the home
    // directory itself, also as `$HOME/`, is passed over, so that the default applies.
    return found && path.isAbsolute(found) && path.resolve(found) !== homedir() ? found : undefined
  } catch {
    return
  }
}
