import { spawn } from 'node:child_process'
import { DefaultExiftoolArgs, ExifTool, exiftoolPath } from 'exiftool-vendored'
import { dev } from '../../log/dev-log.ts'
import { inMemory } from '../run-process.ts'

/** A note of 2 MB may unfold into gigabytes. */
const MOST_KILOBYTES = 1_000_000

async function start() {
  const { command, args } = inMemory(MOST_KILOBYTES, await exiftoolPath(), DefaultExiftoolArgs)
  const child = spawn(command, args, { env: { ...process.env, LANG: 'C' } })
  // the library doesn't listen yet when it can't be started, which would end the server
  return child.on('error', (error) => dev.error("exiftool can't be started:", error))
}

/**
 * Writes the photo that a camera stored inside its RAW file. The embedded photo may lie on its side without saying
 * so: it then takes the note of the whole file.
 *
 * The program is never asked what it reads. A file of 50 kB can hold notes of 50 MB, and for each piece that arrives the
 * library looks through all of them again, while everybody waits.
 */
export async function extractPhoto(raw: string, photo: string) {
  const exiftool = new ExifTool({ maxProcs: 1, processFactory: start })
  try {
    const preview = exiftool.extractJpgFromRaw(raw, photo).catch(() => exiftool.extractPreview(raw, photo))
    await preview.catch((cause) => {
      throw new Error('no_preview_detected', { cause })
    })
    // what comes last counts
    const notes = ['-TagsFromFile', raw, '-Orientation', '-TagsFromFile', '@', '-Orientation']
    await exiftool.write(photo, {}, { writeArgs: [...notes, '-overwrite_original'] })
  } finally {
    await exiftool.end()
  }
}
