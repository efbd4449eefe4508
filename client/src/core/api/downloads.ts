import type { HttpAnswer } from './http.ts'

/** Has the browser keep an answer as a file, under the name that the server gives it. */
export function save({ data, headers }: HttpAnswer<Blob>, otherwise: string) {
  const [, name] = headers['content-disposition']?.match(/filename="(.*)"/) ?? []
  saveAs(data, name || otherwise)
}

export function saveAs(file: Blob, filename: string) {
  const href = URL.createObjectURL(file)
  const link = Object.assign(document.createElement('a'), { href, download: filename })
  document.body.append(link)
  link.click()
  link.remove()
  // Some browsers read the file only after the click has ended.
  setTimeout(() => URL.revokeObjectURL(href), 60_000)
}
