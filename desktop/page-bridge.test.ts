/*
 * Checks in a real browser that the bridge obeys the start page and ignores a sandboxed one. Both
 * come from a small local server, and a mocked quit counts the commands that get through.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { chromium } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { findBrowser } from '../server/media/browser.ts'
import { buildBridge } from './page-bridge.ts'

test('only the pages of the program talk to it, and none that somebody uploaded', async () => {
  const server = createServer(({ url }, response) => {
    // A sandbox without allow-same-origin gives the page the origin 'null', so the init script
    // leaves before it makes desktopAPI.
    if (url !== '/') response.setHeader('Content-Security-Policy', 'sandbox allow-scripts')
    response.setHeader('Content-Type', 'text/html').end('<title>tresk</title>')
  }).listen(0, 'localhost')
  await once(server, 'listening')
  const home = `http://localhost:${(server.address() as AddressInfo).port}/`
  const browser = await chromium.launch({ executablePath: findBrowser(), chromiumSandbox: false })
  const context = await browser.newContext()
  const quit = vi.fn()
  await buildBridge(context, home, quit)
  const page = await context.newPage()

  await page.goto(`${home}spaces/s/uploaded.html`)
  await page.evaluate(`desktopAPI?.send('toMain', { type: 'quit' })`).catch(() => {})
  // The binding itself may be within reach here, but text that doesn't begin with the key is
  // dropped before it is parsed.
  await page.evaluate(`for (const name of Object.getOwnPropertyNames(window))
    if (/^_/.test(name)) try { window[name]('no sense') } catch {}`)
  await page.keyboard.press('Control+q')
  expect(quit).not.toHaveBeenCalled()

  await page.goto(home)
  await page.evaluate(`desktopAPI.send('toMain', { type: 'quit' })`)
  // The message arrives through the browser's protocol, perhaps after evaluate has returned, hence
  // the polling.
  await expect.poll(() => quit.mock.calls.length).toBe(1)
  await page.keyboard.press('Control+q')
  await expect.poll(() => quit.mock.calls.length).toBe(2)

  await browser.close()
  server.close()
})
