import type { FileRecord } from '#common/records.ts'
import { formatDate, formatDurationToHoursMinutesSeconds } from '../values/formats.ts'

const heavy_formats =
  '.heic .cr3 .cr2 .raf .dng .rwl .nef .rw2 .x3f .arw .tif .tiff .webp ' +
  '.amr .wma .aif .flac .ac3 .opus .alac .flv .mov .avi .mkv .wmv .qt'
const light_formats = '.webm .weba .mp4 .jpeg .jpg .png .wav .ogg .mp3 .aac .m4a'

const endsWithOneOf = (formats: string, filename = '') =>
  formats.split(' ').some((extension) => filename.toLowerCase().endsWith(extension))

/** Formats that many browsers can't show, or that are needlessly large. */
export const fileShouldBeOptimized = ({ filename }: { filename?: string }) =>
  endsWithOneOf(heavy_formats, filename)

export const fileCanBeOptimized = ({ filename }: { filename?: string }) =>
  endsWithOneOf(`${heavy_formats} ${light_formats}`, filename)

/** How long a film or sound lasts; false for media that have no duration. */
export function displayDuration({ media }: { media: FileRecord }): string | false {
  if (media.$type !== 'video' && media.$type !== 'audio') return false
  const duration = media.$infos?.duration
  return duration ? formatDurationToHoursMinutesSeconds(duration) : '•:••'
}

/** Files under the day, month or year of the first date field that they have, newest first. */
export function groupFilesBy(files: FileRecord[], fields: string[], unit: 'day' | 'month' | 'year') {
  const groups = new Map<number, FileRecord[]>()
  for (const file of files) {
    const field = fields.find((field) => Object.hasOwn(file, field))
    const date = new Date(field ? file[field] : NaN)
    const month = unit === 'year' ? 0 : date.getMonth()
    const start = +new Date(date.getFullYear(), month, unit === 'day' ? date.getDate() : 1)
    const group = groups.get(start)
    if (group) group.push(file)
    else groups.set(start, [file])
  }
  const label = (start: number) =>
    unit === 'year'
      ? String(new Date(start).getFullYear())
      : formatDate(start, { year: 'numeric', month: 'long', ...(unit === 'day' && { day: 'numeric' }) })
  return [...groups].sort(([a], [b]) => b - a).map(([start, files]) => ({ label: label(start), files }))
}
