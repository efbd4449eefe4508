import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { login, visitor, type Visitor } from '../support/api.ts'
import { openBrowser, visit as openPage } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let browser: Browser
let server: TestServer
let admin: Visitor

beforeAll(async () => {
  browser = await openBrowser()
  server = await startTestServer()
  admin = await login(server.url)
  await admin.post('spaces/_create', { title: 'Atelier', requested_slug: 'atelier', $status: 'public' })
})
afterAll(async () => {
  await browser.close()
  await server.stop()
})

const visit = (path: string, who?: Visitor, { url } = server) => openPage(browser, url + path, who)

const link = (page: Page, name: string) => page.getByRole('main').getByRole('link', { name, exact: true })

test('what one person makes, names and removes shows on the pages of the others', async () => {
  const maker = await visit('/+atelier', admin)
  const watcher = await visit('/+atelier')
  await watcher.getByRole('heading', { name: 'Atelier' }).waitFor()

  await maker.getByRole('button', { name: 'Create' }).click()
  await maker.getByRole('dialog').getByRole('textbox').fill('Robots')
  await maker.getByRole('dialog').getByRole('button', { name: 'Create' }).click()
  await maker.waitForURL('**/+atelier/robots*')
  await link(watcher, 'Robots').click()
  // The card of the list has a heading of the same name.
  await watcher.waitForURL('**/+atelier/robots*')
  await watcher.getByRole('heading', { name: 'Robots' }).waitFor()

  await admin.patch('spaces/atelier/projects/robots', { title: 'Machines' })
  await watcher.getByRole('heading', { name: 'Machines' }).waitFor()
  expect(await watcher.title()).toMatch(/^Machines - /)
  await watcher.getByRole('navigation').getByText('Machines').waitFor()

  await admin.delete('spaces/atelier/projects/robots')
  await watcher.waitForURL('**/+atelier')
  expect(await watcher.getByRole('alert').count()).toBe(1)
})

test('a page that showed a publication in between is still one visitor', async () => {
  const project = 'spaces/atelier/projects/album'
  const fields = (requested_slug: string) => ({ title: requested_slug, requested_slug, $status: 'public' })
  await admin.post('spaces/atelier/projects/_create', fields('album'))
  await admin.post(`${project}/publications/_create`, fields('story'))
  const page = await visit('/+atelier')
  await link(page, 'album').click()
  await page.waitForFunction(`document.title.startsWith('album')`)
  const count = async () => (await admin.get('_users')).body.length
  const visitors = await count()

  const follow = (address: string) =>
    page.evaluate(
      `history.pushState({}, '', '${address}'); dispatchEvent(new PopStateEvent('popstate', { state: {} }))`,
    )
  await follow('/+atelier/album/publications/story')
  await page.waitForFunction(`document.title.startsWith('story')`)
  await follow('/+atelier')
  await link(page, 'album').waitFor()
  expect(await count()).toBe(visitors)
})

test('a page opens whole after an update of the server, and after a moment without connection', async () => {
  const isWhole = (page: Page) =>
    page.waitForFunction(`{
      const list = document.querySelector('section:has(> h2)')
      list && getComputedStyle(list).display === 'grid'
    }`)
  const old = await visit('/')
  await link(old, 'Atelier').waitFor()
  const old_files = '**/assets/SpaceView*'
  await old.route(old_files, (route) => route.fulfill({ status: 404 }))
  old.on('request', (request) => request.isNavigationRequest() && old.unroute(old_files))
  await link(old, 'Atelier').click()
  await old.waitForURL('**/+atelier')
  await isWhole(old)

  const page = await visit('/')
  await link(page, 'Atelier').waitFor()
  await page.context().setOffline(true)
  await link(page, 'Atelier').click()
  await page.getByRole('alert').getByText('connection to the server was lost').first().waitFor()
  await page.context().setOffline(false)
  await link(page, 'Atelier').click()
  await page.waitForURL('**/+atelier')
  await isWhole(page)
})

test('the bar makes room for the page, also once its buttons were used', async () => {
  const page = await visit('/+atelier')
  const button = page.getByRole('button', { name: 'About tresk' })
  await button.click()
  await page.getByRole('dialog').getByRole('heading').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.addStyleTag({ content: 'body { min-height: 500vh }' })

  const isAway = () => page.evaluate(`document.querySelector('header').getBoundingClientRect().bottom <= 0`)
  // The focus that comes back from the dialog ends a scroll of the same moment, so one turn may not do.
  const scrollDown = async () => {
    await page.mouse.wheel(0, 400)
    return isAway()
  }
  await expect.poll(scrollDown, { interval: 300 }).toBe(true)
  await page.keyboard.press('Tab')
  await expect.poll(isAway).toBe(false)
})

test('an instance password is asked for once, and leaves the address that brought it', async () => {
  const closed = await startTestServer()
  try {
    const admin = await login(closed.url)
    await admin.post('spaces/_create', { title: 'Atelier', requested_slug: 'atelier', $status: 'public' })
    await admin.patch('', { general_password: 'sésame' })

    const page = await visit('/', undefined, closed)
    const field = page.getByRole('dialog').getByRole('textbox')
    await field.fill('wrong')
    await field.press('Enter')
    await page.getByRole('dialog').getByText('password is wrong').waitFor()
    await field.fill('sésame')
    await field.press('Enter')
    await link(page, 'Atelier').waitFor()
    const known = visitor(closed.url, { ...admin.credentials, general_password: 'sésame' })
    await known.patch('spaces/atelier', { title: 'Workshop' })
    await link(page, 'Workshop').waitFor()
    await page.reload()
    await link(page, 'Workshop').waitFor()

    await known.post('spaces/atelier/projects/_create', { title: 'p', requested_slug: 'p', $status: 'draft' })
    const { body } = await known.upload('spaces/atelier/projects/p/_upload', 'text.txt', '<p>A poem</p>')
    const shared = `/_previewmedia?path_to_meta=${body.uploaded_meta.$path}`
    await page.goto(closed.url + shared)
    await page.getByText('A poem').waitFor()
    const guest = await visit(shared, undefined, closed)
    await guest.getByRole('dialog').getByRole('textbox').fill('sésame')
    await guest.keyboard.press('Enter')
    await guest.getByText('A poem').waitFor()

    const invited = await visit('/?general_password=s%C3%A9same#fair', undefined, closed)
    await invited.waitForURL(`${closed.url}/#fair`)
    await invited.reload()
    await invited.getByRole('heading', { name: 'List of projects' }).waitFor()
  } finally {
    await closed.stop()
  }
})
