import type { FileRecord, SourceMedia } from '#common/records.ts'

export const isWebAddress = (source: string) => source.startsWith('http')

/**
 * Which media a text names: `./name` lies in the publication, `../name` and a bare name in its project. Web addresses
 * name none.
 */
export function referenceOf(source: string): SourceMedia | undefined {
  if (!source || isWebAddress(source)) return undefined
  if (source.startsWith('./')) return { meta_filename: source.slice(2) }
  if (source.startsWith('../')) return { meta_filename_in_project: source.slice(3) }
  return { meta_filename_in_project: source }
}

export type FindMedia = (reference: SourceMedia) => FileRecord | undefined

/**
 * The media that a text names. Pages for readers don't hold the project: there, `beside` the text lie the records of
 * all that it shows.
 */
export function findNamedMedia({
  source,
  beside = [],
  find,
}: {
  source: string
  beside?: readonly SourceMedia[]
  find: FindMedia
}): FileRecord | undefined {
  const reference = referenceOf(source)
  if (!reference) return undefined
  const name = reference.meta_filename_in_project ?? reference.meta_filename
  return (
    find(reference) ??
    beside.find(({ meta_filename_in_project }) => meta_filename_in_project === name)?._media
  )
}
