import { readFile } from 'node:fs/promises'
import sharp from 'sharp'
import type { Browser, BrowserContextOptions, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Drawing } from '../../common/publications.ts'
import { login, type Visitor } from '../support/api.ts'
import { openBrowser } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let browser: Browser
let server: TestServer
let admin: Visitor

const project = 'spaces/class/projects/river'

beforeAll(async () => {
  browser = await openBrowser()
  server = await startTestServer()
  admin = await login(server.url)
  const open = { $status: 'public', $admins: 'everyone' }
  await admin.post('spaces/_create', { title: 'Class', requested_slug: 'class', ...open })
  await admin.post('spaces/class/projects/_create', { title: 'River', requested_slug: 'river', ...open })
})
afterAll(async () => {
  await browser.close()
  await server.stop()
})

/** A map publication with these views. */
async function makeMap(slug: string, views: object[]) {
  const path = `${project}/publications/${slug}`
  const fields = { title: slug, requested_slug: slug, template: 'cartography', $admins: 'everyone' }
  await admin.post(`${project}/publications/_create`, { ...fields, $public: true })
  const sections_list = []
  for (const view of views) sections_list.push((await admin.post(`${path}/_upload`, view)).body)
  await admin.patch(path, { sections_list: sections_list.map(({ meta_filename }) => ({ meta_filename })) })
  return sections_list.map(({ meta_filename }) => `${path}/${meta_filename}`)
}

/** A page for which the internet is a chessboard whose squares tell their zoom, column and row. */
async function newPage(options: BrowserContextOptions = {}) {
  const context = await browser.newContext({ viewport: { width: 1300, height: 800 }, ...options })
  await context.route(/^https:/, (route) => {
    const [zoom, column, row] = route.request().url().match(/\d+(?=[/.@])/g)!.slice(-3) // prettier-ignore
    const color = (Number(column) + Number(row)) % 2 ? 'tan' : 'wheat'
    const body = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256"><rect width="256" height="256" fill="${color}"/><text y="30">${zoom}/${column}/${row}</text></svg>`
    const headers = { 'access-control-allow-origin': '*' }
    return route.fulfill({ contentType: 'image/svg+xml', body, headers })
  })
  const page = await context.newPage()
  page.setDefaultTimeout(60_000)
  return page
}

async function openMap(folder: string) {
  const page = await newPage()
  const panes = JSON.stringify([{ type: 'publish', size: 100, folder }])
  await page.goto(`${server.url}/+class/river?projectpanes=${encodeURIComponent(panes)}`)
  await page.locator('._displayOnMap canvas').first().waitFor()
  await page.locator('._projectPanes').evaluate((panes) => panes.scrollIntoView())
  return page
}

/** Taps the map at these shares of its width and height. */
async function tap(page: Page, x: number, y: number) {
  const { width, height } = (await page.locator('._displayOnMap').boundingBox())!
  await page.locator('._displayOnMap').click({ position: { x: x * width, y: y * height } })
}
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const stored = async (path: string) => (await admin.get(path)).body

test('two people draw at once: both drawings stay, also the half-drawn one', async () => {
  const [view] = await makeMap('shared', [{ section_title: 'Shared' }])
  const [ana, ben] = await Promise.all([openMap('shared'), openMap('shared')])
  const drawings = async (): Promise<Drawing[]> => (await stored(view!)).map_geom_features ?? []

  await press(ana, 'Polygon')
  await tap(ana, 0.5, 0.3)
  await tap(ana, 0.7, 0.3)

  await press(ben, 'Circle')
  await tap(ben, 0.5, 0.5)
  await tap(ben, 0.6, 0.5)
  await expect.poll(async () => (await drawings()).length).toBe(1)

  await tap(ana, 0.7, 0.6)
  await press(ana, 'End drawing')
  await expect.poll(async () => (await drawings()).map(({ type }) => type)).toEqual(['Circle', 'Polygon'])
  expect((await drawings())[1]!.coords![0]).toHaveLength(4)

  // Ben's circle has come to Ana, who takes it away. For a moment the map waits whether a click becomes a double one.
  await ana.waitForTimeout(500)
  await press(ana, 'Select')
  await tap(ana, 0.5, 0.5)
  await press(ana, 'Delete')
  await expect.poll(async () => (await drawings()).map(({ type }) => type)).toEqual(['Polygon'])
})

test('whoever can’t point at a drawing selects and moves it with keys', async () => {
  const line = (id: string, longitude: number): Drawing => {
    const coords: [number, number][] = [[longitude, 45], [longitude + 1, 46]] // prettier-ignore
    return { id, type: 'LineString', coords }
  }
  const [view] = await makeMap('keys', [{ map_geom_features: [line('west', 2), line('east', 6)] }])
  const page = await openMap('keys')
  const starts = async () =>
    (await stored(view!)).map_geom_features.map(({ coords }: Drawing) => (coords as number[][])[0]![0])

  await page.locator('._displayOnMap ._area').focus()
  await page.keyboard.press('Space')
  const next = page.locator('._drawingPanel').getByRole('button', { name: 'Next', exact: true })
  for (let times = 0; times < 2; times++) await next.press('Enter')
  await page.getByText('Outline color').waitFor()
  await page.keyboard.press('ArrowRight')
  await expect.poll(async () => (await starts())[1]).toBeGreaterThan(6)
  expect((await starts())[0]).toBe(2)
})

