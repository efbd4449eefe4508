import { rename } from 'node:fs/promises'
import { relative, sep } from 'node:path'
import { dev } from '../../log/dev-log.ts'
import { runtime } from '../../runtime.ts'
import { writeAside } from '../aside.ts'
import { runProcess } from '../run-process.ts'
import { captureScreenshot } from '../webpreview.ts'

/** Shows a media as the preview page of the client draws it. */
export async function captureMediaScreenshot(media: string, screenshot: string) {
  const path_to_media = `/${relative(runtime.pathToUserContent, media).split(sep).join('/')}`
  const query = `path_to_media=${encodeURIComponent(path_to_media)}&previewing_for=node`
  await captureScreenshot({
    url: `${runtime.appInfos.homeURL}/_previewmedia?${query}`,
    full_path_to_thumb: screenshot,
  })
}

/** Shows the first page of a document. */
export async function makePdfScreenshot(media: string, screenshot: string) {
  if (await isPdftoppmAvailable()) {
    try {
      await renderFirstPage(media, screenshot)
      return
    } catch (error) {
      dev.logverbose('pdftoppm failed, falling back to webpreview', (error as Error).message)
    }
  }
  await captureMediaScreenshot(media, screenshot)
}

async function renderFirstPage(media: string, screenshot: string) {
  await writeAside(screenshot, async (aside) => {
    const args = ['-f', '1', '-singlefile', '-png', media, aside]
    await runProcess({ command: 'pdftoppm', args, timeout_ms: 20_000 })
    await rename(`${aside}.png`, aside)
  })
  dev.logverbose('Made PDF thumb with pdftoppm')
}

let is_pdftoppm_available: Promise<boolean> | undefined

/** Asked once: a renderer installed later serves from the next start. */
function isPdftoppmAvailable(): Promise<boolean> {
  is_pdftoppm_available ??= runProcess({
    command: 'pdftoppm',
    args: ['-v'],
    timeout_ms: 5000,
    allow_non_zero_exit: true,
  }).then(
    () => true,
    (error: Error) => {
      dev.logverbose('pdftoppm is not available', error.message)
      return false
    },
  )
  return is_pdftoppm_available
}
