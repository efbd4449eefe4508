import type { StatsFs } from 'node:fs'
import disk from 'node:fs/promises'
import { Transform } from 'node:stream'
import { CodedError } from '#common/errors.ts'

/** What must stay free for the words that everybody saves, however much somebody sends. */
const KEPT_FREE = 100 * 1_048_576
/**
 * Long texts that arrive, new things, earlier versions and pictures may take the other half. This one is for the words in what
 * is there, which take no more room however often somebody saves them.
 */
export const HALF_OF_IT = KEPT_FREE / 2

/** Most disks have places for so many files only, however small, and each save needs one. */
const FILES_KEPT_FREE = 30_000

/**
 * Disks laid out for films have fewer altogether. Those that don't count files may say that there is place for none; where
 * that is true, the system itself refuses them.
 */
const hasPlaces = ({ files, ffree }: StatsFs, share: number) =>
  !ffree || ffree > share * Math.min(FILES_KEPT_FREE, files / 10)

/**
 * Fails as a full disk would, before anything is written there, and tells how many bytes more would fit. Some network
 * drives don't tell how large they are.
 */
export async function demandRoom(
  full_path_to_folder: string,
  bytes: number,
  kept_free = KEPT_FREE,
): Promise<number> {
  const room = await disk.statfs(full_path_to_folder).catch(() => undefined)
  if (!room?.blocks) return Infinity
  const left = room.bavail * room.bsize - kept_free - bytes
  if (left < 0 || !hasPlaces(room, kept_free / KEPT_FREE))
    throw new CodedError('ENOSPC', `There is no room for ${bytes} more bytes`)
  return left
}

export const hasRoomForMore = (full_path_to_folder: string) =>
  demandRoom(full_path_to_folder, 0, HALF_OF_IT).then(
    () => true,
    () => false,
  )

/** Bytes. New notes and messages arrive as files do, and find a place for longer than films. */
const FEW = 10_000

/** While there is much room, nobody needs to look at each piece: a thousand may arrive at once. */
const untilNextLook = (left: number) => Math.min(left / 1000, 1_048_576)

/** Lets through what arrives for a folder, up to where it would take what must stay free; a few words always. */
export function whileThereIsRoom(full_path_to_folder: string, kept_free?: number) {
  let length = 0
  let admitted = FEW
  return new Transform({
    transform(piece: Uint8Array, _encoding, done) {
      length += piece.length
      if (length <= admitted) return done(null, piece)
      demandRoom(full_path_to_folder, piece.length, kept_free).then((left) => {
        admitted = length + untilNextLook(left)
        done(null, piece)
      }, done)
    },
  })
}
