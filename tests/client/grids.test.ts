/*
 * Tests grid chapters of a book in the browser, mostly with two people at work on the same one.
 * makeGrid builds the book through the server's interface and returns an open() that shows it in a
 * new page. The tests then let changes cross, by a held mouse, an unconfirmed choice or a cut
 * line, and read the stored chapter to see that neither side has lost anything. The others deal
 * with style sheets, reported errors and touch.
 */
import type { BrowserContextOptions, Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { ChapterRecord, GridArea } from '../../common/publications.ts'
import type { Fields, FileRecord } from '../../common/records.ts'
import { makeBook } from '../support/books.ts'
import { visit } from '../support/browser.ts'
import { addressOf, useClass } from '../support/class.ts'
import { layWire } from '../support/wire.ts'

const here = useClass()

/**
 * One cell in the first row. The end is the line after the last column, so area('B', 3) runs from
 * 3 to 4 and leaves column 2 empty beside area('A', 1).
 */
const area = (id: string, column: number): GridArea => ({
  ...{ id, column_start: column, column_end: column + 1, row_start: 1, row_end: 2 },
})

async function makeGrid(...grid_areas: GridArea[]) {
  const project = await here.makeProject()
  const grid = { section_title: 'Grid', section_type: 'grid' as const, grid_areas }
  const { path, folder, chapters, addText } = await makeBook(here.admin, project, [grid])
  const chapter = chapters[0]!
  // A given pane replaces the default instead of adding to it: open({ style }) shows the book
  // without an open chapter.
  const open = (pane: Fields = { chapter }, device?: BrowserContextOptions) =>
    here.openPublications(project, { folder, ...pane }, device)
  return { project, path, folder, chapter, addText, open }
}

test('while one person drags an area, another one gives the next a text; it goes with its area', async () => {
  const { path, chapter, open } = await makeGrid(area('A', 1), area('B', 3))
  const storedChapter = async (): Promise<ChapterRecord> => (await here.admin.get(`${path}/${chapter}`)).body
  const storedTexts = async () =>
    (await here.admin.get(path)).body.$files.filter(({ $type }: FileRecord) => $type === 'text')
  const [one, other] = await Promise.all([open(), open()])
  const held = one.locator('[data-area=A]')
  await held.hover({ position: { x: 5, y: 5 } })
  await one.mouse.down()
  // The mouse holds the area 5 pixels from its corner. Moving it down by exactly one height lands
  // in the next row: with y 200 and height 150 it goes from 205 to 355, and row_start from 1 to 2.
  const { x, y, height } = (await held.boundingBox())!
  await one.mouse.move(x + 5, y + 5 + height)

  // An impatient finger.
  await other
    .getByRole('region', { name: 'B', exact: true })
    .getByRole('button', { name: 'Add text' })
    .dblclick()
  await other
    .getByRole('region', { name: 'B', exact: true })
    .locator('.ql-editor[contenteditable=true]')
    .waitFor()
  // The area is let go after the other page has its text, so the new position is saved on top of a
  // change made during the drag.
  await one.mouse.up()

  await expect.poll(async () => (await storedChapter()).grid_areas?.[0]?.row_start).toBe(2)
  const { grid_areas, source_medias } = await storedChapter()
  // The chapter lists its media too, and that list has to agree with the one of the area.
  expect(grid_areas![1]!.source_medias).toEqual(source_medias)
  // The double click must have made a single text.
  expect(await storedTexts()).toHaveLength(1)

  await one.locator('[data-area=B]').focus()
  await one
    .locator('._gridArea', { has: one.locator('[data-area=B]') })
    .getByTitle('Remove this area')
    .click()
  await one.getByRole('button', { name: 'Confirm removal' }).click()
  // Removing the area has to delete the file of its text as well, not just the reference in the
  // chapter.
  await expect.poll(storedTexts).toHaveLength(0)
  expect((await storedChapter()).grid_areas).toHaveLength(1)
})

test('a picture that somebody picks for an area leaves the text that a classmate has begun there', async () => {
  const { path, project, chapter, open } = await makeGrid(area('A', 1))
  const photo = sharp({ create: { width: 90, height: 120, channels: 3, background: 'green' } }).jpeg()
  await here.admin.upload(`${project}/_upload`, 'hen.jpg', await photo.toBuffer())
  const [ana, ben] = await Promise.all([open(), open()])
  const areaOf = (page: Page) => page.getByRole('region', { name: 'A', exact: true })
  // The picture is chosen but not confirmed yet. Select follows when the text has already appeared
  // on this page.
  await areaOf(ben).getByRole('button', { name: 'Add image' }).click()
  await ben.getByRole('button', { name: 'hen.jpg' }).first().click()
  await areaOf(ana).getByRole('button', { name: 'Add text' }).click()
  await areaOf(ana).locator('.ql-editor[contenteditable=true]').pressSequentially('Our bees')
  await areaOf(ben).getByText('Our bees').waitFor()
  const picker = ben.getByRole('button', { name: 'Select', exact: true })
  await picker.click()
  // The button disappears once the choice is dealt with. Looking for the text earlier would prove
  // nothing.
  await picker.waitFor({ state: 'detached' })
  await areaOf(ana).getByText('Our bees').waitFor()
  const { grid_areas } = (await here.admin.get(`${path}/${chapter}`)).body
  // The text is a file of the book and is named by meta_filename, while media from the project go
  // by meta_filename_in_project.
  expect(grid_areas[0].source_medias[0]).toHaveProperty('meta_filename')
})

test('what somebody fills or removes without a line leaves what classmates write there until it is back', async () => {
  const { path, project, folder, chapter, open } = await makeGrid(area('A', 1), area('B', 3))
  const photo = sharp({ create: { width: 90, height: 120, channels: 3, background: 'green' } }).jpeg()
  await here.admin.upload(`${project}/_upload`, 'hen.jpg', await photo.toBuffer())
  // A connection that can be interrupted. One person's page runs through it, the other opens the
  // server directly and stays online throughout.
  const wire = await layWire(here.server.url)
  const address = wire.url + addressOf(project, { type: 'publish', folder, chapter })
  const ben = await visit(here.browser, address, undefined, { viewport: { width: 1100, height: 800 } })
  const areaOf = (page: Page, name: string) => page.getByRole('region', { name, exact: true })
  await areaOf(ben, 'A').getByRole('button', { name: 'Add image' }).click()
  await ben.getByRole('button', { name: 'hen.jpg' }).first().click()
  // Cut after the picture is picked and before it is confirmed, so that both the filling of A and
  // the removal in B happen offline.
  wire.cut()
  await ben.getByRole('button', { name: 'Select', exact: true }).click()
  await areaOf(ben, 'B').getByRole('button', { name: 'Delete' }).click()
  await ben.getByRole('button', { name: 'Confirm removal' }).click()

  // Opened while the line is down, so this page finds both areas empty and knows nothing of the
  // waiting changes.
  const ana = await open()
  for (const name of ['A', 'B']) {
    await areaOf(ana, name).getByRole('button', { name: 'Add text' }).click()
    await areaOf(ana, name).locator('.ql-editor[contenteditable=true]').pressSequentially(`Bees in ${name}`)
  }
  wire.mend()
  // Waits until the returning page shows both texts. By then it is back in touch, and the stored
  // chapter can be read.
  for (const name of ['A', 'B']) await areaOf(ben, name).getByText(`Bees in ${name}`).waitFor()
  const { grid_areas } = (await here.admin.get(`${path}/${chapter}`)).body
  expect(grid_areas).toMatchObject(Array(2).fill({ source_medias: [{ meta_filename: /./ }] }))
  wire.remove()
})

test('a sheet that hides everything hides no tools, the pages stay as they were, and it can be removed', async () => {
  const { path, chapter, addText, open } = await makeGrid()
  // The text comes first, because the area refers to it by its file name.
  const source_medias = [{ meta_filename: await addText('Hello hens') }]
  await here.admin.patch(`${path}/${chapter}`, {
    grid_areas: [{ ...area('A', 1), column_end: 5, source_medias }],
  })
  const sheet = { is_css_styles: true, css_title: 'Mine', $type: 'text' }
  // A second sheet, which must not step in when the open one is deleted: the test ends at the
  // default styles.
  await here.admin.upload(`${path}/_upload`, 'other.css', '', { ...sheet, css_title: 'Other' })
  const { meta_filename: style } = (await here.admin.upload(`${path}/_upload`, 'mine.css', '', sheet)).body
  const page = await open({ style, edit_graphics: true, view_mode: 'book' })
  const words = page.locator('.pagedjs_page').getByText('Hello hens')
  await words.waitFor()

  // Written straight to the server while the page is open, so the sheet arrives from outside, as
  // from another person. It hides the book and the buttons that are needed to repair it.
  await here.admin.patch(`${path}/${style}`, {
    $content: 'body, button { display: none } .edition { display: none }',
  })
  await page.getByText('The styles can’t be used yet').waitFor()
  // The pages from before the change have to stay, with the text in them once and not a second
  // time.
  expect(await words.count()).toBe(1)
  await page.getByRole('button', { name: 'Reset to default styles' }).click()
  await page.getByRole('button', { name: 'Reset', exact: true }).click()
  await page.getByText('No errors').waitFor()

  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await page.getByRole('button', { name: 'Confirm removal' }).click()
  await page.getByRole('heading', { name: 'Default styles' }).waitFor()
})

test('what has to be mended leads to its chapter, also when that is open or hidden by the book', async () => {
  // Refers to a picture that was not uploaded, and this causes the reported error.
  const source_medias = [{ meta_filename_in_project: 'gone.jpg.meta.txt' }]
  const { chapter, open } = await makeGrid({ ...area('A', 1), source_medias })
  const page = await open()
  const issue = page.getByRole('button', { name: 'Error on chapter 1' })
  const sheet = page.getByRole('region', { name: 'Grid', exact: true })
  // The chapter is open already, and the click must leave it open. The address is checked for it
  // further down.
  await issue.click()
  // What is opened and closed arrives in the address in its order.
  await page.getByRole('button', { name: 'Book', exact: true }).click()
  await page.waitForURL(/view_mode/)
  expect(decodeURIComponent(page.url())).toContain(chapter)

  // In this width the book covers the chapter. The same button now has to bring it to the front.
  await page.setViewportSize({ width: 390, height: 844 })
  await sheet.waitFor({ state: 'hidden' })
  await issue.click()
  await sheet.waitFor()
})

test('a finger on a tablet goes on with the text of the narrowest area', async () => {
  const { open, chapter } = await makeGrid(area('A', 1))
  // hasTouch lets the page take real taps. The grid has a single area, one column wide, and its
  // controls have to fit in there.
  const page = await open({ chapter }, { viewport: { width: 820, height: 1180 }, hasTouch: true })
  await page.getByRole('button', { name: 'Add text' }).tap()
  // A tap waits until the button is visible and not covered by something else. If a finger
  // couldn't reach it, this fails after ten seconds.
  await page.locator('._continue').tap({ timeout: 10_000 })
  await page.getByText('Click on an empty cell to create a chained area.').waitFor()
})
