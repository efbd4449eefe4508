/*
 * Sends a text to Nominatim's search and turns its answers into places with numeric coordinates.
 * The request races a timer of ten seconds, so the caller gets an error when no response begins in
 * time, when the status isn't a success or when the signal aborts.
 */
import { language } from '@/core/i18n/index.ts'

export interface FoundPlace {
  name: string
  longitude: number
  latitude: number
  /** Its edges in degrees. */
  bounds?: { south: number; north: number; west: number; east: number }
}

interface Answer {
  display_name: string
  lon: string
  lat: string
  /** South, north, west, east. */
  boundingbox?: string[]
}

const service = 'https://nominatim.openstreetmap.org/search'
const PATIENCE_MS = 10_000

/** Asks a service on the internet where something is; without internet it fails soon. */
export async function searchPlaces(text: string, signal: AbortSignal): Promise<FoundPlace[]> {
  const query = new URLSearchParams({
    q: text,
    format: 'json',
    addressdetails: '1',
    limit: '5',
    countrycodes: '',
    viewbox: '',
    'accept-language': language.value === 'fr' ? 'fr-FR' : 'en-US',
  })
  // This promise only rejects. When it does so after the race is decided, nothing happens, since
  // the race already handles it.
  const too_late = new Promise<never>((_resolve, reject) =>
    setTimeout(() => reject(new Error('The search for places doesn’t answer')), PATIENCE_MS),
  )
  const answer = await Promise.race([fetch(`${service}?${query}`, { signal }), too_late])
  if (!answer.ok) throw new Error(`The search for places answered with ${answer.status}`)
  return ((await answer.json()) as Answer[]).map(({ display_name, lon, lat, boundingbox }) => {
    // Without a box all four are undefined, and the check below then leaves out bounds altogether.
    const [south, north, west, east] = (boundingbox ?? []).map(Number) as [number, number, number, number]
    return {
      name: display_name,
      longitude: Number(lon),
      latitude: Number(lat),
      bounds: boundingbox && { south, north, west, east },
    }
  })
}
