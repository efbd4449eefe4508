/*
 * Tries out the samples at /_ui in a real browser: that they load without errors and fit the
 * window, and that the dialogs, table, menu and full-screen part answer to keyboard and mouse.
 * Each test starts with `samples`, which opens the address at a given width and hands back the
 * page once the Dialogs heading is there. From then on a test acts on that page alone, so none
 * depends on what another did.
 */
import { expect, test } from 'vitest'
import { useClass } from '../support/class.ts'

const here = useClass()

/** The page that shows everything screens are built from. */
async function samples(width: number) {
  const page = await here.visit('/_ui', undefined, { viewport: { width, height: 800 } })
  const complaints: string[] = []
  // The listener can only be attached once the visit has given a page, when errors of the first
  // load may be over. The reload below runs everything again with the listener in place.
  page.on('pageerror', (error) => complaints.push(String(error)))
  await page.reload()
  await page.getByRole('heading', { name: 'Dialogs', exact: true }).waitFor()
  return { page, complaints }
}

test.each([360, 1200])('every sample shows and fits in a window %d pixels wide', async (width) => {
  const { page, complaints } = await samples(width)
  expect(complaints).toEqual([])
  // What sticks out widens the scroll width: in a window of 360 pixels, an element that reaches to
  // 400 gives 400 here.
  expect(await page.evaluate('document.documentElement.scrollWidth')).toBe(width)
})

test('a dialog keeps the keyboard until it closes, then gives it back', async () => {
  const { page } = await samples(1000)
  const opener = page.getByRole('button', { name: 'Show modal small' })
  await opener.focus()
  await page.keyboard.press('Enter')
  const dialog = page.getByRole('dialog')
  await dialog.waitFor()
  // The check follows each press, so a focus that slips out behind the dialog and comes back later
  // is noticed too.
  for (let stop = 0; stop < 12; stop++) {
    await page.keyboard.press('Tab')
    const is_outside = await page.evaluate("!!document.activeElement?.closest('main, header')")
    expect(is_outside).toBe(false)
  }
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await expect.poll(() => opener.evaluate((button) => button.matches(':focus'))).toBe(true)
})

test('a row goes up several places by the same key', async () => {
  const { page } = await samples(1000)
  const table = page.locator('._tableEditor').first()
  await table.getByTitle('Add row').click()
  await table.getByTitle('Change order').last().click()
  await table.getByTitle('Add text').last().waitFor()
  // Rows count from zero. Plant, Bean, Sunflower and the new row become Plant, Bean, new,
  // Sunflower. Two steps up then put Sunflower right below Plant.
  await table.getByRole('row').nth(2).getByTitle('Down').click()
  // The focus is set once for both presses, so the second one works only if the button keeps the
  // focus while its row moves.
  await table.getByRole('row').last().getByTitle('Up').focus()
  for (let press = 0; press < 2; press++) await page.keyboard.press('Enter')
  expect(await table.getByRole('row').allInnerTexts()).toEqual([
    expect.stringContaining('Plant'),
    expect.stringContaining('Sunflower'),
    expect.stringContaining('Bean'),
    expect.any(String),
  ])
})

test('a menu on a crowded page shows all its entries, and closes when the focus leaves it', async () => {
  const { page } = await samples(1000)
  const menu = page.locator('._module ._dropDown').first()
  const trigger = menu.locator('button').first()
  await trigger.click()
  const entries = menu.getByRole('button', { name: /Entry/ })
  expect(await entries.count()).toBe(8)
  // A trial click makes Playwright's checks, such as whether something covers the entry, but
  // doesn't press, so the menu stays open for the next one.
  for (const entry of await entries.all()) await entry.click({ trial: true })
  await trigger.focus()
  // Eight stops for the eight entries, and the ninth is outside the menu.
  for (let stop = 0; stop < 9; stop++) await page.keyboard.press('Tab')
  expect(await trigger.getAttribute('aria-expanded')).toBe('false')
})

test('a dialog opens above what fills the screen, and keeps its words when that ends', async () => {
  const { page } = await samples(1000)
  await page.getByRole('button', { name: 'Fill the screen' }).click()
  await page.waitForFunction('document.fullscreenElement')
  await page.getByRole('button', { name: 'Show a notice' }).click()
  await page.getByText('A notice', { exact: true }).click({ trial: true })
  await page.getByRole('button', { name: 'Open a dialog' }).click()
  const words = page.getByRole('dialog').getByRole('textbox')
  await words.click()
  await page.keyboard.type('still ')
  await page.evaluate('document.exitFullscreen()')
  await page.waitForFunction('!document.fullscreenElement')
  // Typing goes wherever the focus is, so the rest of the sentence has to wait until the box has
  // it back.
  await expect.poll(() => words.evaluate((box) => box.matches(':focus'))).toBe(true)
  await page.keyboard.type('here')
  expect(await words.inputValue()).toBe('still here')
})
