import path from 'node:path'
import type { ServerResponse } from 'node:http'

/** The files that are being sent: one with a film that somebody paused stays open for hours. */
const readers = new Map<ServerResponse, string>()

export function noteReader(response: ServerResponse, full_path: string) {
  readers.set(response, full_path)
  response.once('close', () => readers.delete(response))
}

/** Windows moves no folder while a file in it is open. Browsers ask for the rest of a film again. */
export function endReaders(full_path: string) {
  for (const [response, file] of readers)
    if (file === full_path || file.startsWith(full_path + path.sep)) response.destroy()
}
