import { availableParallelism } from 'node:os'
import type { Fields } from '#common/records.ts'
import { turns } from '../media/turns.ts'
import { isPicture } from './recipes/optimize-media.ts'

/**
 * A film fills all cores for minutes: more of them at once would end no earlier, and leave nothing for the class. One
 * place more is for short ones.
 */
const films = turns(1 + Math.max(2, Math.round(availableParallelism() / 4)))

/** Pages and pictures take seconds, so they don't wait for films. */
const others = turns(3)

const pages = ['pdf', 'png', 'webpage']

/** Shows or packs a folder as it is, in seconds. */
export const isPage = (recipe: unknown) => pages.includes(String(recipe))

/** The places that tasks of this kind share. */
export const placesFor = ({ recipe, base_media_path }: Fields) =>
  isPage(recipe) || (recipe === 'optimize_media' && isPicture(base_media_path)) ? others : films
