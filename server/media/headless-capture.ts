import { createHash, X509Certificate } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, BrowserContextOptions, Page } from 'playwright-core'
import { CodedError } from '#common/errors.ts'
import { dev } from '../log/dev-log.ts'
import { maskSecrets } from '../log/secrets.ts'
import { runtime, type PageCapture, type PagePrinting } from '../runtime.ts'
import { createUniqueFilenameInCache } from '../store/disk/work-folder.ts'
import { writeAside } from './aside.ts'
import { findBrowser } from './browser.ts'
import { limited } from './limited.ts'

const READY_WITHIN_MS = 15_000
const SETTLED_AFTER_MS = 400

/** Each capture is a browser of its own. */
const capture = limited(3)
const browsers = new Set<Browser>()

export async function captureScreenshot({ url, full_path_to_thumb }: PageCapture): Promise<void> {
  const late = new CodedError('timeout', 'Failed to capture screenshot')
  await inBrowser({ url, limit_ms: 20_000, late }, async (browser) => {
    // Many sites show themselves at once to those who make previews of links.
    const page = await openPage(browser, {
      userAgent: 'facebookexternalhit/1.1',
      viewport: { width: 824, height: 808 },
    })
    await page.goto(url, { timeout: 60_000 })
    await untilReady(page)
    const type = full_path_to_thumb.endsWith('.png') ? 'png' : 'jpeg'
    const clip = { x: 12, y: 8, width: 800, height: 800 }
    await writeAside(full_path_to_thumb, (aside) => page.screenshot({ path: aside, type, clip }))
  })
}

export async function exportToPDFOrImage({
  url,
  recipe,
  bw_pagesize,
  printToPDF_pagesize: { width, height },
  number_of_pages_to_export,
  reportProgress,
}: PagePrinting): Promise<string> {
  const late = new CodedError(
    'failed_to_capture_media_screenshot_page-timeout',
    'Failed to capture media screenshot',
  )
  reportProgress(5)
  return inBrowser({ url, limit_ms: 120_000, late }, async (browser) => {
    reportProgress(10)
    const page = await openPage(browser, { viewport: bw_pagesize })
    reportProgress(30)
    await page.goto(url, { waitUntil: 'networkidle', timeout: 0 })
    reportProgress(45)
    await untilReady(page)
    await page.emulateMedia({ media: 'print' })
    reportProgress(70)
    const path = await createUniqueFilenameInCache(recipe)
    if (recipe === 'pdf') {
      const pageRanges = number_of_pages_to_export ? `1-${number_of_pages_to_export}` : undefined
      await page.pdf({ path, printBackground: true, width: `${width}mm`, height: `${height}mm`, pageRanges })
    } else await page.screenshot({ path, clip: { x: 0, y: 0, ...bw_pagesize } })
    reportProgress(100)
    return path
  })
}

interface Limits {
  url: string
  limit_ms: number
  /** The failure when the time is over. */
  late: CodedError
}

/** Runs work in a browser of its own, which is gone afterwards, whatever happens. */
async function inBrowser<Result>(
  { url, limit_ms, late }: Limits,
  work: (browser: Browser) => Promise<Result>,
): Promise<Result> {
  return capture(async () => {
    const browser = await launch(url)
    browsers.add(browser)
    let is_late = false
    const watchdog = setTimeout(() => {
      is_late = true
      dev.error(`page timeout for ${url}`)
      void browser.close()
    }, limit_ms)
    try {
      return await work(browser)
    } catch (error) {
      throw is_late ? late : firstLineOf(error as Error)
    } finally {
      clearTimeout(watchdog)
      browsers.delete(browser)
      await browser.close()
    }
  })
}

async function launch(url: string): Promise<Browser> {
  // 50 MB that a server without captures never needs
  const { chromium } = await import('playwright-core')
  const is_root = process.getuid?.() === 0
  const is_own = url.startsWith(`${runtime.appInfos.homeURL}/`)
  return chromium.launch({
    executablePath: findBrowser(),
    chromiumSandbox: !is_root,
    args: ['--font-render-hinting=none', ...(is_own ? trustInOwnCertificate() : [])],
    // The server ends its captures itself.
    ...{ handleSIGINT: false, handleSIGTERM: false, handleSIGHUP: false },
  })
}

/** Nobody has vouched for the certificate that an installation makes for itself; every other must be in order. */
function trustInOwnCertificate(): string[] {
  if (!runtime.certificate) return []
  const key = new X509Certificate(runtime.certificate).publicKey.export({ type: 'spki', format: 'der' })
  const digest = createHash('sha256').update(key).digest('base64')
  return [`--ignore-certificate-errors-spki-list=${digest}`]
}

async function openPage(browser: Browser, options: BrowserContextOptions): Promise<Page> {
  const context = await browser.newContext({ deviceScaleFactor: 2, ...options })
  // In place before the page's own scripts: it may be ready before it has loaded.
  await context.addInitScript(() => {
    const page = globalThis as unknown as PageWindow
    page.ready_for_export = new Promise((resolve) =>
      page.addEventListener('READY_FOR_EXPORT', ({ detail }) => detail?.ready === true && resolve()),
    )
  })
  return context.newPage()
}

interface PageWindow {
  ready_for_export?: Promise<void>
  addEventListener(name: string, listener: (event: { detail?: { ready?: unknown } }) => void): void
}

/** Waits until the page says that it is laid out, but never long: most pages of the web say nothing. */
async function untilReady(page: Page) {
  const began = Date.now()
  const told = page
    .evaluate(() => (globalThis as unknown as PageWindow).ready_for_export ?? new Promise(() => {}))
    .then(
      () => dev.log(`ready signal received after ${Date.now() - began}ms`),
      () => {},
    )
  await Promise.race([told, wait(READY_WITHIN_MS, undefined, { ref: false })])
  await wait(SETTLED_AFTER_MS)
}

/** The library adds a log of what it did, and names the address, which may carry a token. */
function firstLineOf(error: Error): Error {
  return new Error(maskSecrets(error.message.split('\n')[0]!))
}

export async function onExit() {
  await Promise.all([...browsers].map((browser) => browser.close()))
}