test('what is made on a picture stands there, in its pixels', async () => {
  const picture = await sharp({ create: { width: 800, height: 400, channels: 3, background: 'tan' } })
    .jpeg()
    .toBuffer()
  const { body } = await admin.upload(`${project}/_upload`, 'plan.jpg', picture as Buffer<ArrayBuffer>)
  const [view] = await makeMap('plan', [
    { map_baselayer: 'image', map_base_media_filename: body.meta_filename },
  ])
  const page = await openMap('plan')
  await tap(page, 0.5, 0.5)
  await page.locator('._mapPopup').getByRole('button', { name: 'Write' }).click()

  await expect.poll(async () => (await stored(view!)).modules_list?.length).toBe(1)
  const { modules_list } = await stored(view!)
  const { location } = await stored(`${project}/publications/plan/${modules_list[0]}`)
  expect(location.longitude).toBeCloseTo(400, -1)
  expect(location.latitude).toBeCloseTo(200, -1)

  await page.locator('._viewOptions').getByRole('button', { name: 'Untitled' }).click()
  const ground = page.getByRole('combobox', { name: 'Basemap' })
  await expect
    .poll(() => ground.locator('option:not([disabled])').allInnerTexts())
    .toEqual(['Image or drawing', 'Color'])
})

test('a module that moves from the earth to a picture leaves its place behind', async () => {
  const views = [{ section_title: 'Earth' }, { section_title: 'Plan', map_baselayer: 'color' }]
  const [earth, plan] = await makeMap('moved', views)
  const module = { module_type: 'mosaic', location: { longitude: 4, latitude: 45 } }
  const { body } = await admin.post(`${project}/publications/moved/_upload`, module)
  await admin.patch(earth!, { modules_list: [body.meta_filename] })
  const page = await openMap('moved')
  await page.locator('._modulesList').locator('[data-edit]').click()
  await page.locator('._moduleMenu ._end button').first().click()
  await press(page, 'Move to another chapter')
  await page.getByRole('dialog').getByRole('combobox').selectOption('Plan')
  await page.getByRole('dialog').getByRole('button', { name: 'Move' }).click()
  await expect.poll(async () => (await stored(earth!)).modules_list).toEqual([])
  expect((await stored(plan!)).modules_list).toEqual([body.meta_filename])
  expect((await stored(`${project}/publications/moved/${body.meta_filename}`)).location).toEqual({})
})

test('readers go from view to view and back, and print what they see', async () => {
  await makeMap('public', [{ section_title: 'Source' }, { section_title: 'Mouth' }])
  const page = await newPage({ acceptDownloads: true })
  await page.goto(`${server.url}/@`)
  await page.goto(`${server.url}/+class/river/publications/public`)
  await page.getByRole('heading', { name: 'Source' }).waitFor()
  await page.getByText('Mouth').first().click()
  await page.getByRole('heading', { name: 'Mouth' }).waitFor()

  await press(page, 'Print the map')
  const download = page.waitForEvent('download')
  await press(page, 'Export in PDF')
  const file = await download
  expect(file.suggestedFilename()).toBe('map.pdf')
  expect((await readFile(await file.path())).toString('latin1')).toMatch(/^%PDF[^]*DCTDecode/)
  await press(page, 'Cancel')

  // The browser's own way to print shows the map as well.
  await page.emulateMedia({ media: 'print' })
  expect((await page.locator('._displayOnMap').boundingBox())!.height).toBeGreaterThan(400)
  await page.emulateMedia({ media: null })

  await page.goBack()
  await page.getByRole('heading', { name: 'Source' }).waitFor()
  await page.goBack()
  await expect.poll(() => page.url()).toBe(`${server.url}/@`)
})

test('a media is marked with the place where the tablet is', async () => {
  const { body } = await admin.upload(`${project}/_upload`, 'note.txt', 'Here')
  const page = await newPage({
    geolocation: { longitude: 0, latitude: 51.4779 },
    permissions: ['geolocation'],
  })
  const panes = JSON.stringify([{ type: 'collect', size: 100, focus: body.meta_filename }])
  await page.goto(`${server.url}/+class/river?projectpanes=${encodeURIComponent(panes)}`)
  await press(page, 'Location')
  await press(page, 'Position on map')
  await press(page, 'Current position')
  await press(page, 'Save')
  const place = { longitude: 0, latitude: 51.4779 }
  await expect
    .poll(async () => (await stored(`${project}/${body.meta_filename}`)).$location)
    .toMatchObject(place)
})
