import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { Browser, Page } from 'playwright-core'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { login, type Visitor } from '../support/api.ts'
import { openBrowser, visit } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let browser: Browser
let server: TestServer
let admin: Visitor

const project = 'spaces/class/projects/hens'
const book = `${project}/publications/book`

beforeAll(async () => {
  browser = await openBrowser()
  server = await startTestServer({ settings: { url: 'https://tresk.example' } })
  admin = await login(server.url)
  await admin.post('spaces/_create', { title: 'Class', requested_slug: 'class', $status: 'public' })
  const everybody = { $status: 'public', $admins: 'everyone' }
  await admin.post('spaces/class/projects/_create', { title: 'Hens', requested_slug: 'hens', ...everybody })
  await admin.post(`${project}/publications/_create`, {
    ...{ title: 'Our hens', requested_slug: 'book', template: 'edition', $status: 'public' },
    ...{ $admins: 'parent_contributors', page_width: 148, page_height: 210 },
  })
  const photo = await sharp({ create: { width: 900, height: 1200, channels: 3, background: 'green' } })
    .jpeg()
    .toBuffer()
  await admin.upload(`${project}/_upload`, 'hen.jpg', photo, { caption: 'Berta (the red one)' })
})
afterAll(async () => {
  await browser.close()
  await server.stop()
})

const openBook = () => {
  const panes = JSON.stringify([{ type: 'publish', size: 100, folder: 'book' }])
  return visit(browser, `${server.url}/+class/hens?projectpanes=${encodeURIComponent(panes)}`)
}
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const editor = (page: Page) =>
  page.getByRole('region', { name: 'Chapter 1' }).getByRole('textbox', { name: 'Content' })

test('two people write a chapter, put a photo into it, and see it in the book', async () => {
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

/** Words that tell where they belong. */
const words = Array.from({ length: 3000 }, (_, i) => `w${i}`)

test('the PDF holds every word in its order, ends with the last, and leads readers to the public address', async () => {
  const paragraphs = Array.from({ length: 50 }, (_, i) => words.slice(i * 60, (i + 1) * 60).join(' '))
  paragraphs.splice(20, 0, '(image: ../hen.jpg.meta.txt)', `${'long'.repeat(50)} ابتث`)
  await admin.upload(`${project}/_upload`, 'notes.pdf', '%PDF-1.4')
  paragraphs.splice(30, 0, '(pdf: ../notes.pdf.meta.txt)')
  const file = { content_type: 'markdown' }
  const { body } = await admin.upload(`${book}/_upload`, 'long.txt', paragraphs.join('\n\n'), file)
  const chapter = await admin.post(`${book}/_upload`, {
    ...{ section_title: 'Long', section_type: 'text', column_count: 2, section_starts_on_page: 'page' },
    main_text_meta: body.meta_filename,
    source_medias: ['hen.jpg', 'notes.pdf'].map((name) => ({ meta_filename_in_project: `${name}.meta.txt` })),
  })
  await admin.patch(book, { sections_list: [{ meta_filename: chapter.body.meta_filename }] })

  const { body: task } = await admin.post(`${book}/_export`, {
    ...{
      recipe: 'pdf',
      page_width: 148,
      page_height: 210,
      view_mode: 'book',
      suggested_file_name: 'printed',
    },
  })
  expect(task.task_id).toBeDefined()
  await expect
    .poll(async () => (await admin.get(`${book}/printed.pdf.meta.txt`)).status, { timeout: 100_000 })
    .toBe(200)
  const pdf = path.join(server.content, book, 'printed.pdf')
  const text = execFileSync('pdftotext', ['-raw', pdf, '-']).toString()
  expect(text.match(/\bw\d+\b/g)).toEqual(words)
  expect(text.trimEnd().split('\f').at(-1)).toContain('w2999')
  const code = `https://tresk.example/_previewmedia?path_to_meta=${project}/notes.pdf.meta.txt`
  expect(readFileSync(pdf, 'latin1')).toContain(code)
})
