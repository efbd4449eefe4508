import type { Fields } from '#common/records.ts'

/** A file and its fields as the server reads them: the file first, then the fields as text. */
export function formOf({
  file,
  filename,
  additional_meta,
}: {
  file: Blob
  filename: string
  additional_meta?: Fields
}) {
  const form = new FormData()
  form.append('file', file, filename)
  if (additional_meta) form.append(filename, JSON.stringify(additional_meta))
  return form
}
