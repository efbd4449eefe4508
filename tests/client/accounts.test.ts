/*
 * Drives real browser pages through the life of an account: signing up, logging in and out,
 * recovering a password and removing the account, besides a restart of the server. The whole suite
 * runs twice, without and with a password for the instance, each time on a server of its own,
 * while the browser and the mailbox are shared. The tests of one run build on the same account and
 * depend on their order, because the recovery changes Cleo's password.
 */
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { fresh, login, signUp, visitor, type Visitor } from '../support/api.ts'
import { openBrowser } from '../support/browser.ts'
import { startMailbox } from '../support/mailbox.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let browser: Browser
let mailbox: Awaited<ReturnType<typeof startMailbox>>
beforeAll(async () => {
  browser = await openBrowser()
  mailbox = await startMailbox()
})
afterAll(async () => {
  await browser.close()
  mailbox.stop()
})

const dialog = (page: Page) => page.getByRole('dialog')
/**
 * The name must match exactly, and the search stays within the dialog, so that a button of the
 * same name on the page behind isn't pressed.
 */
const press = (page: Page, name: string) => dialog(page).getByRole('button', { name, exact: true }).click()
/** The button with the portrait of whoever is logged in. */
const portrait = (page: Page, name: string) => page.getByRole('banner').getByTitle(name)

