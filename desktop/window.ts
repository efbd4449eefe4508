import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium, type BrowserContext, type Page } from 'playwright-core'
import { desktop_mark } from '../common/app_infos.ts'
import { inBackground } from '../server/log/background.ts'
import { findBrowser, trustInOwnCertificate } from '../server/media/browser.ts'
import { findNeighbour } from '../server/neighbour.ts'
import { data_folder, keep, recall, type WindowPlace } from './data-folder.ts'

/** Grey until the server listens. */
const blank = 'data:text/html,<title>tresk</title><body style="background:%23ebebeb">'
const first_size: WindowPlace = { width: 1000, height: 800 }

/**
 * After a second start, the browser opens a window of the first and ends, which looks like a failure. The first may
 * still be starting itself, and noted its address only when it listens.
 */
export async function isOpenAlready() {
  for (let tries = 0; tries < 20; tries++) {
    if (await findNeighbour(data_folder)) return true
    await wait(500)
  }
  return false
}

/** Opens the main window, on a profile of its own, where it stood last. */
export async function openWindow({ headless = false } = {}): Promise<{
  context: BrowserContext
  main: Page
}> {
  const { left, top, width, height } = (await recall()).window ?? first_size
  const is_root = process.getuid?.() === 0
  const context = await chromium.launchPersistentContext(path.join(data_folder, 'window'), {
    executablePath: findBrowser(),
    headless,
    viewport: null,
    chromiumSandbox: !is_root,
    userAgent: userAgent(),
    ignoreDefaultArgs: ['--enable-automation'],
    args: [
      `--app=${blank}`,
      `--window-size=${width},${height}`,
      // everything lies on this machine already
      '--disk-cache-size=1',
      ...(left === undefined ? [] : [`--window-position=${left},${top}`]),
      ...trustInOwnCertificate(),
    ],
    // the program ends its window itself, after everything else
    ...{ handleSIGINT: false, handleSIGTERM: false, handleSIGHUP: false },
  })
  // without a listener, every question of a page would be answered with no, unseen
  context.on('dialog', () => {})
  const main = context.pages()[0] ?? (await context.newPage())
  const session = await context.newCDPSession(main)
  await session.send('Browser.setDownloadBehavior', { behavior: 'default' })
  if (!headless) rememberPlace(main, session)
  return { context, main }
}

type Session = Awaited<ReturnType<BrowserContext['newCDPSession']>>

/** Asks now and then: a window that is closing answers no more. */
function rememberPlace(main: Page, session: Session) {
  let known = ''
  const timer = setInterval(async () => {
    const { bounds } = await session.send('Browser.getWindowForTarget').catch(() => ({ bounds: undefined }))
    const { left, top, width, height, windowState } = bounds ?? {}
    if (!width || !height || windowState !== 'normal') return
    const place = { left, top, width, height }
    if (known && known !== JSON.stringify(place))
      inBackground('noting where the window stands', keep({ window: place }))
    known = JSON.stringify(place)
  }, 1000)
  main.once('close', () => clearInterval(timer))
}

/** Pages know the desktop program by its mark. */
function userAgent() {
  const systems: Partial<Record<NodeJS.Platform, string>> = {
    darwin: 'Macintosh; Intel Mac OS X 10_15_7',
    win32: 'Windows NT 10.0; Win64; x64',
  }
  const system = systems[process.platform] ?? 'X11; Linux x86_64'
  return `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36 ${desktop_mark}`
}
