import { writeFile } from 'node:fs/promises'
import { basename, join, sep } from 'node:path'
import { ffmpegTracker } from '../media/ffmpeg-tracker.ts'
import { FRAME_RATE, MP4 } from '../media/videos.ts'
import type { Job } from './recipe.ts'

/**
 * Long films are made in pieces, which keeps the memory they take small. Everything is counted in frames, so that
 * picture and sound stay together however many pieces there are.
 */
export const seconds = (frames: number) => (frames / FRAME_RATE).toFixed(6)

/** Recorders may begin the sound late or leave holes in it: silence fills them, so that it stays with its picture. */
export const SOUND_IN_TIME = 'aresample=44100:async=1:first_pts=0'

export interface Piece {
  path: string
  frames: number
}

/** The sound of pieces stays uncompressed: packed piece by piece, it would click at every join. */
export const pieceOutput = (encoder: string[], path: string) => [
  ...[...encoder, '-c:a', 'pcm_s16le', '-f', 'mov', path],
]

/** Joins pieces that lie in the work folder and were made alike. */
export async function joinPieces({ work_folder }: Job, pieces: Piece[]): Promise<string> {
  const list = join(work_folder, 'pieces.txt')
  const film = join(work_folder, 'film.mp4')
  const lines = pieces.map(({ path, frames }) => `file ${basename(path)}\nduration ${seconds(frames)}\n`)
  await writeFile(list, lines.join(''))
  // The pieces are looked for beside the list, which the transcoder finds by slashes alone.
  const input = ['-f', 'concat', '-i', list.replaceAll(sep, '/')]
  const codecs = ['-c:v', 'copy', '-c:a', 'aac', '-b:a', '192k', ...MP4]
  await ffmpegTracker.createTrackedFfmpeg({ args: [...input, ...codecs, film] })
  return film
}