describe.each([
  ['on an open instance', ''],
  ['on an instance with a password', 'sésame'],
])('%s', (_name, general_password) => {
  // Not a constant, since the last test puts a restarted server in its place. The helpers and the
  // final stop use whichever is current.
  let server: TestServer
  let admin: Visitor

  beforeAll(async () => {
    const { host, port } = mailbox
    const mailer = { host, port, from: 'tresk@school.example' }
    server = await startTestServer({ settings: { url: 'https://school.example', mailer } })
    const first = await login(server.url)
    await signUp(server.url, 'Cleo', { email: 'cleo@school.example' })
    await first.post('spaces/_create', { title: 'Atelier', requested_slug: 'atelier', $status: 'public' })
    // The password of the instance is set last, so the preparations above don't need it yet. From
    // here on each visitor has to carry it, hence the second admin with the same login plus the
    // password.
    await first.patch('', { general_password })
    admin = visitor(server.url, { ...first.credentials, general_password })
  })
  afterAll(() => server.stop())

  /** A device that nobody has used before. */
  async function arrive(path: string) {
    // A context of its own starts with empty storage, so neither a login nor the instance's
    // password is remembered from another test.
    const page = await (await browser.newContext()).newPage()
    page.setDefaultTimeout(60_000)
    await page.goto(server.url + path)
    if (!general_password) return page
    await dialog(page).getByRole('textbox').fill(general_password)
    await press(page, 'Access')
    return page
  }

  // Leaves the outcome to the caller, since some tests give a wrong password on purpose.
  async function logIn(page: Page, name: string, password: string) {
    await page.getByRole('button', { name: 'Login' }).click()
    // Three letters narrow the list down, "cle" for Cleo. Enter may follow once the button with
    // the name is there.
    await page.keyboard.type(name.slice(0, 3).toLowerCase())
    await dialog(page).getByRole('button', { name }).waitFor()
    await page.keyboard.press('Enter')
    await dialog(page).getByLabel('Password', { exact: true }).fill(password)
    await page.keyboard.press('Enter')
  }

  test('whoever takes a shared tablet next finds nothing in its store that others have read', async () => {
    const page = await browser.newPage()
    // A plain text of the same server: requests from here share its origin and the browser's
    // store, without the program itself running.
    await page.goto(`${server.url}/robots.txt`)
    // With "force-cache" the browser takes a matching answer from its store however old it is, and
    // asks the server if there is none.
    const read = ({ credentials }: Visitor, cache: 'default' | 'force-cache') =>
      page.evaluate(
        async ([path, cache, Authorization]) =>
          (await fetch(path, { cache, headers: { Authorization } })).text(),
        ['/_api2/authors/cleo', cache, JSON.stringify(credentials)] as const,
      )
    // Shows that the address was there to be read. Without this, the absence below would prove
    // nothing.
    expect(await read(admin, 'default')).toContain('cleo@school')
    expect(await read(visitor(server.url, { general_password }), 'force-cache')).not.toContain('cleo@school')
  })

  test('people make and remove their account, and the others see who is here and where', async () => {
    const name = fresh('Zoé')
    const watcher = await arrive('/@')
    const page = await arrive('/+atelier')
    const main = watcher.getByRole('main')
    // stays open while the only other device leaves and comes back with its new login
    await main.getByRole('button', { name: 'Other devices connected' }).click()
    // Two quick presses must leave the dialog open, as the next step works in it.
    await page.getByRole('button', { name: 'Login' }).dblclick()
    await dialog(page).getByText('Create an account').click()
    await dialog(page).getByLabel('Name or nickname').fill(name)
    await dialog(page).getByLabel('Password', { exact: true }).fill('secret')
    await press(page, 'Create')
    await portrait(page, name).waitFor()

    await main.getByRole('heading', { name }).waitFor()
    const device = main.getByRole('listitem').filter({ hasText: name })
    // The link leads the watcher to the page the other device is on, and going back returns to the
    // list for the rest of the test.
    await device.getByRole('link', { name: 'open' }).click()
    await watcher.waitForURL('**/+atelier')
    await watcher.goBack()

    await page.goto(`${server.url}/@`)
    // The name can stand in more than one link, so the first is taken.
    await page.getByRole('main').getByRole('link', { name }).first().click()
    await page.getByRole('button', { name: 'Options' }).click()
    await page.getByRole('button', { name: 'Delete this account' }).click()
    await press(page, 'Confirm removal')
    await page.getByRole('button', { name: 'Login' }).waitFor()
    await page.getByRole('heading', { name: 'List of accounts' }).waitFor()
    // The watcher hasn't reloaded, so the account must vanish from its open page through the
    // server's notice.
    await main.getByRole('heading', { name }).waitFor({ state: 'detached' })
  })

  test('a wrong password can be mended at once, and a login ends when its owner says so', async () => {
    const page = await arrive('/')
    await logIn(page, 'Cleo', 'guess')
    await dialog(page).getByText('password is wrong').waitFor()
    // Types without touching the field first. This works if the field has kept the focus with its
    // text selected; otherwise the password would go elsewhere or become "guesssecret".
    await page.keyboard.type('secret') // in place of the wrong one
    await page.keyboard.press('Enter')
    await portrait(page, 'Cleo').waitFor()
    await dialog(page).waitFor({ state: 'detached' })

    // somebody's text may hold a frame that nobody sees, under what they click
    await page.evaluate(`document.body.append(
      Object.assign(document.createElement('iframe'), { id: 'unseen', src: '/', width: 1000, height: 600 }))`)
    // The program inside the frame offers a login although the page around it is logged in, so the
    // frame hasn't taken the login over.
    await page.frameLocator('#unseen').getByRole('button', { name: 'Login' }).waitFor()
    await page.evaluate(`document.querySelector('#unseen').remove()`)

    await portrait(page, 'Cleo').click()
    // Copied before logging out, as the test needs the login afterwards.
    const stored = await page.evaluate(() => JSON.parse(localStorage.getItem('tokenpath')!))
    await press(page, 'log out')
    await page.getByRole('button', { name: 'Login' }).waitFor()
    const thief = visitor(server.url, { ...stored, general_password })
    // The copied token is unknown to the server by now, so logging out ends the login there and
    // doesn't merely clear the browser.
    expect((await thief.get('_tokenCheck')).body.code).toBe('token_does_not_exist')
  })

  test('a forgotten password is replaced through a mail', async () => {
    const page = await arrive('/')
    // The wrong password is what brings up the way to recover it.
    await logIn(page, 'Cleo', 'forgotten')
    await press(page, 'Recover the password')
    await press(page, 'Recover by email')
    await page.getByText('cleo@***.***').waitFor()

    // Takes the newest mail and cuts the link down to its path and query. The mail names the
    // address from the settings, while the test server listens elsewhere, and arrive() puts the
    // real one in front.
    const [link] = mailbox
      .mails()
      .at(-1)!
      .match(/\/reset-password\?\S+/)!
    const elsewhere = await arrive(link)
    await elsewhere.getByText('for the account Cleo').waitFor()
    // Uses the same link twice: the first time the password changes, the second time the link is
    // spent.
    for (const outcome of ['The password has been changed', 'Failed to reset password']) {
      await elsewhere.getByLabel('Password', { exact: true }).fill('better')
      await elsewhere.getByRole('button', { name: 'Reset the password' }).click()
      await elsewhere.getByText(outcome).waitFor()
      await elsewhere.goto(server.url + link)
    }
    await logIn(elsewhere, 'Cleo', 'better')
    await portrait(elsewhere, 'Cleo').waitFor()
  })

  test('a page catches up with what it missed while the server was away', async () => {
    const page = await arrive('/')
    const link = (name: string) => page.getByRole('main').getByRole('link', { name, exact: true })
    const notice = page.getByText('The connection to the server was lost')
    // Puts the title into a known state, so that the change after the restart can be told from it.
    await admin.patch('spaces/atelier', { title: 'Atelier' })
    await link('Atelier').waitFor()
    const { port } = new URL(server.url)
    // The folder has to outlive the stop, because the next server takes it over.
    await server.stop({ keep: true })
    await notice.waitFor()

    // The open page goes on calling the address it knows, so the new server must take the same
    // port.
    server = await startTestServer({ folder: server.folder, settings: { desired_port: Number(port) } })
    // This change may come before the page is connected again, and it has to show up all the same.
    await admin.patch('spaces/atelier', { title: 'Workshop' })
    await link('Workshop').waitFor()
    await notice.waitFor({ state: 'detached' })
    // A change after the notice has gone shows that news arrives live again.
    await admin.patch('spaces/atelier', { title: 'Atelier' })
    await link('Atelier').waitFor()
  })
})
