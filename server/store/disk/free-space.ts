import disk from 'node:fs/promises'
import { CodedError } from '#common/errors.ts'

/** What must stay free for the words that everybody saves, however much somebody sends. */
const KEPT_FREE = 100 * 1_048_576
/** Long texts that arrive, and pictures of what has arrived, may take the other half. */
export const HALF_OF_IT = KEPT_FREE / 2

/** Fails as a full disk would, before anything is written there. Some network drives don't tell how large they are. */
export async function demandRoom(full_path_to_folder: string, bytes: number, kept_free = KEPT_FREE) {
  const room = await disk.statfs(full_path_to_folder).catch(() => undefined)
  if (room?.blocks && bytes + kept_free > room.bavail * room.bsize)
    throw new CodedError('ENOSPC', `There is no room for ${bytes} more bytes`)
}

/** Bytes. New notes and messages arrive as files do, and it takes ten thousand of them to fill that room. */
const FEW = 10_000

/** Lets through what arrives for a folder, up to where it would take what must stay free; a few words always. */
export const whileThereIsRoom = (full_path_to_folder: string, kept_free?: number) =>
  async function* (pieces: AsyncIterable<Uint8Array>) {
    let length = 0
    for await (const piece of pieces) {
      length += piece.length
      if (length > FEW) await demandRoom(full_path_to_folder, piece.length, kept_free)
      yield piece
    }
  }
