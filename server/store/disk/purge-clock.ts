import { readFile } from 'node:fs/promises'
import { dev } from '../../log/dev-log.ts'
import { getPathToUserContent } from '../paths.ts'
import { writeWhole } from './aside.ts'

const MONTH = 30 * 86_400_000
const NOTES = '.bin-purge.json'

let seen = 0
let rests_until = 0

/**
 * Tells whether the clock may end what ends by age: what lies in bins, and logins. Small computers have no battery for
 * their clock, and one that starts years ahead would end it all. So after a jump of more than a month, or a pause as
 * long, all is left as it is for another month.
 */
export function isClockTrusted(): boolean {
  const now = Date.now()
  if (Math.abs(now - seen) > MONTH) rests_until = now + MONTH
  seen = now
  return now >= rests_until
}

/** Goes on from what the last run noted, and notes the date for the next one. */
export async function noteDate(): Promise<void> {
  const full_path = getPathToUserContent(NOTES)
  try {
    const notes = await readFile(full_path, 'utf8').catch(() => '{}')
    ;({ seen = 0, rests_until = 0 } = JSON.parse(notes) as { seen?: number; rests_until?: number })
    isClockTrusted()
    await writeWhole(full_path, JSON.stringify({ seen, rests_until }))
  } catch (error) {
    dev.error('Bins and logins are left as they are, since the date could not be noted:', error)
    rests_until = Date.now() + MONTH
  }
}
