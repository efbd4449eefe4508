import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { makeBook } from '../support/books.ts'
import { useClass } from '../support/class.ts'

const here = useClass({ url: 'https://tresk.example' })

async function makeProject() {
  const project = await here.makeProject()
  const photo = sharp({ create: { width: 900, height: 1200, channels: 3, background: 'green' } }).jpeg()
  const caption = 'Berta (the red one)'
  await here.admin.upload(`${project}/_upload`, 'hen.jpg', await photo.toBuffer(), { caption })
  return project
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/** What is typed before it can be written in goes nowhere. */
const editor = (page: Page) =>
  page
    .getByRole('region', { name: 'Chapter 1' })
    .getByRole('textbox', { name: 'Content' })
    .and(page.locator('[contenteditable=true]'))

test('two people write a chapter, put a photo into it, and see it in the book', async () => {
  const project = await makeProject()
  const { folder } = await makeBook(here.admin, project)
  const openBook = () => here.openPublications(project, { folder })
  const [ana, ben] = await Promise.all([openBook(), openBook()])
  await button(ana, 'Text').click()
  await editor(ana).pressSequentially('Ana writes. ')
  await button(ben, 'Chapter 1').first().click()
  await editor(ben).getByText('Ana writes.').waitFor()
  await editor(ben).press('Control+End')
  await editor(ben).pressSequentially('So does Ben. ')
  await editor(ana).getByText('So does Ben.').waitFor()

  await button(ana, 'Import').click()
  await ana.getByRole('button', { name: 'hen.jpg' }).first().click()
  await button(ana, 'Select').click()
  await button(ana, 'Add').last().click()
  await button(ben, 'Book').click()
  const pages = ben.locator('.pagedjs_page')
  await pages.getByText('Ana writes.').waitFor()
  await pages.getByText('Berta (the red one)').waitFor({ state: 'attached' })
})

async function putPhoto(page: Page) {
  await button(page, 'Import').click()
  await page.getByRole('button', { name: 'hen.jpg' }).first().click()
  await button(page, 'Select').click()
  await button(page, 'Add').last().click()
  await editor(page).getByText('hen.jpg').waitFor()
}
/** A PDF is made from these records. */
const hasPhoto = async (book: string) =>
  JSON.stringify((await here.admin.get(`${book}/_public`)).body).includes('"$media_filename":"hen.jpg"')

test.each([
  ['its chapter is closed', (page: Page) => button(page, 'Close').first().click()],
  ['the page is closed', (page: Page) => page.close({ runBeforeUnload: true })],
])('a photo is in the PDF also when %s as soon as it was put there', async (_when, close) => {
  const project = await makeProject()
  const { folder, path: book } = await makeBook(here.admin, project)
  const page = await here.openPublications(project, { folder })
  await button(page, 'Text').click()
  await editor(page).pressSequentially('Look: ')
  await putPhoto(page)
  await close(page)
  await expect.poll(() => hasPhoto(book), { timeout: 30_000 }).toBe(true)
})

test('a photo stays in the PDF when somebody closes the chapter whose phone still composes a word', async () => {
  const project = await makeProject()
  const { folder, path: book } = await makeBook(here.admin, project)
  const openBook = () => here.openPublications(project, { folder })
  const [ana, ben] = await Promise.all([openBook(), openBook()])
  await button(ana, 'Text').click()
  await button(ben, 'Chapter 1').first().click()
  await editor(ben).pressSequentially('Look')
  await editor(ana).getByText('Look').waitFor()
  const phone = await ben.context().newCDPSession(ben)
  await phone.send('Input.imeSetComposition', { text: ' he', selectionStart: 3, selectionEnd: 3 })
  await putPhoto(ana)
  await button(ana, 'Close').first().click()
  await ana.getByText('hen.jpg').first().waitFor()
  await expect.poll(() => hasPhoto(book)).toBe(true)
  await button(ben, 'Close').first().click()
  await ben.getByText('hen.jpg').first().waitFor()
  expect(await hasPhoto(book)).toBe(true)
})

test('a chapter that was printed without its photo gets it once somebody opens it', async () => {
  const project = await makeProject()
  const chapter = {
    section_type: 'text',
    section_title: 'Hens',
    text: '(image: ../hen.jpg.meta.txt)',
  } as const
  const { folder, path: book } = await makeBook(here.admin, project, [chapter])
  const shown = async () => JSON.stringify((await here.admin.get(`${book}/_public`)).body)
  expect(await shown()).not.toContain('"$media_filename":"hen.jpg"')
  const page = await here.openPublications(project, { folder })
  await button(page, 'Hens').first().click()
  await expect.poll(shown, { timeout: 30_000 }).toContain('"$media_filename":"hen.jpg"')
})

test('the pages go to a chapter that was moved or added, and none of them covers what is around it', async () => {
  const project = await makeProject()
  const cover =
    '<a href="https://x.example" class="_baseModal" style="position: fixed; inset: 0; z-index: 9999">x</a>'
  const long = Array(9).fill('hens').join('\n\n(break: page)\n\n')
  const { folder } = await makeBook(here.admin, project, [
    { section_title: 'One', text: `${cover}\n\n${long}` },
    { section_title: 'Two', section_starts_on_page: 'page', text: 'eggs' },
    { section_title: 'Three', section_starts_on_page: 'page', text: long },
  ])
  const page = await here.openPublications(project, { folder })
  const web = page.getByRole('navigation').filter({ hasText: 'Three' })
  await web.getByRole('button', { name: 'One' }).click()
  await page.getByText('hens').first().waitFor()
  await web.getByRole('button', { name: 'Two' }).click()
  await page.getByText('eggs').last().waitFor()
  await button(page, 'Close').click()
  await button(page, 'Book').click()
  await page.getByText('No errors').waitFor()

  const book = page.locator('._preview')
  const isSeen = (title: string) => async () => {
    const { y } = (await book.getByRole('heading', { name: title }).boundingBox())!
    return y > 0 && y < 800
  }
  const places = page.getByLabel('Move').last()
  await places.focus()
  await places.selectOption({ label: '1' })
  await expect.poll(isSeen('Three'), { timeout: 20_000 }).toBe(true)
  await button(page, 'Text').click()
  await expect.poll(isSeen('Chapter 4'), { timeout: 20_000 }).toBe(true)
})

test('a book that stopped the page waits until somebody asks, while its chapters can be changed', async () => {
  const project = await makeProject()
  const { folder } = await makeBook(here.admin, project, [{ section_title: 'Heavy', text: 'columns' }])
  const page = await here.openPublications(project, { folder })
  const tab = await page.context().newCDPSession(page)
  await page.evaluate(`new MutationObserver(() => {
    if (!document.querySelector('.edition .content')) return
    console.log('drawing')
    for (;;);
  }).observe(document, { childList: true, subtree: true })`)
  const drawing = page.waitForEvent('console', (message) => message.text() === 'drawing')
  button(page, 'Heavy')
    .last()
    .click()
    .catch(() => {}) // the page ends before it answers
  await drawing
  const crashed = page.waitForEvent('crash')
  tab.send('Page.crash').catch(() => {})
  await crashed

  await tab.send('Page.reload')
  const seen = async () => {
    const { result } = await tab.send('Runtime.evaluate', { expression: 'document.body.innerText' })
    return result.value as string
  }
  await expect.poll(seen, { timeout: 20_000 }).toMatch(/Heavy[^]*This page stopped the last time/)
})

/** Words that tell where they belong. */
const words = Array.from({ length: 3000 }, (_, i) => `w${i}`)

test('the PDF holds every word in its order, ends with the last, and leads readers to the public address', async () => {
  const paragraphs = Array.from({ length: 50 }, (_, i) => words.slice(i * 60, (i + 1) * 60).join(' '))
  // What is hard to divide among pages: a song with its refrain, and a word without an end.
  paragraphs.splice(10, 0, Array(150).fill('la la').join('\n'), 'q'.repeat(3000))
  paragraphs.splice(20, 0, '(image: ../hen.jpg.meta.txt)', 'ابتث')
  paragraphs.splice(30, 0, '(pdf: ../notes.pdf.meta.txt)')
  const project = await makeProject()
  await here.admin.upload(`${project}/_upload`, 'notes.pdf', '%PDF-1.4')
  const source_medias = ['hen.jpg.meta.txt', 'notes.pdf.meta.txt'].map((name) => ({
    meta_filename_in_project: name,
  }))
  // A picture higher than its area: the text behind it goes on in the next one.
  const half = { column_start: 1, column_end: 7 }
  const upper = { id: 'A', ...half, row_start: 1, row_end: 4 }
  const lower = { id: 'A1', ...half, row_start: 4, row_end: 7 }
  const {
    path: book,
    chapters,
    addText,
  } = await makeBook(here.admin, project, [
    { section_title: 'Long', column_count: 2, text: paragraphs.join('\n\n'), source_medias },
    { section_title: 'Page', section_type: 'grid' },
  ])
  const text_of_area = await addText('(image: ../hen.jpg.meta.txt)\n\nThe hens are asleep.', {
    source_medias,
  })
  await here.admin.patch(`${book}/${chapters[1]}`, {
    grid_areas: [{ ...upper, source_medias: [{ meta_filename: text_of_area }] }, lower],
  })

  const size = { page_width: 148, page_height: 210 }
  const { status } = await here.admin.post(`${book}/_export`, {
    ...{ recipe: 'pdf', ...size, view_mode: 'book', suggested_file_name: 'printed' },
  })
  expect(status).toBe(200)
  await expect
    .poll(async () => (await here.admin.get(`${book}/printed.pdf.meta.txt`)).status, { timeout: 100_000 })
    .toBe(200)
  const pdf = path.join(here.server.content, book, 'printed.pdf')
  const text = execFileSync('pdftotext', ['-raw', pdf, '-']).toString()
  expect(text.match(/\bw\d+\b/g)).toEqual(words)
  expect(text.match(/\bla\b/g)).toHaveLength(300)
  expect(text.match(/q/g)).toHaveLength(3000)
  expect(text.trimEnd().split('\f').at(-1)).toContain('The hens are asleep.')
  const code = `https://tresk.example/_previewmedia?path_to_meta=${project}/notes.pdf.meta.txt`
  expect(readFileSync(pdf, 'latin1')).toContain(code)
})
