import { readFile } from 'node:fs/promises'
import { dev } from '../../log/dev-log.ts'
import { getPathToUserContent } from '../paths.ts'
import { writeWhole } from './aside.ts'

const MONTH = 30 * 86_400_000
const NOTES = '.bin-purge.json'

/**
 * Tells whether the age of what lies in bins can be trusted. Small computers have no battery for their clock, and one
 * that starts years ahead would empty every bin. So after a jump of more than a month, or a pause as long, bins are
 * left alone for another month.
 */
export async function isClockTrusted(): Promise<boolean> {
  const now = Date.now()
  const full_path = getPathToUserContent(NOTES)
  try {
    const notes = await readFile(full_path, 'utf8').catch(() => '{}')
    const { seen = 0, rests_until = 0 } = JSON.parse(notes) as { seen?: number; rests_until?: number }
    const rest = Math.abs(now - seen) > MONTH ? now + MONTH : rests_until
    await writeWhole(full_path, JSON.stringify({ seen: now, rests_until: rest }))
    return now >= rest
  } catch (error) {
    dev.error('Bins are left as they are, since the date could not be noted:', error)
    return false
  }
}
