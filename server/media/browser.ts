import { createHash, X509Certificate } from 'node:crypto'
import { accessSync, constants } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { runtime } from '../runtime.ts'

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']

/** Where other systems keep their programs, for everybody and for one person alone. */
function elsewhere(): string[] {
  const { platform, env } = process
  if (platform === 'darwin') {
    const programs = ['Chromium', 'Google Chrome', 'Microsoft Edge']
    const folders = [path.join(homedir(), 'Applications'), '/Applications']
    return programs.flatMap((name) =>
      folders.map((folder) => path.join(folder, `${name}.app`, 'Contents', 'MacOS', name)),
    )
  }
  if (platform !== 'win32') return []
  const programs = ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe']
  const folders = [env.LOCALAPPDATA, env.ProgramFiles, env['ProgramFiles(x86)'], env.ProgramW6432]
  return programs.flatMap((file) =>
    folders.filter((folder) => folder !== undefined).map((folder) => path.join(folder, file)),
  )
}

/** The installed browser that captures pages and prints them without a window. */
export function findBrowser(): string | undefined {
  const folders = (process.env.PATH ?? '').split(path.delimiter)
  const candidates = names.flatMap((name) => folders.map((folder) => path.join(folder, name)))
  return [...candidates, ...elsewhere()].find(canStart)
}

/** Some disks start no programs. */
export function canStart(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** How to get a browser where there is none. */
export function adviceOnBrowser(): string {
  if (process.platform === 'darwin') return 'install Chrome, Edge or Chromium into the folder "Applications"'
  if (process.platform === 'win32') return 'install Edge or Chrome'
  return 'install Chromium (on Debian and Ubuntu: apt-get install chromium)'
}

/** Nobody has vouched for the certificate that an installation makes for itself; every other must be in order. */
export function trustInOwnCertificate(): string[] {
  if (!runtime.tls) return []
  const key = new X509Certificate(runtime.tls.cert).publicKey.export({ type: 'spki', format: 'der' })
  const digest = createHash('sha256').update(key).digest('base64')
  return [`--ignore-certificate-errors-spki-list=${digest}`]
}
