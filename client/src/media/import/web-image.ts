/** An image dragged from a page of the web comes as its address. */

const extensions: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
}

/** The address of what was dropped, in the first of its forms that holds one. */
export function addressOf(data: Pick<DataTransfer, 'getData'>): URL | undefined {
  for (const candidate of [
    () => firstLine(data.getData('text/uri-list')),
    () => firstSource(data.getData('text/html')),
    () => data.getData('text/plain'),
  ])
    try {
      return new URL(candidate()!)
    } catch {
      // the next form may hold one
    }
}

const firstLine = (list: string) => list.split(/\r?\n/).find((line) => line && !line.startsWith('#'))

function firstSource(html: string) {
  const image = html.match(/<img\b[^>]*>/gi)?.find((tag) => /src=["']/.test(tag))
  return image?.match(/.*src=(["'])(.*?)\1/s)?.[2]?.replaceAll('&amp;', '&')
}

/** Nothing when the address leads to something else than an image. */
export async function fetchImage(address: URL): Promise<File | undefined> {
  const answer = await fetch(address, { mode: 'cors' })
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
  const body = await answer.blob()
  if (!body.type.startsWith('image/')) return
  const name = address.pathname.split('/').pop() || 'image'
  const extension = extensions[body.type] ?? 'png'
  return new File([body], name.includes('.') ? name : `${name}.${extension}`, { type: body.type })
}
