import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ChapterRecord, GridArea } from '../../common/publications.ts'
import type { FileRecord } from '../../common/records.ts'
import { login, type Visitor } from '../support/api.ts'
import { openBrowser, visit } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

const book = 'spaces/class/projects/hens/publications/book'

let browser: Browser
let server: TestServer
let admin: Visitor
let chapter: string

beforeAll(async () => {
  browser = await openBrowser()
  server = await startTestServer()
  admin = await login(server.url)
  await admin.post('spaces/_create', { title: 'Class', requested_slug: 'class', $status: 'public' })
  await admin.post('spaces/class/projects/_create', {
    ...{ title: 'Hens', requested_slug: 'hens', $status: 'public', $admins: 'everyone' },
  })
  await admin.post('spaces/class/projects/hens/publications/_create', {
    ...{ title: 'Our hens', requested_slug: 'book', template: 'edition', $status: 'public' },
    ...{ $admins: 'parent_contributors', layout_mode: 'print', page_width: 148, page_height: 210 },
  })
  const { body } = await admin.post(`${book}/_upload`, { section_title: 'Grid', section_type: 'grid' })
  chapter = body.meta_filename
  await admin.patch(book, { sections_list: [{ meta_filename: chapter }] })
})
afterAll(async () => {
  await browser.close()
  await server.stop()
})

function openBook(opened: object) {
  const panes = JSON.stringify([{ type: 'publish', size: 100, folder: 'book', ...opened }])
  return visit(browser, `${server.url}/+class/hens?projectpanes=${encodeURIComponent(panes)}`, admin)
}

const area = (id: string, column: number): GridArea => ({
  ...{ id, column_start: column, column_end: column + 1, row_start: 1, row_end: 2 },
})
const storedChapter = async (): Promise<ChapterRecord> => (await admin.get(`${book}/${chapter}`)).body
const storedTexts = async () =>
  (await admin.get(book)).body.$files.filter(({ $type }: FileRecord) => $type === 'text')

test('while one person drags an area, another one gives the next a text; it goes with its area', async () => {
  await admin.patch(`${book}/${chapter}`, { grid_areas: [area('A', 1), area('B', 3)] })
  const [one, other] = await Promise.all([openBook({ chapter }), openBook({ chapter })])
  const held = one.locator('[data-area=A]')
  await held.scrollIntoViewIfNeeded()
  const { x, y, height } = (await held.boundingBox())!
  await one.mouse.move(x + 5, y + 5)
  await one.mouse.down()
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
  await one.mouse.up()

  await expect.poll(async () => (await storedChapter()).grid_areas?.[0]?.row_start).toBe(2)
  const { grid_areas, source_medias } = await storedChapter()
  expect(grid_areas![1]!.source_medias).toEqual(source_medias)
  expect(await storedTexts()).toHaveLength(1)

  await one.locator('[data-area=B]').focus()
  await one
    .locator('._gridArea', { has: one.locator('[data-area=B]') })
    .getByTitle('Remove this area')
    .click()
  await one.getByRole('button', { name: 'Confirm removal' }).click()
  await expect.poll(storedTexts).toHaveLength(0)
  expect((await storedChapter()).grid_areas).toHaveLength(1)
})

test('a sheet that hides everything hides no tools, and the pages stay as they were', async () => {
  const text = (await admin.upload(`${book}/_upload`, 'a.md', 'Hello hens', { content_type: 'markdown' }))
    .body
  const source_medias = [{ meta_filename: text.meta_filename }]
  await admin.patch(`${book}/${chapter}`, { grid_areas: [{ ...area('A', 1), column_end: 5, source_medias }] })
  const sheet = { is_css_styles: true, css_title: 'Mine', $type: 'text' }
  const { meta_filename: style } = (await admin.upload(`${book}/_upload`, 'mine.css', '', sheet)).body
  const page = await openBook({ style, edit_graphics: true, view_mode: 'book' })
  const words = page.locator('.pagedjs_page').getByText('Hello hens')
  await words.waitFor()

  await admin.patch(`${book}/${style}`, {
    $content: 'body, button { display: none } @page { margin: 900mm }',
  })
  await page.getByText('The styles can’t be used yet').waitFor()
  expect(await words.count()).toBe(1)
  await page.getByRole('button', { name: 'Reset to default styles' }).click()
  await page.getByRole('button', { name: 'Reset', exact: true }).click()
  await page.getByText('No errors').waitFor()
})

test('what has to be mended leads to its chapter, also when that is open or hidden by the book', async () => {
  const source_medias = [{ meta_filename_in_project: 'gone.jpg.meta.txt' }]
  await admin.patch(`${book}/${chapter}`, { grid_areas: [{ ...area('A', 1), source_medias }] })
  const page = await openBook({ chapter })
  const issue = page.getByRole('button', { name: 'Error on chapter 1' })
  const sheet = page.getByRole('region', { name: 'Grid', exact: true })
  await issue.click()
  await page.waitForTimeout(500) // a sheet that closes fades out
  expect(await sheet.isVisible()).toBe(true)

  await page.setViewportSize({ width: 390, height: 844 })
  expect(await sheet.isVisible()).toBe(false)
  await issue.click()
  await sheet.waitFor()
})
