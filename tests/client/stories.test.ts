import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { login, type Visitor } from '../support/api.ts'
import { openBrowser } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let browser: Browser
let server: TestServer
let admin: Visitor

const project = 'spaces/class/projects/garden'

beforeAll(async () => {
  browser = await openBrowser()
  server = await startTestServer()
  admin = await login(server.url)
  const open = { $status: 'public', $admins: 'everyone' }
  await admin.post('spaces/_create', { title: 'Class', requested_slug: 'class', ...open })
  await admin.post('spaces/class/projects/_create', { title: 'Garden', requested_slug: 'garden', ...open })
})
afterAll(async () => {
  await browser.close()
  await server.stop()
})

/** A story with one chapter, in which each text has a module of its own. */
async function makeStory(slug: string, texts: string[]) {
  const path = `${project}/publications/${slug}`
  const fields = { title: slug, requested_slug: slug, template: 'story_with_sections', $admins: 'everyone' }
  await admin.post(`${project}/publications/_create`, fields)
  const modules_list = []
  for (const [place, text] of texts.entries()) {
    const own = await admin.upload(`${path}/_upload`, `text-${place}.txt`, `<p>${text}</p>`)
    const source_medias = [{ meta_filename: own.body.meta_filename }]
    const module = { requested_slug: 'module', module_type: 'mosaic', source_medias }
    modules_list.push((await admin.post(`${path}/_upload`, module)).body.meta_filename)
  }
  const chapter = await admin.post(`${path}/_upload`, { section_title: 'Bees', modules_list })
  await admin.patch(path, { sections_list: [{ meta_filename: chapter.body.meta_filename }] })
  return path
}

async function openStory(slug: string, folder = slug) {
  const context = await browser.newContext({ viewport: { width: 1100, height: 800 } })
  const page = await context.newPage()
  page.setDefaultTimeout(60_000)
  const panes = JSON.stringify([{ type: 'publish', size: 100, folder }])
  await page.goto(`${server.url}/+class/garden?projectpanes=${encodeURIComponent(panes)}`)
  return page
}

const modules = (page: Page) => page.locator('._publicationModule')
const module = (page: Page, text: string) => modules(page).filter({ hasText: text })
const editor = (page: Page) => page.locator('[contenteditable=true]')
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const edit = (page: Page, text: string) => module(page, text).getByRole('button', { name: 'Edit' }).click()

test('whoever writes keeps the cursor while another moves, adds and removes around them', async () => {
  const path = await makeStory('bees', ['one', 'two', 'three', 'four'])
  const [ana, ben] = await Promise.all([openStory('bees'), openStory('bees')])
  await edit(ana, 'three')
  await editor(ana).click()
  await ana.keyboard.press('End')
  await ana.keyboard.type(' bees')

  // Twice past the text that Ana writes: once her module is the one that moves in the page.
  await edit(ben, 'two')
  await press(ben, 'Down')
  await expect.poll(() => modules(ana).nth(1).innerText()).toContain('three bees')
  await ana.keyboard.type(' and')
  await press(ben, 'Up')
  await expect.poll(() => modules(ana).nth(2).innerText()).toContain('three bees and')
  await ana.keyboard.type(' ants')
  await ben.getByRole('group', { name: 'Options' }).getByRole('button', { name: 'Options' }).click()
  await press(ben, 'Delete')
  await press(ben, 'Confirm removal')
  await expect.poll(() => modules(ana).count()).toBe(3)
  await ben.getByRole('button', { name: 'Write' }).click()
  await expect.poll(() => modules(ana).count()).toBe(4)
  await ana.keyboard.type(' and flies')
  await press(ana, 'Done')

  const written = async () => (await admin.get(`${path}/text-2.txt.meta.txt`)).body.$content
  await expect.poll(written).toBe('<p>three bees and ants and flies</p>')
  const { body } = await admin.get(path)
  const names = body.$files.map(({ $path }: { $path: string }) => $path.split('/').at(-1))
  // The text that stood in the removed module went with it.
  expect(names).not.toContain('text-1.txt.meta.txt')
})

test('a module is made and moved by the keys alone, and keeps the focus', async () => {
  await makeStory('keys', ['one', 'two'])
  const page = await openStory('keys')
  await page.getByRole('button', { name: 'Write' }).focus()
  await page.keyboard.press('Enter')
  await expect.poll(() => editor(page).evaluate((text) => text.matches(':focus'))).toBe(true)
  await page.keyboard.type('three')

  const up = page.getByRole('button', { name: 'Up', exact: true })
  await up.focus()
  await page.keyboard.press('Enter')
  await expect.poll(() => modules(page).nth(1).innerText()).toContain('three')
  expect(await up.evaluate((button) => button.matches(':focus'))).toBe(true)
  await page.keyboard.press('Enter')
  await expect.poll(() => modules(page).first().innerText()).toContain('three')
  // The first can't go up: the way back has the focus.
  const down = page.getByRole('button', { name: 'Down', exact: true })
  await expect.poll(() => down.evaluate((button) => button.matches(':focus'))).toBe(true)
})

test('two who open a new story begin one chapter', async () => {
  const path = await makeStory('new', [])
  await admin.patch(path, { sections_list: [] })
  const pages = await Promise.all([openStory('new'), openStory('new')])
  for (const page of pages) await page.getByRole('heading', { name: 'Chapter 1' }).waitFor()
  await expect.poll(async () => (await admin.get(path)).body.sections_list).toHaveLength(1)
})

test('a long chapter draws what is near the window, and all of it for a printer', async () => {
  await makeStory(
    'long',
    Array.from({ length: 60 }, (_, place) => `text ${place}`),
  )
  const page = await openStory('long')
  await modules(page).first().waitFor()
  expect(await modules(page).count()).toBeLessThan(30)
  await page.evaluate("window.dispatchEvent(new Event('beforeprint'))")
  await expect.poll(() => modules(page).count()).toBe(60)
})
