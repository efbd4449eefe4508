import { createWriteStream } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { totalmem } from 'node:os'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, BrowserContextOptions, CDPSession } from 'playwright-core'
import { codeOf, CodedError, type ErrorRecord } from '#common/errors.ts'
import { dev } from '../log/dev-log.ts'
import { maskSecrets } from '../log/secrets.ts'
import { runtime, type PageCapture, type PagePrinting } from '../runtime.ts'
import { whileThereIsRoom } from '../store/disk/free-space.ts'
import { discard } from '../store/disk/patience.ts'
import { limited } from '../store/disk/queues.ts'
import { createUniqueFilenameInCache } from '../store/disk/work-folder.ts'
import { demandWanted, isWanted, untilUnwanted, writeAside } from './aside.ts'
import { canStart, findBrowser, trustInOwnCertificate } from './browser.ts'
import { outsideProxy } from './outside-proxy.ts'
import { expectToTake } from './turns.ts'

/** Milliseconds. */
export const patience = {
  /** For the first word of a page. Most pages of the web say nothing. */
  silence: 15_000,
  /** For what is drawn after a page said that it is ready. */
  settling: 400,
  screenshot: 20_000,
  print: 120_000,
}
/** A page that has said "not ready" will say more. A book of hundreds of pages takes minutes. */
const patience_with_unready = { screenshot: 60_000, print: 600_000 }

/** Enough for posters. The browser hands pictures over as texts, and one with five times as many took two gigabytes. */
const MOST_PIXELS = 30_000_000

/** Each is a browser of its own. */
const screenshots = limited(2)
const browsers = new Set<Browser>()

export const captureScreenshot = (wish: PageCapture): Promise<void> => screenshots(() => screenshotOf(wish))

async function screenshotOf({ url, full_path_to_thumb, for_network }: PageCapture) {
  const late = new CodedError('timeout', 'Failed to capture screenshot')
  await inBrowser(
    { url, for_network, limit_ms: patience.screenshot, late },
    async (browser, allowMoreTime) => {
      // Many sites show themselves at once to those who make previews of links.
      const { page, untilReady } = await openPage(
        browser,
        { userAgent: 'facebookexternalhit/1.1', viewport: { width: 824, height: 808 } },
        // Our own always says when it is ready, however long a busy server takes to bring it.
        isOwn(url) ? { ready: false } : undefined,
      )
      await page.goto(url, { timeout: 60_000 })
      await untilReady(() => allowMoreTime(patience_with_unready.screenshot))
      const type = full_path_to_thumb.endsWith('.png') ? 'png' : 'jpeg'
      const clip = { x: 12, y: 8, width: 800, height: 800 }
      await writeAside(full_path_to_thumb, (aside) => page.screenshot({ path: aside, type, clip }))
    },
  )
}

export async function exportToPDFOrImage({
  url,
  recipe,
  bw_pagesize,
  printToPDF_pagesize: { width, height },
  pages: pageRanges,
  reportProgress,
}: PagePrinting): Promise<string> {
  const late = new CodedError(
    'failed_to_capture_media_screenshot_page-timeout',
    'Failed to capture media screenshot',
  )
  reportProgress(5)
  return inBrowser({ url, limit_ms: patience.print, late }, async (browser, allowMoreTime) => {
    reportProgress(10)
    const deviceScaleFactor = Math.min(2, Math.sqrt(MOST_PIXELS / (bw_pagesize.width * bw_pagesize.height)))
    const options = { viewport: bw_pagesize, deviceScaleFactor }
    const { page, session, untilReady } = await openPage(browser, options)
    reportProgress(30)
    await page.goto(url, { waitUntil: 'domcontentloaded', timeout: 0 })
    reportProgress(45)
    await whileMoving({ from: 45, to: 70, reportProgress }, () =>
      untilReady(() => allowMoreTime(patience_with_unready.print)),
    )
    await page.emulateMedia({ media: 'print' })
    reportProgress(70)
    const path = await createUniqueFilenameInCache(recipe)
    // a slow machine that has laid out hundreds of pages needs as long again to print them
    allowMoreTime(2 * patience_with_unready.print)
    const made = whileMoving({ from: 70, to: 100, reportProgress }, async () => {
      if (recipe === 'png') return page.screenshot({ path, clip: { x: 0, y: 0, ...bw_pagesize } })
      return print(session, path, { paperWidth: inInches(width), paperHeight: inInches(height), pageRanges })
    })
    await made.catch(async (error) => {
      await discard(dirname(path))
      throw error
    })
    reportProgress(100)
    return path
  })
}

/** Of millimetres with 3.78 pixels each, so that pages fill their sheets. */
const inInches = (mm: number) => (mm * 3.78) / 96

