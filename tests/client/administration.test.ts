/*
 * Checks the settings of the place and the questions around them in real browser pages, against
 * one server, one browser and one admin shared by the tests. The tests change settings of that
 * server, so each has to leave it usable: the first removes the password it set, because the admin
 * login the others use doesn't carry one. Direct requests prepare and verify what the pages do.
 */
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { login, signUp, visitor, type Visitor } from '../support/api.ts'
import { openBrowser, visit } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
let browser: Browser
let admin: Visitor
beforeAll(async () => {
  server = await startTestServer()
  browser = await openBrowser()
  admin = await login(server.url)
})
afterAll(async () => {
  await browser.close()
  await server.stop()
})

/** The settings of the place, open at one of their tabs. */
async function openSettings(who: Visitor, tab: string) {
  const page = await visit(browser, server.url, who)
  await page.getByRole('banner').getByRole('button', { name: 'Admin settings' }).click()
  await page.getByRole('dialog').getByRole('combobox').selectOption(tab)
  return page
}
/**
 * The settings are the first dialog, and a dialog opened from them is the last. With just one
 * open, first and last are the same, so a step that closes the inner one has to be waited for.
 */
const field = (page: Page, label: string) =>
  page.getByRole('dialog').first().locator('.u-field', { hasText: label })
const inner = (page: Page) => page.getByRole('dialog').last()

test('whoever sets the password of the place goes on with it and can mend it; the others are asked', async () => {
  // The first is a slip, the second its correction. Both are typed in turn, which shows that
  // whoever set a wrong password isn't shut out by it.
  const passwords = ['sesme', 'sésame']
  // a first try may have left one
  for (const general_password of passwords)
    await visitor(server.url, { ...admin.credentials, general_password }).patch('', { general_password: '' })
  const other = await signUp(server.url, 'ben')
  const page = await openSettings(admin, 'administration_and_access_control')
  // Opened before there is a password, so the question must reach a page that is already in use.
  const others = await visit(browser, server.url, other)
  await others.getByRole('heading', { name: 'Espace de test' }).waitFor()

  const password = field(page, 'General password')
  for (const typed of passwords) {
    await password.getByRole('button').click()
    await inner(page).getByRole('textbox').fill(typed)
    await inner(page).getByRole('button', { name: 'Save' }).click()
    // One dialog left means that the inner one has closed and the settings are still open for the
    // next round.
    await expect.poll(() => page.getByRole('dialog').count()).toBe(1)
  }
  await others.getByText('A password is required').waitFor()

  // whoever is logged in goes on while visitors at the same address guess
  let guesses = 0
  // Counts upwards, so that each guess is a different wrong password. The forwarded address says
  // on whose behalf it is made.
  const guess = (address: string) =>
    fetch(`${server.url}/_api2/_authCheck`, {
      headers: { 'x-forwarded-for': address, authorization: `{"general_password":"${guesses++}"}` },
    }).then((answer) => answer.status)
  // Two guesses every 20 ms, about a hundred a second, keep the limit reached while the right
  // password is typed. Failed requests don't matter here.
  const guessing = setInterval(
    () => ['127.0.0.1', '::1'].map((address) => guess(address).catch(() => {})),
    20,
  )
  try {
    // Waits until the server really refuses further guesses; before that, the next step would
    // prove little.
    await expect.poll(() => guess('127.0.0.1')).toBe(429)
    await others.getByRole('textbox').fill('sésame')
    await others.keyboard.press('Enter')
    await others.getByText('A password is required').waitFor({ state: 'detached' })
  } finally {
    // Must happen even if a step fails, or the guessing would run on into the other tests.
    clearInterval(guessing)
  }
  const knowing = visitor(server.url, { ...admin.credentials, general_password: 'sésame' })
  await expect.poll(async () => (await knowing.get('_authCheck')).status).toBe(200)

  // Removes the password again and then waits until a visitor without any login is let in.
  await password.getByRole('button').click()
  await inner(page).getByRole('button', { name: 'Delete' }).click()
  await expect.poll(async () => (await visitor(server.url).get('_authCheck')).status).toBe(200)
})

test('a typeface takes no name of the program, and what was typed stays', async () => {
  const page = await openSettings(admin, 'fonts')
  await page.getByText('Fonts are used').waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'Add' }).click()
  const name = inner(page).getByRole('textbox')
  await name.fill('Fira Sans')
  await page.keyboard.press('Enter')
  await page.getByText('The program uses this name itself').waitFor()
  // The refusal must leave the name in the field, so that it can be changed instead of typed
  // again.
  expect(await name.inputValue()).toBe('Fira Sans')
})

test('people read before a removal whether the trash keeps it', async () => {
  for (const [remove_permanently, fate] of [
    [true, 'cannot be recovered'],
    [false, 'The trash keeps it'],
  ] as const) {
    // Set before the page is opened, so that the page starts with it.
    await admin.patch('', { remove_permanently })
    const page = await visit(browser, `${server.url}/+espace-de-test/le-ciel-par-la-fenetre`, admin)
    await page.getByRole('button', { name: 'Options' }).first().click()
    await page.getByRole('button', { name: 'Delete', exact: true }).click()
    // The removal isn't confirmed, so the same project is there for the second round.
    await inner(page).getByText(fate).waitFor()
  }
})
