import { availableParallelism } from 'node:os'
import type { Fields } from '#common/records.ts'
import { endingWith } from '../media/aside.ts'
import { limited } from '../store/disk/queues.ts'
import { isPicture } from './recipes/optimize-media.ts'

/** A film fills all cores for minutes: more of them at once would end no earlier, and leave nothing for the class. */
const long_films = limited(Math.max(1, Math.round(availableParallelism() / 4) - 1))
const short_films = limited(1)
const SHORT_MS = 20_000

/** Pages and pictures take seconds, so they don't wait for films. However many one person wants, one place is left. */
const others = limited(3, 2)

const pages = ['pdf', 'png', 'webpage']

/** Shows or packs a folder as it is, in seconds. */
export const isPage = (recipe: unknown) => pages.includes(String(recipe))

type Turns = <Made>(make: () => Promise<Made>, wait?: Parameters<typeof others>[1]) => Promise<Made>

/**
 * Nobody can say beforehand how long a film takes. While others are made, each gets some seconds in a place of its own:
 * a short one is done by then, and a long one waits for its turn and begins anew.
 */
const films: Turns = async (make, wait) => {
  if (long_films.hasPlace()) return long_films(make, wait)
  let time: AbortSignal | undefined
  try {
    return await short_films(() => endingWith((time = AbortSignal.timeout(SHORT_MS)), make), wait)
  } catch (error) {
    if (!time?.aborted) throw error
    return long_films(make, wait)
  }
}

/** The places that tasks of this kind share. */
export const placesFor = ({ recipe, base_media_path }: Fields): Turns =>
  isPage(recipe) || (recipe === 'optimize_media' && isPicture(base_media_path)) ? others : films
