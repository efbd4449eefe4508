import type { BrowserContext, Page } from 'playwright-core'
import { onExit, stopProcess } from '../server/exit-handler.ts'
import { inBackground } from '../server/log/background.ts'
import { dev } from '../server/log/dev-log.ts'
import { journal } from '../server/log/journal.ts'
import { notices } from '../server/notices.ts'
import { runtime, type DesktopShell } from '../server/runtime.ts'
import { showBox } from './box.ts'
import { keep, recall } from './data-folder.ts'
import { buildBridge } from './page-bridge.ts'
import { AlreadyOpen, openWindow } from './window.ts'

/** What the server finds in place of a console when it runs inside the desktop program. */
export function createShell({ headless }: { headless: boolean }): DesktopShell {
  let context: BrowserContext
  let main: Page

  async function init() {
    const chosen = recall().custom_content_path
    if (chosen) {
      runtime.settings.contentPath = chosen
      tell(`custom storage path is detected and will be used ${chosen}`)
    }
    try {
      ;({ context, main } = await openWindow({ headless }))
    } catch (error) {
      if (error instanceof AlreadyOpen) process.exit(0)
      throw error
    }
    context.on('page', (page) => page.once('close', quitAfterTheLast))
    main.once('close', quitAfterTheLast)
    onExit('closing the window', () => context.close())
    notices.on('restartApp', () => stopProcess({ again: true }))
    tell('init : ready')
    return { loadURL }
  }

  async function loadURL(home: string) {
    await context.grantPermissions(
      ['camera', 'microphone', 'clipboard-read', 'clipboard-write', 'geolocation'],
      {
        origin: home,
      },
    )
    await buildBridge(context, home, stopProcess)
    // Whoever starts the program a second time gets an empty window of this one.
    context.on('page', (page) => inBackground('showing a second window', openHome(page, home)))
    await show(main, home)
  }

  /** The way back ends there, and not at the grey page before it, which leads nowhere. */
  async function show(page: Page, home: string) {
    await page.goto(home)
    const session = await context.newCDPSession(page)
    await session.send('Page.resetNavigationHistory')
    await session.detach()
  }

  async function openHome(page: Page, home: string) {
    const is_empty = /^(data:|about:blank$|$)/.test(page.url())
    if (is_empty && !(await page.opener())) await show(page, home)
  }

  function quitAfterTheLast() {
    if (context.pages().length === 0) stopProcess()
  }

  /** Tells the console and the journal. */
  function tell(message: string) {
    dev.log(`DESKTOP — ${message}`)
    journal.log({ message: `DESKTOP — ${message}`, from: 'desktop' })
  }

  return {
    init,
    showBox: (message) => showBox(main, message),
    saveNewPathToUserContent: ({ path }) => keep({ custom_content_path: path }),
  }
}
