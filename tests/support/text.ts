import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach } from 'vitest'
import { login, signUp, type Visitor } from './api.ts'
import { openBrowser, visit } from './browser.ts'
import { startTestServer, type TestServer } from './server.ts'

/** What stands in an editor, or in a text that is read. */
export const words = (page: Page) => page.locator('.ql-editor')
export const textOn = (page: Page) => words(page).innerText()

/** A server, a browser, and for each test a page of its own with a text in it, which `admin` and `ana` may write. */
export function useText() {
  let browser: Browser
  let server: TestServer
  let admin: Visitor
  let ana: Visitor
  let place: string
  let text: string
  let texts = 0

  beforeAll(async () => {
    browser = await openBrowser()
    server = await startTestServer()
    admin = await login(server.url)
    ana = await signUp(server.url, 'ana')
  })
  afterAll(async () => {
    await browser.close()
    await server.stop()
  })
  beforeEach(async () => {
    place = `story-${++texts}`
    const $admins = ['authors/admin', 'authors/ana']
    await admin.post('pages/_create', { title: place, requested_slug: place, $status: 'public', $admins })
    const { body } = await admin.upload(`pages/${place}/_upload`, 'text.txt', '<p>The sea.</p>')
    text = body.uploaded_meta.$path
    return async () => {
      for (const context of browser.contexts()) await context.close()
    }
  })

  async function open(who?: Visitor, url = server.url) {
    const page = await visit(browser, `${url}/p/${place}`, who)
    await words(page).waitFor()
    return page
  }

  return {
    get browser() {
      return browser
    },
    get server() {
      return server
    },
    get admin() {
      return admin
    },
    get ana() {
      return ana
    },
    /** The address of the page with the text. */
    get place() {
      return place
    },
    get text() {
      return text
    },
    stored: async () => String((await admin.get(text)).body.$content).replace(/<[^>]*>/g, ''),
    open,

    /** Opens the text for editing, with the cursor at its end. */
    async edit(who = admin, url = server.url) {
      const page = await open(who, url)
      await page.getByRole('button', { name: 'Edit' }).last().click()
      await page.getByRole('toolbar').waitFor()
      await page.locator('.ql-editor:focus').waitFor()
      return page
    },

    /** As after a power cut: the server ends without a word; `start` it again, at the same address. */
    async kill() {
      const { port } = new URL(server.url)
      await server.stop({ keep: true, signal: 'SIGKILL' })
      return async () => {
        server = await startTestServer({ folder: server.folder, settings: { desired_port: Number(port) } })
      }
    },
  }
}