/** Writes a print piece by piece: the library would hold all of it, and one of 500 MB took 1.3 GB. */
async function print(session: CDPSession, path: string, sheets: object) {
  const { stream: handle = '' } = await session.send('Page.printToPDF', {
    ...{ transferMode: 'ReturnAsStream', printBackground: true },
    ...{ marginTop: 0, marginBottom: 0, marginLeft: 0, marginRight: 0 },
    // with notes about each of its words, a book is ten times as large
    generateTaggedPDF: false,
    ...sheets,
  })
  async function* read() {
    for (let is_whole = false; !is_whole;) {
      const { data, eof, base64Encoded } = await session.send('IO.read', { handle, size: 1_048_576 })
      yield Buffer.from(data, base64Encoded ? 'base64' : 'utf8')
      is_whole = eof
    }
  }
  await pipeline(read, whileThereIsRoom(dirname(path)), createWriteStream(path))
}

interface Part {
  from: number
  to: number
  reportProgress: (percent: number) => void
}

/** Nobody knows how long a page takes, so the progress slows down towards the end of its part. */
async function whileMoving<Result>({ from, to, reportProgress }: Part, work: () => Promise<Result>) {
  let progress = from
  const steps = setInterval(() => reportProgress((progress += (to - progress) / 30)), 2000)
  try {
    return await work()
  } finally {
    clearInterval(steps)
  }
}

interface Limits {
  url: string
  for_network?: boolean
  limit_ms: number
  /** The failure when the time is over. */
  late: CodedError
}

/** Runs work in a browser of its own, which is gone afterwards, whatever happens. */
async function inBrowser<Result>(
  { url, for_network, limit_ms, late }: Limits,
  work: (browser: Browser, allowMoreTime: (limit_ms: number) => void) => Promise<Result>,
): Promise<Result> {
  demandWanted()
  const browser = await launch(url, for_network)
  browsers.add(browser)
  const { signal } = untilUnwanted()
  signal?.addEventListener('abort', () => void browser.close())
  /** Why it was ended: what the library says of that depends on the moment. */
  let reason: Error | undefined
  const stopWatching = watchMemory(browser, isOwn(url), () => {
    reason = new Error('The page was closed, since it took too much memory')
  })
  const began = Date.now()
  let watchdog: NodeJS.Timeout | undefined
  function allow(limit_ms: number) {
    clearTimeout(watchdog)
    watchdog = setTimeout(endLate, began + limit_ms - Date.now())
  }
  function endLate() {
    reason = late
    dev.error(`page timeout for ${url}`)
    void browser.close()
  }
  allow(limit_ms)
  try {
    demandWanted()
    return await work(browser, allow)
  } catch (error) {
    throw reason ?? firstLineOf(error as Error)
  } finally {
    clearTimeout(watchdog)
    stopWatching()
    browsers.delete(browser)
    await browser.close()
  }
}

/** Five browsers at once leave something to all else. */
export const memory = { most_kilobytes: Math.max(1_500_000, totalmem() / 1024 / 6) }

const ending = limited(1)

/** Ends a browser that a page, or one in its frames, fills with gigabytes: the system might end the server instead. */
function watchMemory(browser: Browser, is_own: boolean, onTooMuch: () => void): () => void {
  const session = browser.newBrowserCDPSession()
  session.catch(() => {}) // it has ended already
  async function look() {
    const { processInfo } = await (await session).send('SystemInfo.getProcessInfo')
    const sizes = await Promise.all(processInfo.map(({ id }) => kilobytesOf(id)))
    const size = sizes.reduce((sum, size) => sum + size, 0)
    const end = () => {
      onTooMuch()
      return browser.close()
    }
    if (!is_own && size > memory.most_kilobytes) return end()
    // What a class prints may take more where enough is left: also when another one has ended.
    if (!is_own || size <= memory.most_kilobytes / 3) return
    await ending(async () => {
      if (process.availableMemory() > totalmem() / 4) return
      // beside others, it gives way once, and begins anew when no other large one is under way
      if (browsers.size > 1) expectToTake(Infinity)
      if (!isWanted()) await browser.close()
      else if (size > memory.most_kilobytes) await end()
    })
  }
  const watch = setInterval(() => void look().catch(() => {}), 100)
  return () => clearInterval(watch)
}

/** What a process holds for itself, or shares with others of its browser; only Linux tells. */
async function kilobytesOf(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '')
  return [...status.matchAll(/^Rss(?:Anon|Shmem):\s*(\d+)/gm)].reduce(
    (sum, [, size]) => sum + Number(size),
    0,
  )
}

/**
 * A page may keep all cores busy with hundreds of threads, and a class's photos would wait for a minute: like films, a
 * browser gets what the class leaves, from its first moment. One with the right to would raise its pages again.
 */
