import { relative, sep } from 'node:path'
import { dev } from '../../log/dev-log.ts'
import { runtime } from '../../runtime.ts'
import { binAround, keyOf } from '../../store/address-keys.ts'
import { limited } from '../../store/disk/queues.ts'
import { rename } from '../../store/disk/patience.ts'
import { isWanted, writeAside } from '../aside.ts'
import { inMemory, runProcess } from '../run-process.ts'
import { captureScreenshot } from '../webpreview.ts'

/** Shows a media as the preview page of the client draws it. */
export async function captureMediaScreenshot(media: string, screenshot: string) {
  const path = relative(runtime.pathToUserContent, media).split(sep).join('/')
  const query = new URLSearchParams({ path_to_media: `/${path}`, previewing_for: 'node' })
  const bin = binAround(path)
  if (bin !== undefined) query.set('bin_key', keyOf(bin))
  await captureScreenshot({
    url: `${runtime.appInfos.homeURL}/_previewmedia?${query}`,
    full_path_to_thumb: screenshot,
  })
}

/** Shows the first page of a document in a picture whose longer side has so many pixels. */
export async function makePdfScreenshot(media: string, screenshot: string, pixels: number) {
  try {
    await renderFirstPage(media, screenshot, pixels)
  } catch (error) {
    if (!isWanted()) throw error
    dev.logverbose('pdftoppm failed, falling back to webpreview', (error as Error).message)
    await captureMediaScreenshot(media, screenshot)
  }
}

/** A page of a few lines can lay a hundred pictures of its size over one another. */
const rendering = limited(2)
const MOST_KILOBYTES = 1_000_000

async function renderFirstPage(media: string, screenshot: string, pixels: number) {
  await writeAside(screenshot, async (aside) => {
    const args = ['-f', '1', '-singlefile', '-png', '-scale-to', `${pixels}`, media, aside]
    const program = inMemory(MOST_KILOBYTES, 'pdftoppm', args)
    await rendering(() => runProcess({ ...program, timeout_ms: 20_000 }))
    await rename(`${aside}.png`, aside)
  })
  dev.logverbose('Made PDF thumb with pdftoppm')
}
