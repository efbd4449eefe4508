/*
 * Writes dates, durations and sizes as texts for people, in the language that is set at the time
 * of the call. Full dates go through one function that reads a lone calendar day as local and
 * shares its formatters through a cache. Recent moments are counted in local calendar days first,
 * and only those of today in hours, minutes or seconds. Durations are given in seconds and sizes
 * in bytes.
 */
import { language, t } from '../i18n/index.ts'

type Time = Date | string | number

/** A calendar day given alone is that day everywhere, not its midnight in Greenwich. */
const toMoment = (date: Time) => new Date(/^\d{4}-\d\d-\d\d$/.test(String(date)) ? `${date}T00:00` : date)

/** Long lists show hundreds of dates, and each formatter takes longer to make than to use. */
const formatters = new Map<string, Intl.DateTimeFormat>()

/**
 * Makes a formatter on first use and keeps it under language, offset and options. The offset is
 * that of the moment itself, so summer and winter dates may have separate entries.
 */
function formatterFor(moment: Date, options?: Intl.DateTimeFormatOptions) {
  // A formatter stays in the time zone in which it was made.
  const key = [language.value, moment.getTimezoneOffset(), JSON.stringify(options)].join()
  const formatter = formatters.get(key) ?? new Intl.DateTimeFormat(language.value, options)
  formatters.set(key, formatter)
  return formatter
}

export function formatDate(date: Time, options?: Intl.DateTimeFormatOptions) {
  const moment = toMoment(date)
  // `format` of an Intl formatter throws on an invalid date, so the text is given here instead.
  return isNaN(+moment) ? 'Invalid Date' : formatterFor(moment, options).format(moment)
}

export const formatTime = (date: Time, options?: Intl.DateTimeFormatOptions) =>
  new Date(date).toLocaleTimeString(language.value, options)

const day = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' } as const
const precise_day = { day: 'numeric', month: 'numeric', year: 'numeric' } as const
const time = { hour: 'numeric', minute: 'numeric', second: 'numeric' } as const

export function formatDateToHuman(date: Time) {
  // Compares local days. An invalid date never equals today and goes on to `formatDate`, which has
  // a text for it.
  const is_today = toMoment(date).toDateString() === new Date().toDateString()
  return is_today ? t('today') : formatDate(date, day)
}

export const formatDateTimeToHuman = (date: Time) => formatDate(date, { ...day, ...time })
export const formatDateToPrecise = (date: Time) => formatDate(date, precise_day)
export const formatDateTimeToPrecise = (date: Time) => formatDate(date, { ...precise_day, ...time })

/** How long ago today, the hour yesterday, else the date. */
export function formatRecentDateTime(date: Time) {
  const moment = new Date(date)
  if (isNaN(+moment)) return ''
  // Rounded, because a day on which the clocks change has 23 or 25 hours: 23 / 24 is 0.96 and has
  // to count as 1.
  const days = Math.round((midnight(new Date()) - midnight(moment)) / 86_400_000)
  // Negative for the past, which makes it "ago": 14:12 seen at 14:32 gives -1200 seconds, hence 20
  // minutes ago.
  if (days === 0) return relativeTime((+moment - Date.now()) / 1000)
  // Days to come are negative here, so tomorrow is also written as a full date.
  if (days !== 1) return formatDateTimeToPrecise(moment)
  const [hours, minutes] = [moment.getHours(), moment.getMinutes()].map(twoDigits)
  return language.value === 'fr'
    ? `Hier, à ${hours}h${minutes}`
    : `Yesterday, at ${formatTime(moment, { hour: '2-digit', minute: '2-digit' })}`
}

/**
 * `setHours` changes the date it is called on, so it works on a copy; it returns milliseconds,
 * ready to subtract.
 */
const midnight = (date: Date) => new Date(date).setHours(0, 0, 0, 0)
const twoDigits = (number: number) => String(number).padStart(2, '0')

function relativeTime(exact: number) {
  const seconds = Math.round(exact)
  const format = new Intl.RelativeTimeFormat(language.value, { numeric: 'auto' })
  // The unit is chosen before rounding to it, by the absolute value, so that past and future
  // moments are treated alike.
  if (Math.abs(seconds) < 60) return format.format(seconds, 'second')
  if (Math.abs(seconds) < 3600) return format.format(Math.round(seconds / 60), 'minute')
  return format.format(Math.round(seconds / 3600), 'hour')
}

/** Local date and time as date-time inputs take them. */
export function datetimeLocal(date: Time) {
  const moment = new Date(date)
  // `toISOString` writes UTC, so the moment is first shifted by the offset: two hours east of
  // Greenwich that is -120 minutes, and two hours are added. Sixteen characters end with the
  // minutes. An invalid date throws here.
  return new Date(+moment - moment.getTimezoneOffset() * 60_000).toISOString().slice(0, 16)
}

/**
 * Whole hours, minutes and seconds, with fractions cut off: 3691.9 gives 1, 1 and 31. Hours don't
 * turn into days, so 90000 gives 25 of them.
 */
const parts = (seconds: number) => [
  Math.floor(seconds / 3600),
  Math.floor((seconds % 3600) / 60),
  Math.floor(seconds % 60),
]

/** `1:01:31`. What lasts less than a second still reads as one, unless `round_zero` is false. */
export function formatDurationToHoursMinutesSeconds(seconds: number, round_zero = true) {
  const [hours, minutes, secs] = parts(round_zero && seconds < 1 ? 1 : seconds) as [number, number, number]
  return hours ? `${hours}:${twoDigits(minutes)}:${twoDigits(secs)}` : `${minutes}:${twoDigits(secs)}`
}

/** `1:01:31.9` */
export function formatDurationToHoursMinutesSecondsDeciseconds(seconds: number) {
  // Rounding to tenths comes first so that it can carry: 59.96 becomes 600 tenths, hence 1:00 and
  // .0. Rounding only the last digit would leave the seconds at 59.
  const tenths = Math.round(seconds * 10)
  return `${formatDurationToHoursMinutesSeconds(tenths / 10, false)}.${tenths % 10}`
}

/** `1 hr 1 min 1 sec`, in the words of the browser's own language. */
export function formatDurationToHuman(duration: number) {
  const [hours, minutes, seconds] = parts(duration) as [number, number, number]
  const unit = (number: number, unit: string) =>
    number.toLocaleString(undefined, { style: 'unit', unit, unitDisplay: 'short' })
  // Zero minutes are kept between hours and seconds, zero seconds only when nothing else is there:
  // 3600 gives hours and minutes, 0 gives seconds alone.
  return [
    hours > 0 && unit(hours, 'hour'),
    (minutes > 0 || hours > 0) && unit(minutes, 'minute'),
    (seconds > 0 || (!hours && !minutes)) && unit(seconds, 'second'),
  ]
    .filter(Boolean)
    .join(' ')
}

export function formatBytes(bytes: number, decimals = 2) {
  const units = [t('bytes'), t('kb'), t('mb'), t('gb'), 'TB', 'PB', 'EB', 'ZB', 'YB']
  // The power of 1024 that fits, which also picks the unit: 1,572,864 gives 2 and so 1.5 of the
  // third. Zero has no finite logarithm and stays with bytes.
  const size = bytes > 0 ? Math.floor(Math.log(bytes) / Math.log(1024)) : 0
  const number = (bytes / 1024 ** size).toLocaleString(language.value, {
    maximumFractionDigits: size < 2 ? 0 : decimals || 2,
  })
  return `${number} ${units[size]}`
}
