import { isMetaFilename } from '../store/paths.ts'
import { lastSegment } from '#common/paths.ts'
import { closings, placeOfSharedText, type TextPlace } from '#common/shared-texts.ts'
import { longest_absence } from './text-log.ts'

const broken_off = 1006

/**
 * How long somebody has to store what they wrote until their right to it ended. Whose line is away hears of that when
 * it is back.
 */
const times = new Map<number, number>([
  [closings.not_allowed, 10_000],
  [closings.password_missing, 10_000],
  [broken_off, longest_absence],
])

/** The texts that people write now or wrote until a moment ago, by a secret that only the writer's page knows. */
const places = new Map<string, { place: TextPlace; writer: object }>()

/** Whoever is let in to write may store the text once more, whatever becomes of their right. */
export function grantLastWords(writer: object, id: string, key: unknown) {
  const place = placeOfSharedText(id)
  // of the system's own fields only the text of a file is one that people write
  if (place?.field.startsWith('$') && place.field !== '$content') return
  if (typeof key !== 'string' || key.length < 20 || key.length > 100 || !place) return
  if (isMetaFilename(lastSegment(place.path))) places.set(key, { place, writer })
}

/** To be called with the code that ended their connection. */
export function endLastWords(writer: object, code: number) {
  const end = () => {
    for (const [key, one] of places) if (one.writer === writer) places.delete(key)
  }
  const time = times.get(code)
  if (time) setTimeout(end, time).unref()
  else end()
}

export const placeOfLastWords = (key: unknown): TextPlace | undefined => places.get(key as string)?.place
export const useUpLastWords = (key: unknown) => places.delete(key as string)