const GIVING_WAY = `#!/bin/sh
for_good='setpriv --bounding-set -sys_nice'
$for_good true 2> /dev/null || for_good=
exec $for_good nice -n 10 "$browser" "$@"
`

const isOwn = (url: string) => url.startsWith(`${runtime.appInfos.homeURL}/`)

async function launch(url: string, for_network = false): Promise<Browser> {
  // 50 MB that a server without captures never needs
  const { chromium } = await import('playwright-core')
  const is_root = process.getuid?.() === 0
  const is_own = isOwn(url)
  // a book may show other pages in frames: of this machine, it reaches us alone
  const bypass = is_own ? runtime.appInfos.homeURL.replace(/^.*\/\//, '<-loopback>,') : undefined
  const browser = findBrowser()
  // the library starts nothing but a file, and Windows no such one
  const starter = await createUniqueFilenameInCache('sh')
  await writeFile(starter, GIVING_WAY, { mode: 0o700 })
  const gives_way = browser && process.platform !== 'win32' && canStart(starter)
  const closed = new AbortController()
  const { signal } = closed
  const launched = chromium.launch({
    executablePath: gives_way ? starter : browser,
    env: { ...process.env, browser },
    chromiumSandbox: !is_root,
    args: [
      '--font-render-hinting=none',
      // calls between browsers would pass the proxy by
      '--webrtc-ip-handling-policy=disable_non_proxied_udp',
      ...(is_own ? trustInOwnCertificate() : []),
    ],
    proxy: { server: await outsideProxy({ for_network, signal }), bypass },
    // The server ends its captures itself.
    ...{ handleSIGINT: false, handleSIGTERM: false, handleSIGHUP: false },
  })
  const close = () => closed.abort()
  launched.then((browser) => browser.once('disconnected', close), close)
  return launched.finally(() => discard(dirname(starter)))
}

/** What a page says of itself, by the event READY_FOR_EXPORT. */
interface Word extends ErrorRecord {
  ready: boolean
  /** It can't show what it should. */
  error?: string
}

/**
 * Opens a page that is asked for its last word. It is given no way to call us: the library lets any page, and any frame in
 * it, end the server by a call that makes no sense.
 */
async function openPage(browser: Browser, options: BrowserContextOptions, last_word?: Word) {
  const context = await browser.newContext({ deviceScaleFactor: 2, acceptDownloads: false, ...options })
  // In place before the page's own scripts: it may be ready before it has loaded.
  await context.addInitScript(() => {
    const page = globalThis as unknown as PageWindow
    page.addEventListener('READY_FOR_EXPORT', ({ detail }) => {
      const { ready, error, code, err_infos } = detail ?? {}
      page.lastWord = JSON.stringify({ ready: ready === true, error, code, err_infos } satisfies Word)
    })
  })
  const page = await context.newPage()
  const session = await context.newCDPSession(page)
  // what it is asked would never be answered: a machine without memory ends pages first
  page.once('crash', () => void browser.close())

  /** Whatever a page makes of it, a short text comes back: a million values would hold up everybody. */
  async function hear(): Promise<Word | undefined> {
    const expression = `(word => typeof word === 'string' && word.length < 10000 ? word : '')(globalThis.lastWord)`
    const { result } = await session.send('Runtime.evaluate', { expression })
    return result.value ? JSON.parse(result.value) : undefined
  }

  /** One that says nothing is given a moment. */
  async function isReady(silent_until: number) {
    const word = await hear().catch((error: Error) => {
      // it leads on to another page
      if (!/navigated|execution context/.test(error.message)) throw error
    })
    last_word = word ?? last_word
    if (!last_word) return Date.now() > silent_until
    const { ready, error, code = 'unknown_error', err_infos } = last_word
    if (!ready && error) throw new CodedError(code, error, err_infos)
    return ready
  }

  /** Waits until the page's last word is that it is laid out. */
  async function untilReady(onUnready = () => {}) {
    const began = Date.now()
    do {
      while (!(await isReady(began + patience.silence))) {
        if (last_word) onUnready()
        await wait(100)
      }
      await wait(patience.settling)
    } while (!(await isReady(began)))
    dev.log(`${last_word ? 'ready signal received' : 'no word'} after ${Date.now() - began}ms`)
  }

  return { page, session, untilReady }
}

interface PageWindow {
  lastWord?: string
  addEventListener(name: string, listener: (event: { detail?: Partial<Word> }) => void): void
}

/** The library adds a log of what it did, and names the address, which may carry a token. */
function firstLineOf(error: Error): Error {
  const { err_infos } = error as ErrorRecord
  return new CodedError(codeOf(error), maskSecrets(error.message.split('\n')[0]!), err_infos)
}

export async function onExit() {
  await Promise.all([...browsers].map((browser) => browser.close()))
}
