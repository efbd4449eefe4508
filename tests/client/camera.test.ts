import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { login, type Visitor } from '../support/api.ts'
import { openBrowserWithCamera } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let browser: Browser
let server: TestServer
let admin: Visitor

beforeAll(async () => {
  browser = await openBrowserWithCamera()
  server = await startTestServer()
  admin = await login(server.url)
  await admin.post('spaces/_create', { title: 'Class', requested_slug: 'class', $status: 'public' })
})
afterAll(async () => {
  await browser.close()
  await server.stop()
})

/** A device of its own in a project that is open to everyone. */
async function openProject(slug: string, panes: object[] = [{ type: 'capture', size: 100 }]) {
  const project = { title: slug, requested_slug: slug, $status: 'public', $admins: 'everyone' }
  await admin.post('spaces/class/projects/_create', project)
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, hasTouch: true })
  const page = await context.newPage()
  page.setDefaultTimeout(60_000)
  const visit = () =>
    page.goto(`${server.url}/+class/${slug}?projectpanes=${encodeURIComponent(JSON.stringify(panes))}`)
  return { page, visit }
}

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).tap()
const media = async (slug: string) => (await admin.get(`spaces/class/projects/${slug}`)).body.$files

test('a film outlives its pane, and everybody sees it once it is saved', async () => {
  const { page, visit } = await openProject('garden')
  await visit()
  await page.getByTitle('Video', { exact: true }).tap()
  await press(page, 'Record video')
  await page.getByText('3 sec').waitFor()
  await press(page, 'Close – Capture')
  await page.getByText('Choose').waitFor()

  await press(page, 'Capture')
  await page.locator('.plyr video').waitFor()
  const length = () => page.evaluate("document.querySelector('.plyr video').duration")
  await expect.poll(length).toBeGreaterThan(2.5)
  const asks = page.waitForEvent('dialog')
  const closing = page.close({ runBeforeUnload: true })
  expect((await asks).type()).toBe('beforeunload')
  await (await asks).dismiss()
  await closing

  const { page: other, visit: visitLibrary } = await openProject('garden', [{ type: 'collect', size: 100 }])
  await visitLibrary()
  await page.keyboard.press('Space')
  await other.locator('[data-key]').waitFor()
  const [{ $type, $origin, $infos }] = await media('garden')
  expect({ $type, $origin, width: $infos.width }).toEqual({ $type: 'video', $origin: 'capture', width: 1280 })
  expect($infos.duration).toBeLessThan(8)
})

test('a photo that the server refuses is still there', async () => {
  const { page, visit } = await openProject('trip')
  await visit()
  await page.route(
    '**/_upload',
    (route) => route.fulfill({ status: 500, json: { code: 'failed_to_save_file' } }),
    {
      times: 1,
    },
  )
  await press(page, 'Take a photo')
  await press(page, 'Save')
  await page.getByText('It is still here').waitFor()
  await press(page, 'Add to favorites')
  await page.getByText('Media saved').waitFor()
  expect(await media('trip')).toMatchObject([{ $type: 'image', fav: true }])
})

test('tablets that know no WebM record as well', async () => {
  const { page, visit } = await openProject('zoo', [{ type: 'capture', size: 100, mode: 'audio' }])
  await page.addInitScript(`
    const knows = MediaRecorder.isTypeSupported
    MediaRecorder.isTypeSupported = (type) => !type.includes('webm') && knows(type)
  `)
  await visit()
  await press(page, 'Record audio')
  await page.getByText('2 sec').waitFor()
  await press(page, 'Stop recording')
  await press(page, 'Save')
  await page.getByText('Media saved').waitFor()
  const [{ $media_filename, $type, $infos }] = await media('zoo')
  expect([$media_filename.split('.').at(-1), $type, $infos.duration > 1.5]).toEqual(['m4a', 'audio', true])
})

test('Back leads out of the camera', async () => {
  const { page, visit } = await openProject('sea', [])
  await visit()
  await press(page, 'Capture')
  await page.getByTitle('Video', { exact: true }).tap()
  await page.getByRole('button', { name: 'Record video' }).waitFor()
  await page.goBack()
  await page.getByRole('button', { name: 'Take a photo' }).waitFor()
  await page.goBack()
  await page.getByText('Choose').waitFor()
})
