import { chromium, type Browser, type BrowserContextOptions } from 'playwright-core'
import { findBrowser } from '../../server/media/browser.ts'
import type { Visitor } from './api.ts'

/**
 * Playwright's own list, which this one replaces, and in its last line pages that Chromium loads behind every new window
 * for itself: they take a third of all its time.
 */
const switched_off = [
  ...['AvoidUnnecessaryBeforeUnloadCheckSync', 'DestroyProfileOnBrowserClose', 'HttpsUpgrades'],
  ...['HttpsFirstBalancedModeAutoEnable', 'MediaRouter', 'PaintHolding', 'ThirdPartyStoragePartitioning'],
  ...['SuppressFullscreenFromUnfocusedView', 'AvoidCorsURLLoaderRestartOnRedirect', 'OptimizationHints'],
  ...['NetworkTimeServiceQuerying', 'AimEnabled', 'PreconnectToSearch'],
  ...['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup', 'SpareRendererForSitePerProcess'],
]

/**
 * Opens the installed Chromium; pages come from `browser.newPage()` or `visit()`. Its camera shows a green field with a
 * clock, and its microphone beeps.
 */
export const openBrowser = () =>
  chromium.launch({
    executablePath: findBrowser(),
    args: [
      '--no-sandbox',
      '--ignore-certificate-errors',
      `--disable-features=${switched_off}`,
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
    ],
  })

/** A page with a storage of its own, and with somebody logged in when their login is given. */
export async function visit(
  browser: Browser,
  address: string,
  who?: Visitor,
  device?: BrowserContextOptions,
) {
  const context = await browser.newContext(device)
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
