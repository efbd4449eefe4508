import path from 'node:path'

/** What this server itself has open: a film that somebody paused stays so for hours. */
const readers = new Map<() => void, string>()

/** Notes how to end the reading of a file, and answers with what is to be called once it is over. */
export function noteReader(full_path: string, end: () => void): () => void {
  readers.set(end, full_path)
  return () => void readers.delete(end)
}

/** Windows moves no folder while a file in it is open. Browsers ask for the rest of a film again. */
export function endReaders(full_path: string) {
  for (const [end, file] of readers) if (file === full_path || file.startsWith(full_path + path.sep)) end()
}
