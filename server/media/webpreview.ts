import { dev } from '../log/dev-log.ts'
import type { PageCapture, PagePrinting } from '../runtime.ts'
import * as headless from './headless-capture.ts'

const PIXELS_PER_MM = 3.7952

/** Takes a picture of a page as a browser shows it. */
export async function captureScreenshot(capture: PageCapture): Promise<void> {
  try {
    await headless.captureScreenshot(capture)
  } catch (error) {
    dev.error(`No picture of ${capture.url}: ${(error as Error).message}`)
    throw error
  }
}

interface Document extends Omit<PagePrinting, 'bw_pagesize' | 'printToPDF_pagesize'> {
  layout_mode: 'print' | 'screen'
  /** Millimetres in print layout, pixels on the screen. */
  document_width: number
  document_height: number
}

/** Prints a page into a new file of the work folder and gives its path. */
export async function exportToPDFOrImage({
  layout_mode,
  document_width,
  document_height,
  ...printing
}: Document): Promise<string> {
  const [pixels, mm] = layout_mode === 'print' ? [PIXELS_PER_MM, 1] : [1, 1 / PIXELS_PER_MM]
  return headless.exportToPDFOrImage({
    ...printing,
    bw_pagesize: { width: Math.floor(document_width * pixels), height: Math.floor(document_height * pixels) },
    printToPDF_pagesize: { width: document_width * mm, height: document_height * mm },
  })
}
