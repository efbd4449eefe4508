import { createHash, X509Certificate } from 'node:crypto'
import { accessSync, constants } from 'node:fs'
import path from 'node:path'
import { runtime } from '../runtime.ts'

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']
const elsewhere = [
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
]

/** The installed browser that captures pages and prints them without a window. */
export function findBrowser(): string | undefined {
  const folders = (process.env.PATH ?? '').split(path.delimiter)
  const candidates = names.flatMap((name) => folders.map((folder) => path.join(folder, name)))
  return [...candidates, ...elsewhere].find((file) => {
    try {
      accessSync(file, constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

/** Nobody has vouched for the certificate that an installation makes for itself; every other must be in order. */
export function trustInOwnCertificate(): string[] {
  if (!runtime.certificate) return []
  const key = new X509Certificate(runtime.certificate).publicKey.export({ type: 'spki', format: 'der' })
  const digest = createHash('sha256').update(key).digest('base64')
  return [`--ignore-certificate-errors-spki-list=${digest}`]
}
