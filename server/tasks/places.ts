import { availableParallelism } from 'node:os'
import type { Fields } from '#common/records.ts'
import { limited } from '../store/disk/limited.ts'
import { isPicture } from './recipes/optimize-media.ts'

/** However much one person wants, a place is left for the next. */
function eachLeavesOne(places: number) {
  return limited(places, places - 1)
}

/** A film fills all cores for minutes: more of them at once would end no earlier, and leave nothing for the class. */
const films = eachLeavesOne(Math.max(2, Math.round(availableParallelism() / 4)))

/** Pages and pictures take seconds, so they don't wait for films. */
const others = eachLeavesOne(3)

const pages = ['pdf', 'png', 'webpage']

/** Shows or packs a folder as it is, in seconds. */
export const isPage = (recipe: unknown) => pages.includes(String(recipe))

/** The places that tasks of this kind share. */
export const placesFor = ({ recipe, base_media_path }: Fields) =>
  isPage(recipe) || (recipe === 'optimize_media' && isPicture(base_media_path)) ? others : films
