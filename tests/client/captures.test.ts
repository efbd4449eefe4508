/*
 * Checks when a page reports READY_FOR_EXPORT, using a made-up site whose requests the route
 * answers itself. Parts are added late and bring lazy pictures far below the window, and the
 * reports are gathered in the order in which they come.
 */
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openBrowser } from '../support/browser.ts'
import { addModule } from '../support/in-browser.ts'

let browser: Browser
beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser.close())

const site = 'http://tresk.test'

test('a view is ready once its parts have come, and the pictures that they bring are drawn or have failed', async () => {
  const page = await browser.newPage()
  // Goes up after the delay of 300 milliseconds, for the missing picture too. A report that came
  // too early would end the script before it reaches 2.
  let drawn = 0
  await page.route(`${site}/**`, async (route) => {
    if (route.request().url().endsWith('/'))
      return route.fulfill({ contentType: 'text/html', body: '<main>' })
    await new Promise((resolve) => setTimeout(resolve, 300))
    drawn++
    if (route.request().url().endsWith('missing.svg')) return route.fulfill({ status: 404 })
    const body = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'
    return route.fulfill({ contentType: 'image/svg+xml', body })
  })
  await page.goto(`${site}/`)
  await addModule(page, 'client/src/core/page/publication-ready.ts')
  // The second part is registered when the first has come, and void keeps the first from waiting
  // for it, so tellWhenReady has to notice work that is added while it waits. The first call
  // reports false and then true. The second meets a rejected promise and reports false, then false
  // with the message.
  const said = await page.evaluate(`(async () => {
    const { awaited, tellWhenReady } = tested
    const said = []
    addEventListener('READY_FOR_EXPORT', ({ detail }) => said.push(detail))
    const view = document.querySelector('main')
    // far below the window, where browsers load no picture that is lazy
    const part = (name) => \`<p style="height: 9000px"><img loading="lazy" src="/\${name}.svg">\`
    const add = async (name) => {
      await new Promise((resolve) => setTimeout(resolve, 200))
      view.insertAdjacentHTML('beforeend', part(name))
    }
    awaited(add('one').then(() => void awaited(add('missing'))))
    await tellWhenReady(view)
    awaited(Promise.reject(new Error('no layout')))
    await tellWhenReady(view)
    return said
  })()`)
  expect(drawn).toBe(2)
  expect(said).toEqual([
    { ready: false },
    { ready: true },
    { ready: false },
    { ready: false, error: 'no layout' },
  ])
  await page.close()
})
