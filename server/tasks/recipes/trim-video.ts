/*
 * Cuts the film while reading it, then encodes the stretch in the film's own size and frame rate
 * with its volume changed.
 */
import { examineFilm, filmInput, h264 } from '../../media/videos.ts'
import { makeFilm } from '../film.ts'
import { media, number, orElse, record, refused } from '../instructions.ts'
import { recipe } from '../recipe.ts'

/** Cuts a stretch out of a film and sets its volume. */
export const trimVideo = recipe(
  {
    base_media_path: media,
    selection: record({ start: number(), end: number() }),
    volume: orElse(number({ max: 1000 }), 100),
  },
  async (job, { base_media_path, selection: { start, end }, volume }) => {
    job.report(5)
    // An empty stretch is refused too, before the film is examined.
    if (end <= start) throw refused('The selection must end after its start')
    const { frame_rate, length, size, own_size, colours } = await examineFilm(base_media_path)
    job.report(10)
    const filters = [...own_size, ...colours, `fps=${frame_rate}:start_time=0`, 'format=yuv420p']
    // A volume of 250 becomes the factor 2.5. Cutting 4 to 15 from a film of 10 seconds gives a
    // length of 6; when the film's length is 0, the end of the selection stands in for it.
    return makeFilm(job, {
      args: [
        ...filmInput(base_media_path, { start, end }),
        ...['-vf', filters.join(','), ...h264(size), '-af', `volume=${volume / 100}`],
      ],
      length: Math.min(end, length || end) - start,
      size,
    })
  },
)
