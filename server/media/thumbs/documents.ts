import { relative, sep } from 'node:path'
import { dev } from '../../log/dev-log.ts'
import { runtime } from '../../runtime.ts'
import { binAround, keyOfBin } from '../../store/bin-keys.ts'
import { limited } from '../../store/disk/limited.ts'
import { rename } from '../../store/disk/patience.ts'
import { isWanted, writeAside } from '../aside.ts'
import { runProcess } from '../run-process.ts'
import { captureScreenshot } from '../webpreview.ts'

/** Shows a media as the preview page of the client draws it. */
export async function captureMediaScreenshot(media: string, screenshot: string) {
  const path = relative(runtime.pathToUserContent, media).split(sep).join('/')
  const query = new URLSearchParams({ path_to_media: `/${path}`, previewing_for: 'node' })
  const bin = binAround(path)
  if (bin !== undefined) query.set('bin_key', keyOfBin(bin))
  await captureScreenshot({
    url: `${runtime.appInfos.homeURL}/_previewmedia?${query}`,
    full_path_to_thumb: screenshot,
  })
}

/** Shows the first page of a document. */
export async function makePdfScreenshot(media: string, screenshot: string) {
  try {
    await renderFirstPage(media, screenshot)
  } catch (error) {
    if (!isWanted()) throw error
    dev.logverbose('pdftoppm failed, falling back to webpreview', (error as Error).message)
    await captureMediaScreenshot(media, screenshot)
  }
}

/** A few bytes can declare a page as large as a field, and its picture takes memory by the square metre. */
const rendering = limited(2)
const poster = { points: 3400, pixels: 7000 }

async function renderFirstPage(media: string, screenshot: string) {
  await writeAside(screenshot, async (aside) => {
    await rendering(async () => {
      const is_large = (await longestSide(media)) > poster.points
      const bounds = is_large ? ['-scale-to', `${poster.pixels}`] : []
      const args = ['-f', '1', '-singlefile', '-png', ...bounds, media, aside]
      await runProcess({ command: 'pdftoppm', args, timeout_ms: 20_000 })
    })
    await rename(`${aside}.png`, aside)
  })
  dev.logverbose('Made PDF thumb with pdftoppm')
}

/** Of the first page, in points. */
async function longestSide(media: string): Promise<number> {
  const { stdout } = await runProcess({ command: 'pdfinfo', args: ['-f', '1', '-l', '1', media] })
  const [, width, height] = /^Page +1 size: +([\d.]+) x ([\d.]+)/m.exec(stdout) ?? []
  return Math.max(Number(width), Number(height)) || Infinity
}
