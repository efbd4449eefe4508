import { randomUUID } from 'node:crypto'
import { realpathSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import http from 'node:http'
import https from 'node:https'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { runtime } from './runtime.ts'
import { discard, patiently } from './store/disk/patience.ts'
import { caseless } from './store/records/names.ts'

/**
 * Two servers on one content folder would show different things and not know each other's logins. So whoever serves
 * a folder notes there where, with a mark of its own; the note counts only while a server answers with that mark.
 * Its name begins with a dot, so it is never served.
 */
const noteIn = (folder: string) => path.join(folder, '.running.json')
export const mark_address = '/_running'
export const own_mark = randomUUID()

interface Note {
  address: string
  mark: string
  /**
   * A backup brings the note along: it doesn't speak of the copy. Windows takes `d:/Tresk` for `D:/tresk`. The system's
   * own `realpath` fails on some school drives, encrypted drives and RAM disks.
   */
  folder: string
}

/** The address of the server that serves the folder already. */
export async function findNeighbour(folder: string): Promise<string | undefined> {
  try {
    const { address, mark, folder: served } = JSON.parse(await readFile(noteIn(folder), 'utf8')) as Note
    if (caseless(served) !== caseless(realpathSync(folder))) return
    return (await ask(address + mark_address)) === mark ? address : undefined
  } catch {
    return
  }
}

export async function noteAddress(folder: string) {
  const note: Note = { address: runtime.appInfos.homeURL, mark: own_mark, folder: realpathSync(folder) }
  await patiently(() => writeFile(noteIn(folder), JSON.stringify(note)))
}

export const removeNote = (folder: string) => discard(noteIn(folder))

/** A server on this machine shows a certificate that it made itself. */
function ask(address: string): Promise<string> {
  const { get } = address.startsWith('https:') ? https : http
  return new Promise((resolve, reject) => {
    const request = get(address, { rejectUnauthorized: false, timeout: 3000 }, (answer) =>
      resolve(text(answer)),
    )
    request.on('timeout', () => request.destroy(new Error('No answer'))).on('error', reject)
  })
}
