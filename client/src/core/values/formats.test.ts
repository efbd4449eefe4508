/*
 * Checks how dates, durations and sizes read, mostly in English, with the clock set to 14:32 on 6
 * May 2026. The language is set once for all tests, so the one that changes to French has to
 * change back. Grouping files by day is checked here as well, since it depends on the same local
 * days.
 */
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import {
  datetimeLocal,
  formatBytes,
  formatDateTimeToPrecise,
  formatDateToHuman,
  formatDurationToHoursMinutesSeconds,
  formatDurationToHoursMinutesSecondsDeciseconds,
  formatRecentDateTime,
} from './formats.ts'
import { changeLocale } from '../i18n/index.ts'
import { groupFilesBy } from '../medias/medias.ts'

beforeAll(() => changeLocale('en'))
// Without a zone this is local time, so the expected texts hold wherever the tests run.
beforeEach(() => vi.setSystemTime('2026-05-06T14:32:00'))

// The clock cuts fractions off while the exact form rounds to tenths: 59.96 stays 0:59 in one and
// carries over to 1:00.0 in the other.
it.each([
  [31, '0:31', '0:31.0'],
  [59.96, '0:59', '1:00.0'],
  [91.7, '1:31', '1:31.7'],
  [3599, '59:59', '59:59.0'],
  [3600, '1:00:00', '1:00:00.0'],
  [3691.9, '1:01:31', '1:01:31.9'],
  [0, '0:01', '0:00.0'],
])('writes %d seconds as %s and %s', (seconds, clock, exact) => {
  expect(formatDurationToHoursMinutesSeconds(seconds)).toBe(clock)
  expect(formatDurationToHoursMinutesSecondsDeciseconds(seconds)).toBe(exact)
})

// 1536 bytes are 1.5 of the second unit, which is written without decimals and so rounds to 2;
// decimals begin with the third.
it.each([
  [0, '0 bytes'],
  [1023, '1,023 bytes'],
  [1536, '2 ko'],
  [1_572_864, '1.5 Mo'],
  [5 * 1024 ** 4, '5 TB'],
])('writes the size %d as %s', (bytes, text) => expect(formatBytes(bytes)).toBe(text))

// One zone on each side of Greenwich: read as midnight there, the date would fall on December 25
// in Lima.
it.each(['America/Lima', 'Pacific/Auckland'])('names a calendar day alike in %s', (zone) => {
  vi.stubEnv('TZ', zone)
  expect(formatDateToHuman('2025-12-26')).toBe('Friday, December 26, 2025')
  vi.unstubAllEnvs()
})

it('tells recent moments as people do', async () => {
  const before = '2026-05-02T10:11:12Z'
  expect(formatRecentDateTime('2026-05-06T14:12:00')).toBe('20 minutes ago')
  // Compared with the other formatter rather than a fixed text, as the hour depends on the zone of
  // the machine.
  expect(formatRecentDateTime(before)).toBe(formatDateTimeToPrecise(before))
  expect(formatRecentDateTime('nothing')).toBe('')
  expect(formatDateToHuman(Date.now())).toMatch(/today/i)
  expect(datetimeLocal(new Date())).toBe('2026-05-06T14:32')
  await changeLocale('fr')
  expect(formatRecentDateTime('2026-05-05T14:12:00')).toBe('Hier, à 14h12')
  expect(formatBytes(1_572_864)).toMatch(/^1,5 /)
  await changeLocale('en')
})

it('groups files by the day on which people saw them come in', () => {
  const file = (name: string, $date_uploaded: string) => ({ $path: name, $date_uploaded })
  // Local times stored in UTC: depending on the zone, the two of May 5 may carry different dates
  // in their texts and still belong together.
  const late = file('late', new Date('2026-05-05T23:30:00').toISOString())
  const early = file('early', new Date('2026-05-05T00:10:00').toISOString())
  const today = file('today', new Date('2026-05-06T00:10:00').toISOString())
  const groups = groupFilesBy([late, today, early], ['$date_created', '$date_uploaded'], 'day')
  expect(groups).toEqual([
    { label: 'May 6, 2026', files: [today] },
    { label: 'May 5, 2026', files: [late, early] },
  ])
})
