import { join } from 'node:path'
import { ffmpegTracker, mediaInput } from '../../media/ffmpeg-tracker.ts'
import { demandFilmLength, fitInto, FRAME_RATE } from '../../media/videos.ts'
import { joinPieces, pieceOutput, seconds, SOUND_IN_TIME, type Piece } from '../pieces.ts'
import type { Job } from '../recipe.ts'

/** To turn pictures round they must all be at hand: ten seconds of 1280 × 720, less of larger films. */
const MEMORY = 420_000_000
const LONGEST_PIECE = 10 * FRAME_RATE

interface Reversal {
  source: string
  /** Seconds. */
  length: number
  /** The filter that gives its sound two channels, when it is kept. */
  in_stereo?: string
  colours: string[]
  width: number
  height: number
  encoder: string[]
}

/** Plays a film from its end to its beginning, piece by piece. */
export async function reverseFilm(
  job: Job,
  { source, length, in_stereo, colours, width, height, encoder }: Reversal,
): Promise<string> {
  demandFilmLength(length, { width, height })
  const bytes_a_frame = width * height * 1.5
  const most = Math.max(1, Math.min(LONGEST_PIECE, Math.floor(MEMORY / bytes_a_frame)))
  const total = Math.max(1, Math.round(length * FRAME_RATE))
  const last_picture = total > most ? await ffmpegTracker.lastPicture(source) : 0
  const pieces: Piece[] = []

  for (let end = total; end > 0; end = Math.max(0, end - most)) {
    const start = Math.max(0, end - most)
    const frames = end - start
    const picture = [
      ...[...fitInto(width, height), ...colours, `fps=${FRAME_RATE}:start_time=0`, 'format=yuv420p'],
      ...['tpad=stop=-1:stop_mode=clone', `trim=end_frame=${frames}`, 'reverse'],
    ]
    const sound =
      `anullsrc=r=44100,atrim=end=${seconds(frames)}[silence];[1:a:0]${SOUND_IN_TIME},${in_stereo}[sound];` +
      '[silence][sound]amix=duration=first:normalize=0,areverse[backwards]'
    // Where the sound outlasts the picture, the last picture stands still.
    const shown = Math.min(start / FRAME_RATE, last_picture)
    const path = join(job.work_folder, `piece-${start}.mov`)
    const share = (frames_left: number) => 15 + (75 * (total - frames_left)) / total
    await ffmpegTracker.createTrackedFfmpeg({
      args: [
        ...mediaInput(source, ['-ss', shown.toFixed(6)]),
        ...(in_stereo ? mediaInput(source, ['-ss', seconds(start)]) : []),
        ...['-map', '0:V:0', '-vf', picture.join(',')],
        ...(in_stereo ? ['-filter_complex', sound, '-map', '[backwards]'] : []),
        ...pieceOutput(encoder, path),
      ],
      length: frames / FRAME_RATE,
      reportProgress: job.reportBetween(share(end), share(start)),
    })
    pieces.push({ path, frames })
  }
  const film = await joinPieces(job, pieces)
  job.report(95)
  return film
}
