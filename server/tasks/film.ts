import { join } from 'node:path'
import { ffmpegTracker } from '../media/ffmpeg-tracker.ts'
import { expectFilm, MP4, type Size } from '../media/videos.ts'
import type { Job } from './recipe.ts'

interface FilmJob {
  args: string[]
  /** The length of the result in seconds; 0 when it isn't known. */
  length: number
  size: Size
}

/** Runs the transcoder for a recipe whose result is one film and gives the film's path. */
export async function makeFilm({ work_folder, report, reportBetween }: Job, { args, length, size }: FilmJob) {
  expectFilm(length, size)
  const film = join(work_folder, 'film.mp4')
  if (!length) report(40)
  await ffmpegTracker.createTrackedFfmpeg({
    args: [...args, ...MP4, film],
    length,
    reportProgress: reportBetween(15, 90),
  })
  report(95)
  return film
}
