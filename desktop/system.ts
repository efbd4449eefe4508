import { execFile, spawn } from 'node:child_process'
import { realpathSync, statSync } from 'node:fs'
import path from 'node:path'
import { runtime } from '../server/runtime.ts'
import { getPathToUserContent } from '../server/store/paths.ts'

/** What the desktop program asks of the system around it. */

const openers: Partial<Record<NodeJS.Platform, [string, ...string[]]>> = {
  darwin: ['open'],
  // the shell's own `start` would read an address as a command
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
}

function open(target: string) {
  const [command, ...words] = openers[process.platform] ?? ['xdg-open']
  const opener = spawn(command, [...words, target], { stdio: 'ignore', detached: true })
  opener.on('error', (error) => console.error(`${target} could not be opened: ${error.message}`))
  opener.unref()
}

/** Opens web pages and mails in the programs that the person uses for them. */
export function openExternal(url: unknown) {
  const address = URL.parse(String(url))
  if (address && ['http:', 'https:', 'mailto:'].includes(address.protocol)) open(address.href)
}

/** Opens the content folder, or a folder in it; opening an uploaded file could run it. */
export function openFolder({ path: content_path, absolute_path }: Record<string, unknown>) {
  try {
    const folder = realpathSync(
      typeof content_path === 'string' ? getPathToUserContent(content_path) : String(absolute_path),
    )
    const way = path.relative(realpathSync(runtime.pathToUserContent), folder)
    const is_inside = way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
    if (is_inside && statSync(folder).isDirectory()) open(folder)
  } catch {
    // a path that leads nowhere opens nothing
  }
}

const mac_script = 'POSIX path of (choose folder)'
const windows_script = `Add-Type -AssemblyName System.Windows.Forms
$dialog = New-Object System.Windows.Forms.FolderBrowserDialog
if ($dialog.ShowDialog() -eq 'OK') { [Console]::OutputEncoding = [Text.Encoding]::UTF8; $dialog.SelectedPath }`

const pickers: Partial<Record<NodeJS.Platform, [string, ...string[]][]>> = {
  darwin: [['osascript', '-e', mac_script]],
  win32: [['powershell', '-NoProfile', '-STA', '-Command', windows_script]],
  linux: [
    ['zenity', '--file-selection', '--directory'],
    ['kdialog', '--getexistingdirectory'],
  ],
}

/** The folder that the person chooses; nothing when they cancel, `no_picker` where the system shows no dialog. */
export async function pickFolder(): Promise<string | 'no_picker' | undefined> {
  for (const [command, ...words] of pickers[process.platform] ?? []) {
    const answer = await run(command, words)
    if (answer !== 'missing') return answer || undefined
  }
  return 'no_picker'
}

/** A dialog that was cancelled ends with a status and says nothing. */
function run(command: string, words: string[]) {
  return new Promise<string>((resolve) => {
    execFile(command, words, { encoding: 'utf8' }, (error, stdout) => {
      resolve((error as NodeJS.ErrnoException | null)?.code === 'ENOENT' ? 'missing' : stdout.trim())
    })
  })
}
