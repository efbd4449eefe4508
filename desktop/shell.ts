import type { BrowserContext, Page } from 'playwright-core'
import { beforeExit, stopProcess } from '../server/exit-handler.ts'
import { inBackground } from '../server/log/background.ts'
import { dev } from '../server/log/dev-log.ts'
import { journal } from '../server/log/journal.ts'
import { notices } from '../server/notices.ts'
import { runtime, type DesktopShell } from '../server/runtime.ts'
import { showBox } from './box.ts'
import { data_folder, isGone, keep, recall } from './data-folder.ts'
import { buildBridge } from './page-bridge.ts'
import { isOpenAlready, openWindow } from './window.ts'

/** What the server finds in place of a console when it runs inside the desktop program. */
export function createShell({ headless }: { headless: boolean }): DesktopShell {
  let context: BrowserContext
  let main: Page

  async function init() {
    try {
      ;({ context, main } = await openWindow({ headless }))
    } catch (error) {
      if (await isOpenAlready()) process.exit(0)
      throw error
    }
    context.on('page', (page) => page.once('close', quitAfterTheLast))
    main.once('close', quitAfterTheLast)
    beforeExit('closing the window', () => context.close())
    const { custom_content_path: chosen } = await recall()
    if (chosen && (await isThere(chosen))) {
      runtime.settings.contentPath = chosen
      tell(`custom storage path is detected and will be used ${chosen}`)
    }
    notices.on('restartApp', () => stopProcess({ again: true }))
    tell('init : ready')
    return { loadURL }
  }

  /** A chosen folder may lie on a disk that isn't plugged in: a new place there would look as if all work were gone. */
  async function isThere(chosen: string) {
    const again = 'Look again'
    while (await isGone(chosen)) {
      const answer = await showBox(main, {
        title: 'Your projects are not there',
        text: `They are kept in this folder, which is missing or empty:\n\n${chosen}\n\nIs it on a disk or a stick? Plug it in, then look again.`,
        buttons: [again, 'Use another place this time'],
      })
      if (!answer) {
        stopProcess()
        throw new Error('The window was closed')
      }
      if (answer !== again) return false
    }
    return true
  }

  async function loadURL(home: string) {
    const { custom_content_path } = await recall()
    if (custom_content_path === runtime.pathToUserContent)
      await keep({ known_content_path: custom_content_path })
    await context.grantPermissions(
      ['camera', 'microphone', 'clipboard-read', 'clipboard-write', 'geolocation'],
      {
        origin: home,
      },
    )
    await buildBridge(context, home, stopProcess)
    // Whoever starts the program a second time gets an empty window of this one, and may have been quick.
    const fill = (page: Page) => inBackground('showing a second window', openHome(page, home))
    for (const page of context.pages()) if (page !== main) fill(page)
    context.on('page', fill)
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
    folder: data_folder,
    showBox: async ({ button, ...message }) =>
      (await showBox(main, { ...message, buttons: [button] })) !== undefined,
    saveNewPathToUserContent: ({ path }) => keep({ custom_content_path: path }),
  }
}
