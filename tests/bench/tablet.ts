/*
 * Compares a page of the program with a plain page holding the same pictures and data, both in a
 * browser slowed down to a weak tablet on a thin line. An unhurried visit first collects what the
 * page shows, and the plain page is built from that. Then both are opened in turn, twice per
 * browser context: the first time as a new visitor, the second with whatever the context has
 * stored. The result is the median of time and requests for each case.
 */
import type { Browser, BrowserContext, Page, Response } from 'playwright-core'
import { openBrowser } from '../support/browser.ts'
import { startBarePages, type Contents } from './bare-page.ts'
import { quantile } from './compare.ts'

/** A school tablet on a school's line. */
const processor = 6
/**
 * The rates are bytes per second, so 625,000 means 5 megabits; the latency is in milliseconds.
 */
const line = { offline: false, latency: 20, downloadThroughput: 625_000, uploadThroughput: 625_000 }
const rounds = 5

interface Visit {
  /** Milliseconds from the address to the last picture in the window. */
  time: number
  /**
   * Counts the page itself and those resources that took bytes from the line.
   */
  requests: number
}

export interface Visits {
  first: { ours: Visit; bare: Visit }
  later: { ours: Visit; bare: Visit }
}

/** Opens a page and a plain one with the same pictures and data, in turn, as new and as known visitors. */
export async function visitOnTablet(server_url: string, address: string): Promise<Visits> {
  const browser = await openBrowser()
  const plain = await startBarePages(server_url)
  try {
    const contents = await contentsOf(browser, server_url + address)
    const addresses = { ours: server_url + address, bare: plain.add('bare', contents) }
    // The plain page is laid out differently, so another number of pictures may fall into its
    // window. Each page is waited for by its own count.
    const in_window = {
      ours: contents.in_window,
      bare: (await contentsOf(browser, addresses.bare)).in_window,
    }
    const visits = { first: { ours: [], bare: [] }, later: { ours: [], bare: [] } } as Record<
      keyof Visits,
      Record<keyof typeof addresses, Visit[]>
    >
    // Six rounds run and five are kept. The two pages alternate within a round, so that a slow
    // moment of the machine touches both.
    for (let round = 0; round <= rounds; round++)
      for (const which of ['bare', 'ours'] as const) {
        // One context stands for one visitor: both turns share its store, and closing it makes the
        // next visitor a stranger again.
        const context = await newContext(browser)
        for (const turn of ['first', 'later'] as const) {
          const visit = await measure(context, addresses[which], in_window[which])
          if (round > 0) visits[turn][which].push(visit) // the first one warms the server up
        }
        await context.close()
      }
    // Takes each median by itself, so the time and the requests may stem from different visits.
    const middle = (list: Visit[]) => ({
      time: quantile(
        list.map(({ time }) => time),
        0.5,
      ),
      requests: quantile(
        list.map(({ requests }) => requests),
        0.5,
      ),
    })
    const both = ({ ours, bare }: Record<'ours' | 'bare', Visit[]>) => ({
      ours: middle(ours),
      bare: middle(bare),
    })
    return { first: both(visits.first), later: both(visits.later) }
  } finally {
    await browser.close()
    plain.stop()
  }
}

const newContext = (browser: Browser) => browser.newContext({ viewport: { width: 1366, height: 768 } })

/** What a page shows once it is whole. */
async function contentsOf(browser: Browser, address: string): Promise<Contents & { in_window: number }> {
  const context = await newContext(browser)
  const page = await context.newPage()
  page.setDefaultTimeout(300_000) // a new gallery has its thumbnails made first
  const answers: Response[] = []
  page.on('response', (answer) => answers.push(answer))
  await page.goto(address)
  await page.waitForFunction('document.images.length')
  let pictures = await picturesOf(page)
  // Ends once the number of pictures hasn't changed for three seconds. Starting from -1 forces at
  // least one wait; with 12 pictures, then 40, then 40 again, it waits twice.
  for (let known = -1; known !== pictures.length; pictures = await picturesOf(page)) {
    known = pictures.length
    await page.waitForTimeout(3000)
  }
  const ofApi = answers.filter((answer) => answer.ok() && answer.url().includes('/_api2/'))
  const data = await Promise.all(ofApi.map((answer) => answer.text()))
  const font = answers.find((answer) => answer.url().includes('.woff2'))
  const in_window = await page.evaluate<number>(pictures_in_window)
  await context.close()
  // The font is given as a path without the origin, like the pictures, and is undefined if the
  // page loaded none.
  return { pictures, in_window, font: font?.url().slice(new URL(address).origin.length), data }
}

/** How many are there for whoever looks at the page. */
const pictures_in_window = `[...document.images].filter((image) =>
  image.complete && image.naturalWidth && image.getBoundingClientRect().top < innerHeight).length`

/**
 * A picture that failed to load is complete too, but has a natural width of 0, so it is left out.
 */
const picturesOf = (page: Page) =>
  page.evaluate<string[]>(`[...document.images]
    .filter(({ complete, naturalWidth }) => complete && naturalWidth)
    .map(({ src }) => src.slice(location.origin.length))`)

async function measure(context: BrowserContext, address: string, pictures: number): Promise<Visit> {
  const page = await context.newPage()
  // The session speaks the DevTools protocol, which needs Chromium. The line and the processor are
  // slowed before the page is opened, or its start would run at full speed.
  const tools = await context.newCDPSession(page)
  await tools.send('Network.enable')
  await tools.send('Network.emulateNetworkConditions', line)
  await tools.send('Emulation.setCPUThrottlingRate', { rate: processor })
  // Returns as soon as the navigation is under way, so that the watching below starts before the
  // pictures arrive.
  await page.goto(address, { waitUntil: 'commit' })
  // The expression stays false until enough pictures are there and then becomes the milliseconds
  // since the navigation began. The page's own clock gives the time, without the delay of the way
  // back to this process.
  const whole = await page.waitForFunction(
    `${pictures_in_window} >= ${pictures} && performance.now()`,
    undefined,
    { polling: 'raf', timeout: 120_000 },
  )
  const time = (await whole.jsonValue()) as number
  // Gives late requests the chance to be counted. A page that doesn't fall silent within ten
  // seconds is counted as it stands.
  await page.waitForLoadState('networkidle', { timeout: 10_000 }).catch(() => {})
  // What comes from the browser's own store takes no bytes.
  const requests = await page.evaluate<number>(
    `1 + performance.getEntriesByType('resource').filter(({ transferSize }) => transferSize).length`,
  )
  await page.close()
  return { time, requests }
}
