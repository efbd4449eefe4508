import { isMetaFilename } from '../store/paths.ts'
import { lastSegment } from '#common/paths.ts'
import { placeOfSharedText, type TextPlace } from '#common/shared-texts.ts'

/** How long somebody has to store what they wrote until their right to it ended. */
const time_to_store = 10_000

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

export function endLastWords(writer: object, { thrown_out }: { thrown_out: boolean }) {
  const end = () => {
    for (const [key, one] of places) if (one.writer === writer) places.delete(key)
  }
  if (thrown_out) setTimeout(end, time_to_store).unref()
  else end()
}

export const placeOfLastWords = (key: unknown): TextPlace | undefined => places.get(key as string)?.place
export const useUpLastWords = (key: unknown) => places.delete(key as string)
