import { Parser } from 'htmlparser2'
import { dev } from '../../log/dev-log.ts'
import { threads } from '../../store/disk/aside.ts'
import { limited } from '../../store/disk/queues.ts'
import { downloadFileFromUrl } from '../../store/transfer/download.ts'
import { isAdmitted, readLink } from '../../store/transfer/links.ts'
import { askOutside } from '../../store/transfer/outside.ts'
import { writeAside } from '../aside.ts'
import { captureScreenshot } from '../webpreview.ts'
import { checkImage } from '../images.ts'

/** No more than names are looked up at once: a link's time runs while it waits for its own. */
const reading = limited(threads / 2)
const PAGE_TIMEOUT_MS = 10_000
const PAGE_SIZE = 5 * 1024 * 1024
/** The parser moves all elements that are open for each new one: a page of a hundred thousand held up everybody. */
const MOST_OPEN = 1000

/** Where pages name the picture that stands for them, best first. */
const places = ['property og:image', 'property og:image:url', 'property image', 'name og:image']

/** Shows a web link by the picture that its page offers, or else by the page itself. */
export async function makeLinkScreenshot(media: string, screenshot: string) {
  const page = await reading(() => takePicture(media, screenshot))
  if (page) await captureScreenshot({ ...page, full_path_to_thumb: screenshot })
}

/** Takes the picture that the page offers, or else tells where the page is. */
async function takePicture(media: string, screenshot: string) {
  const url = await readLink(media)
  const for_network = isAdmitted(url)

  const { image, base_url } = await getPageMetadata({ url, for_network })
  if (image) {
    try {
      await writeAside(screenshot, async (aside) => {
        await downloadFileFromUrl({
          ...{ url: image, base_url, for_network, destination_path: aside },
          max_file_size_in_mo: 50,
        })
        await checkImage(aside)
      })
      return undefined
    } catch (error) {
      dev.error(`The preview picture of ${url} is not usable:`, error)
    }
  }
  return { url, for_network }
}

/** The address of the picture that a page offers for itself, when it has one, as the page writes it. */
export async function getPageMetadata({
  url,
  for_network,
}: {
  url: string
  for_network: boolean
}): Promise<{ image?: string; base_url: string }> {
  const answer = await askOutside(url, { signal: AbortSignal.timeout(PAGE_TIMEOUT_MS), for_network })
  const found = new Map<string, string>()
  let open = 0
  const parser = new Parser({
    onclosetag: () => void open--,
    onopentag(name, { content, ...attributes }) {
      open++
      if (name !== 'meta' || !content) return
      for (const place of places) {
        const [attribute, value] = place.split(' ') as [string, string]
        if (attributes[attribute] === value && !found.has(place)) found.set(place, content)
      }
    },
  })
  let size = 0
  const text = new TextDecoder()
  for await (const chunk of answer.body) {
    parser.write(text.decode(chunk, { stream: true }))
    size += chunk.length
    if (size >= PAGE_SIZE || open > MOST_OPEN || found.has(places[0]!)) break
  }
  return { image: places.map((place) => found.get(place)).find(Boolean), base_url: answer.url.href }
}
