/*
 * Tests what open pages do without being told: they show what others make, rename and delete, stay
 * one visitor, recover after an update or a lost connection, and remember an instance password.
 * Changes come from a second page or through an API client, and the test then waits for the page
 * under watch to show them. The password is tried on a server of its own, so that the shared one
 * stays open to the other tests.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { lastSegment } from '../../common/paths.ts'
import { login, visitor } from '../support/api.ts'
import { visit } from '../support/browser.ts'
import { useClass } from '../support/class.ts'
import { startTestServer } from '../support/server.ts'

const here = useClass()

/**
 * The search is limited to the main part because the navigation shows names of projects too.
 */
const link = (page: Page, name: string) => page.getByRole('main').getByRole('link', { name, exact: true })

test('what one person makes, names and removes shows on the pages of the others', async () => {
  await here.admin.delete('spaces/class/projects/robots') // a first try may have left it
  const maker = await here.visit('/+class', here.admin)
  const watcher = await here.visit('/+class')
  // The watcher must have the space on screen before the project is made, so that the link to it
  // has to come as a live update.
  await watcher.getByRole('heading', { name: 'Class' }).waitFor()

  await maker.getByRole('button', { name: 'Create' }).click()
  await maker.getByRole('dialog').getByRole('textbox').fill('Robots')
  await maker.getByRole('dialog').getByRole('button', { name: 'Create' }).click()
  await maker.waitForURL('**/+class/robots*')
  await link(watcher, 'Robots').click()
  // The card of the list has a heading of the same name.
  await watcher.waitForURL('**/+class/robots*')
  await watcher.getByRole('heading', { name: 'Robots' }).waitFor()

  await here.admin.patch('spaces/class/projects/robots', { title: 'Machines' })
  await watcher.getByRole('heading', { name: 'Machines' }).waitFor()
  expect(await watcher.title()).toMatch(/^Machines - /)
  await watcher.getByRole('navigation').getByText('Machines').waitFor()

  await here.admin.delete('spaces/class/projects/robots')
  await watcher.waitForURL('**/+class')
  // Playwright refuses to wait on a locator that matches twice, so a second message of the same
  // words fails here.
  await watcher.getByText('This project has just been deleted').waitFor() // one, and no more
})

test('a page that showed a publication in between is still one visitor', async () => {
  const project = await here.makeProject()
  const name = lastSegment(project)
  const story = { title: 'story', requested_slug: 'story', $status: 'public' }
  await here.admin.post(`${project}/publications/_create`, story)
  const page = await here.visit('/+class')
  await link(page, name).click()
  await page.waitForFunction(`document.title.startsWith('${name}')`)
  const count = async () => (await here.admin.get('_users')).body.length
  await expect.poll(count).toBe(1)

  // `pushState` changes the address without an event, so the event is sent by hand for the program
  // to follow. Opening the address with `goto` would load a new page and defeat the test, which is
  // about one page that lives on.
  const follow = (address: string) =>
    page.evaluate(
      `history.pushState({}, '', '${address}'); dispatchEvent(new PopStateEvent('popstate', { state: {} }))`,
    )
  await follow(`/+class/${name}/publications/story`)
  await page.waitForFunction(`document.title.startsWith('story')`)
  await follow('/+class')
  await link(page, name).waitFor()
  // A page that signed on anew on its way through the publication, without leaving first, would
  // make this two.
  expect(await count()).toBe(1)
})

test('who comes by the home page gets the typefaces of publications on the way', async () => {
  const page = await here.visit('/')
  await link(page, 'Class').click()
  // `document.fonts` also lists faces that are declared but not yet loaded, so this asks whether
  // the page knows the typeface, not whether it has drawn with it.
  const knowsThem = () =>
    page.evaluate(`[...document.fonts].some(({ family }) => family.includes('Alegreya'))`)
  await expect.poll(knowsThem).toBe(true)
})

