import { chromium, type Browser } from 'playwright-core'
import type { ContentPath } from '../../common/records.ts'
import { findBrowser } from '../../server/media/browser.ts'
import type { Visitor } from './api.ts'

/** Opens the installed Chromium; pages come from `browser.newPage()` or `visit()`. */
export const openBrowser = (...args: string[]) =>
  chromium.launch({
    executablePath: findBrowser(),
    args: ['--no-sandbox', '--ignore-certificate-errors', ...args],
  })

/** A browser whose camera shows a green field with a clock, and whose microphone beeps. */
export const openBrowserWithCamera = () =>
  openBrowser('--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream')

/** The address of a project with the given panes open. */
export function withPanes(url: string, project: ContentPath, panes: object[]) {
  const place = project.replace('spaces/', '+').replace('projects/', '')
  return `${url}/${place}?projectpanes=${encodeURIComponent(JSON.stringify(panes))}`
}

/** A page with a storage of its own, and with somebody logged in when their login is given. */
export async function visit(browser: Browser, address: string, who?: Visitor) {
  const context = await browser.newContext()
  const page = await context.newPage()
  page.setDefaultTimeout(60_000)
  if (who)
    await page.addInitScript(
      (login) => localStorage.setItem('tokenpath', login),
      JSON.stringify(who.credentials),
    )
  await page.goto(address)
  return page
}
