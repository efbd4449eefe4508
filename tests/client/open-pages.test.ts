import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { login, type Visitor } from '../support/api.ts'
import { openBrowser, visit as openPage } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

/** Pages that stay open while something changes elsewhere. */
let browser: Browser
let server: TestServer
let admin: Visitor

beforeAll(async () => {
  browser = await openBrowser()
  server = await startTestServer()
  admin = await login(server.url)
  await admin.post('spaces/_create', { title: 'Class', requested_slug: 'class', $status: 'public' })
})
afterAll(async () => {
  await browser.close()
  await server.stop()
})

const visit = (path: string, who?: Visitor) => openPage(browser, server.url + path, who)

test('a part that an updated server no longer has is made good by a reload, which keeps what was typed', async () => {
  await admin.post('pages/_create', { title: 'Rules', requested_slug: 'rules', $status: 'public' })
  const { body } = await admin.upload('pages/rules/_upload', 'text.txt', '<p>Be kind.</p>')
  const page = await visit('/p/rules', admin)
  await page.getByRole('button', { name: 'Edit' }).last().click()
  await page.locator('.ql-editor:focus').waitFor()
  await page.keyboard.type(' Listen.')

  await page.route('**/assets/EmojiPicker*', (route) => route.fulfill({ status: 404 }))
  await page.getByRole('button', { name: 'emoji' }).click()
  await page.getByRole('alert').getByRole('button', { name: 'Reload' }).click()
  await page.waitForEvent('load')
  await page.locator('.ql-editor').getByText('Listen.').waitFor()
  expect((await admin.get(body.uploaded_meta.$path)).body.$content).toContain('Listen.')
})