test('a page opens whole after an update of the server, and after a moment without connection', async () => {
  // The grid comes from a style sheet, as a section is a plain block without one. The check
  // therefore fails for a page that has its content but not its styles.
  const isWhole = (page: Page) =>
    page.waitForFunction(`{
      const list = document.querySelector('section:has(> h2)')
      list && getComputedStyle(list).display === 'grid'
    }`)
  const old = await here.visit('/')
  await link(old, 'Class').waitFor()
  const old_files = '**/assets/SpaceView*'
  // Stands for an update of the server, after which a file that the old page asks for is gone.
  await old.route(old_files, (route) => route.fulfill({ status: 404 }))
  // The file is back as soon as the browser loads a whole document. Following the link inside the
  // program makes no such request, so the page has to load itself anew to get out.
  old.on('request', (request) => request.isNavigationRequest() && old.unroute(old_files))
  await link(old, 'Class').click()
  await old.waitForURL('**/+class')
  await isWhole(old)

  const page = await here.visit('/')
  await link(page, 'Class').waitFor()
  await page.context().setOffline(true)
  await link(page, 'Class').click()
  await page.getByRole('alert').getByText('connection to the server was lost').first().waitFor()
  await page.context().setOffline(false)
  // The same link in the same page, without a reload by the test: the failure of the first click
  // must not stick.
  await link(page, 'Class').click()
  await page.waitForURL('**/+class')
  await isWhole(page)
})

test('the bar makes room for the page, also once its buttons were used', async () => {
  const page = await here.visit('/+class')
  const button = page.getByRole('button', { name: 'About tresk' })
  await button.click()
  await page.getByRole('dialog').getByRole('heading').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // Five windows high, so that there is enough to scroll whatever the page contains.
  await page.addStyleTag({ content: 'body { min-height: 500vh }' })

  const isAway = () => page.evaluate(`document.querySelector('header').getBoundingClientRect().bottom <= 0`)
  // The focus that comes back from the dialog ends a scroll of the same moment, so one turn may not do.
  const scrollDown = async () => {
    // Each turn of the poll scrolls 400 pixels further and then measures, so a scroll that was cut
    // short is made up for by the next.
    await page.mouse.wheel(0, 400)
    return isAway()
  }
  await expect.poll(scrollDown, { interval: 300 }).toBe(true)
  // A bar out of sight has to come back when the keyboard moves the focus.
  await page.keyboard.press('Tab')
  await expect.poll(isAway).toBe(false)
})

test('an instance password is asked for once, and leaves the address that brought it', async () => {
  const closed = await startTestServer()
  try {
    const admin = await login(closed.url)
    await admin.post('spaces/_create', { title: 'Atelier', requested_slug: 'atelier', $status: 'public' })
    await admin.patch('', { general_password: 'sésame' })

    const page = await visit(here.browser, closed.url)
    const field = page.getByRole('dialog').getByRole('textbox')
    await field.fill('wrong')
    await field.press('Enter')
    await page.getByRole('dialog').getByText('password is wrong').waitFor()
    await field.fill('sésame')
    await field.press('Enter')
    await link(page, 'Atelier').waitFor()
    // `admin` logged in before there was a password. This visitor has the same credentials and
    // sends the password too.
    const known = visitor(closed.url, { ...admin.credentials, general_password: 'sésame' })
    await known.patch('spaces/atelier', { title: 'Workshop' })
    // The new title arrives without a reload, so the password also opened the way for live
    // updates.
    await link(page, 'Workshop').waitFor()
    await page.reload()
    // No password is typed after the reload: the page has to have kept it.
    await link(page, 'Workshop').waitFor()

    await known.post('spaces/atelier/projects/_create', { title: 'p', requested_slug: 'p', $status: 'draft' })
    const { body } = await known.upload('spaces/atelier/projects/p/_upload', 'text.txt', '<p>A poem</p>')
    const shared = `/_previewmedia?path_to_meta=${body.uploaded_meta.$path}`
    await page.goto(closed.url + shared)
    await page.getByText('A poem').waitFor()
    // The page above knew the password already. This visit starts without it and has to be asked,
    // also at a shared address.
    const guest = await visit(here.browser, closed.url + shared)
    await guest.getByRole('dialog').getByRole('textbox').fill('sésame')
    await guest.keyboard.press('Enter')
    await guest.getByText('A poem').waitFor()

    // The escaped bytes are the é of the password in UTF-8. The query has to go while the part
    // after # stays, and the reload then shows that the password was kept apart from the address.
    const invited = await visit(here.browser, closed.url + '/?general_password=s%C3%A9same#fair')
    await invited.waitForURL(`${closed.url}/#fair`)
    await invited.reload()
    await invited.getByRole('heading', { name: 'List of projects' }).waitFor()
  } finally {
    // Runs also when a check above has thrown, so the extra server doesn't outlive the test.
    await closed.stop()
  }
})
