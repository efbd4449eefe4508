/*
 * Works on map publications in browser pages and compares what the server has stored afterwards. A
 * test sets up a project with a map and its views, opens it in a page whose https requests are
 * answered with drawn tiles, and then taps at shares of the map's size or presses buttons by name.
 * Changes are stored some time after the action, so the records are mostly polled. Tests about two
 * things that overlap hold or abort an upload by a route, which fixes the order of events.
 * Printing is checked by turning the PDF into pixels with `pdftoppm`, which has to be installed.
 */
import { execFileSync } from 'node:child_process'
import { rm } from 'node:fs/promises'
import sharp from 'sharp'
import type { BrowserContextOptions, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { createURLFromPath } from '../../common/paths.ts'
import type { Drawing } from '../../common/publications.ts'
import type { Fields } from '../../common/records.ts'
import { addressOf, useClass } from '../support/class.ts'
import { exportPublication, unpackPage } from '../support/exports.ts'

const here = useClass()

/** A map publication with these views, in a project of its own. */
async function makeMap(...views: object[]) {
  const { admin } = here
  const project = await here.makeProject()
  const map = `${project}/publications/map`
  // The pages of newPage start in fresh contexts in which no step logs in, and tests edit the map
  // through them, so the map is open to everyone.
  const fields = { title: 'Map', requested_slug: 'map', template: 'cartography', $admins: 'everyone' }
  await admin.post(`${project}/publications/_create`, { ...fields, $public: true })
  const sections_list = []
  // One after the other, so that `views[0]` is the first view given and the publication lists them
  // in the same order.
  for (const view of views) sections_list.push((await admin.post(`${map}/_upload`, view)).body)
  // The publication refers to its views by name only; their fields stay in their own records.
  await admin.patch(map, { sections_list: sections_list.map(({ meta_filename }) => ({ meta_filename })) })
  return { project, map, views: sections_list.map(({ meta_filename }) => `${map}/${meta_filename}`) }
}

/** Adds a photo to a project, and answers with the name of its record. */
async function addPhoto(project: string, width: number, height: number): Promise<string> {
  const image = sharp({ create: { width, height, channels: 3, background: 'tan' } }).jpeg()
  const photo = Buffer.from(await image.toBuffer())
  // The name comes from the answer because a project may get several photos that are all uploaded
  // as `photo.jpg`.
  return (await here.admin.upload(`${project}/_upload`, 'photo.jpg', photo)).body.meta_filename
}

/** Puts a module on a view. */
async function addModule(view: string, fields: object) {
  // The path of a view is that of its map with one more part, so cutting at the last slash gives
  // the folder for the upload.
  const map = view.slice(0, view.lastIndexOf('/'))
  const { body } = await here.admin.post(`${map}/_upload`, { module_type: 'mosaic', ...fields })
  // Sets the whole list, so afterwards the view holds this module alone.
  await here.admin.patch(view, { modules_list: [body.meta_filename] })
  return body.meta_filename as string
}

/** A page for which the internet is a chessboard whose squares tell their zoom, column and row. */
async function newPage(options: BrowserContextOptions = {}) {
  // Options come last, so a test can replace the viewport, as the one for the phone does.
  const context = await here.browser.newContext({ viewport: { width: 1300, height: 800 }, ...options })
  // Only https addresses are answered here; others go their normal way, such as the `file:` page
  // of the export test.
  await context.route(/^https:/, (route) => {
    const [zoom, column, row] = route.request().url().match(/\d+(?=[/.@])/g)!.slice(-3) // prettier-ignore
    const color = (Number(column) + Number(row)) % 2 ? 'tan' : 'wheat'
    const body = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256"><rect width="256" height="256" fill="${color}"/><text y="30">${zoom}/${column}/${row}</text></svg>`
    // Tiles come from another origin than the page. Without this header a browser refuses them to
    // scripts that ask with CORS, and a canvas could not be read out for printing.
    const headers = { 'access-control-allow-origin': '*' }
    return route.fulfill({ contentType: 'image/svg+xml', body, headers })
  })
  const page = await context.newPage()
  page.setDefaultTimeout(60_000)
  return page
}

async function openPane(project: string, pane: Fields, options?: BrowserContextOptions) {
  const page = await newPage(options)
  await page.goto(here.server.url + addressOf(project, pane))
  return page
}

async function openMap(project: string) {
  const page = await openPane(project, { type: 'publish', folder: 'map' })
  // The canvas appears only once the map is set up, so taps before that would find nothing to work
  // on.
  await page.locator('._displayOnMap canvas').first().waitFor()
  await page.locator('._projectPanes').evaluate((panes) => panes.scrollIntoView())
  return page
}

/** Taps the map at these shares of its width and height. */
async function tap(page: Page, x: number, y: number) {
  // Measured anew for each tap, since the map may have changed its size. On a map of 800x600, the
  // shares 0.5 and 0.3 give the point 400, 180.
  const { width, height } = (await page.locator('._displayOnMap').boundingBox())!
  await page.locator('._displayOnMap').click({ position: { x: x * width, y: y * height } })
}
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

/** Has the map printed, and answers with the size of the sheet and the share of it that has this colour. */
async function print(page: Page, colour: number[]) {
  // Waiting begins before the press, so that a quick download isn't missed.
  const download = page.waitForEvent('download')
  await press(page, 'Export in PDF')
  const file = await download
  expect(file.suggestedFilename()).toBe('map.pdf')
  // Without a name for its output, `pdftoppm` writes the image to standard output, which is what
  // execFileSync returns.
  const sheet = execFileSync('pdftoppm', ['-r', '50', '-png', await file.path()])
  // Without alpha there are three bytes per pixel, which the steps of three below rely on.
  const { data, info } = await sharp(sheet).removeAlpha().raw().toBuffer({ resolveWithObject: true })
  let found = 0
  // A pixel counts if each channel is less than 30 away. For wheat (245, 222, 179), tan (210, 180,
  // 140) is too far off, so the two kinds of squares stay apart.
  for (let place = 0; place < data.length; place += 3)
    if (colour.every((part, i) => Math.abs(part - data[place + i]!) < 30)) found++
  return { size: [info.width, info.height], share: found / (info.width * info.height) }
}
const stored = async (path: string) => (await here.admin.get(path)).body

test('two people draw at once: both drawings stay, also the half-drawn one', async () => {
  const { project, views } = await makeMap({ section_title: 'Shared' })
  const [ana, ben] = await Promise.all([openMap(project), openMap(project)])
  // A view on which nobody has drawn may lack the field.
  const drawings = async (): Promise<Drawing[]> => (await stored(views[0]!)).map_geom_features ?? []

  // Ana stops after two corners, so her polygon is still open while Ben draws.
  await press(ana, 'Polygon')
  await tap(ana, 0.5, 0.3)
  await tap(ana, 0.7, 0.3)

  await press(ben, 'Circle')
  await tap(ben, 0.5, 0.5)
  await tap(ben, 0.6, 0.5)
  // Only the circle is stored by now; the open polygon isn't sent yet.
  await expect.poll(async () => (await drawings()).length).toBe(1)

  // Nothing lies on the ground where the next point goes.
  await tap(ana, 0.95, 0.8)
  await press(ana, 'End drawing')
  // Stored in the order in which they were finished, not begun.
  await expect.poll(async () => (await drawings()).map(({ type }) => type)).toEqual(['Circle', 'Polygon'])
  // The first entry of a polygon is its outer ring, and a ring repeats its first point at the end:
  // three taps give four points.
  expect((await drawings())[1]!.coords![0]).toHaveLength(4)

  // Ana takes Ben's circle away, once it has come to her. She isn't in a hurry: two quick taps would be a double one.
  await press(ana, 'Select')
  const remove = ana.getByRole('button', { name: 'Delete', exact: true })
  // Taps again at each poll until the circle has arrived on Ana's page and can be selected.
  const selects = () => tap(ana, 0.5, 0.5).then(() => remove.isVisible())
  await expect.poll(selects, { interval: 1000 }).toBe(true)
  await remove.click()
  await expect.poll(async () => (await drawings()).map(({ type }) => type)).toEqual(['Polygon'])
})

test('a drawing that is half done while its project moves is finished, and stands there', async () => {
  const { project, views } = await makeMap({ section_title: 'Shared' })
  const page = await openMap(project)
  await press(page, 'Circle')
  // Only the centre is set here. The second tap, which completes the circle, comes after the move.
  await tap(page, 0.5, 0.5)
  await here.admin.post('spaces/_create', { title: 'Next year', requested_slug: 'next', $status: 'public' })
  // Removing the source turns the copy into a move.
  const move = { path_to_destination_type: 'spaces/next/projects', remove_source: true }
  const { body } = await here.admin.post(`${project}/_copy`, move)
  // The page has to know of the move before the drawing is finished, otherwise the test would show
  // an ordinary save.
  await page.getByText('This project has moved to another space. Just go on').waitFor()
  await tap(page, 0.6, 0.5)
  await page.waitForURL(`**${createURLFromPath(body.copy_folder_path)}?*`)
  // Below the project's folder the path of the view stays the same, so replacing that part is
  // enough.
  const view = views[0]!.replace(project, body.copy_folder_path)
  await expect.poll(async () => (await stored(view)).map_geom_features?.length).toBe(1)
})

test('what somebody adds to a view stands there, also when they have opened another meanwhile', async () => {
  const { project, views } = await makeMap({ section_title: 'Bees' }, { section_title: 'Ants' })
  const page = await openMap(project)
  await tap(page, 0.5, 0.5)
  const ants = page.getByRole('heading', { name: 'Ants' })
  // The upload goes on only when the heading of the other view shows, so the answer surely comes
  // after the change of view.
  await page.route('**/_upload', (route) => ants.waitFor().then(() => route.continue()))
  await page.locator('._displayOnMap').getByRole('button', { name: 'Table' }).click()
  await page.getByRole('button', { name: 'Ants' }).first().click()
  const listed = () => Promise.all(views.map(async (view) => (await stored(view)).modules_list?.length))
  // The table belongs to Bees, where it was added; Ants still has no list at all.
  await expect.poll(listed).toEqual([1, undefined])
})

test('a photo stands on the place for which it was taken, also when its maker has chosen another meanwhile', async () => {
  const { project, map } = await makeMap({ section_title: 'Bees' })
  const page = await openMap(project)
  await page.context().grantPermissions(['geolocation'])
  // This place lies far from what the test taps, so the longitude 7 in the record would mean that
  // the later choice had won.
  await page.context().setGeolocation({ longitude: 7, latitude: 46 })
  await tap(page, 0.5, 0.5)
  const found = page.getByText('GPS coordinates found')
  // Holds the photo back until the current position has been found, which happens only after the
  // second choice.
  await page.route('**/_upload', (route) => found.waitFor().then(() => route.continue()))
  await page.locator('._displayOnMap').getByRole('button', { name: 'Capture' }).click()
  await press(page, 'Take a photo')
  await press(page, 'Save')
  // Shows that the upload has begun, so closing the camera comes while the photo is on its way.
  await page.getByText('0 %').waitFor()
  await page.keyboard.press('Escape')
  await press(page, 'Current position')
  // The files of a map include its views as well, and only modules have a type.
  const placed = async (): Promise<Fields[]> =>
    (await stored(map)).$files.filter(({ module_type }: Fields) => module_type)
  await expect.poll(placed).toHaveLength(1)
  expect(await placed()).not.toMatchObject([{ location: { longitude: 7 } }])
})

test('whoever is at the next photo keeps the camera when the last one comes to the map', async () => {
  const { project, views } = await makeMap({ section_title: 'Bees' })
  const page = await openMap(project)
  await tap(page, 0.5, 0.5)
  // the line breaks for a moment
  await page.route('**/_upload', (route) => route.abort(), { times: 1 })
  await page.locator('._displayOnMap').getByRole('button', { name: 'Capture' }).click()
  for (const photos of [1, 2]) {
    await press(page, 'Take a photo')
    // The second photo is taken but not saved when the first one arrives on the map. Saving works
    // only if the camera is still there with its picture. Being attached is enough, as the camera
    // may cover the module.
    if (photos === 2) await page.locator('._publicationModule').waitFor({ state: 'attached' })
    await press(page, 'Save')
  }
  await expect.poll(async () => (await stored(views[0]!)).modules_list?.length).toBe(2)
})

/**
 * A line that runs one degree east and one degree north from latitude 45.
 */
const line = (id: string, longitude: number): Drawing => {
  const coords: [number, number][] = [[longitude, 45], [longitude + 1, 46]] // prettier-ignore
  return { id, type: 'LineString', coords }
}

test('whoever can’t point at a drawing selects and moves it with keys', async () => {
  const { project, views } = await makeMap({ map_geom_features: [line('west', 2), line('east', 6)] })
  // Reads the longitude at which each line begins, at first 2 and 6.
  const page = await openMap(project)
  const starts = async () =>
    (await stored(views[0]!)).map_geom_features.map(({ coords }: Drawing) => (coords as number[][])[0]![0])

  await page.locator('._displayOnMap ._area').focus()
  await page.keyboard.press('Space')
  const next = page.locator('._drawingPanel').getByRole('button', { name: 'Next', exact: true })
  // The first press selects the western line, the second the eastern one.
  for (let times = 0; times < 2; times++) await next.press('Enter')
  await page.getByText('Outline color').waitFor()
  await page.keyboard.press('ArrowRight')
  await expect.poll(async () => (await starts())[1]).toBeGreaterThan(6)
  // The line that wasn't selected must not have moved along.
  expect((await starts())[0]).toBe(2)
})

test('drawings come back with the ground on which they were made', async () => {
  const { project, views } = await makeMap({ map_geom_features: [line('old', 2)] })
  const page = await openMap(project)
  const change = (fields: object) => here.admin.patch(views[0]!, fields)
  await change({ map_baselayer: 'image' })
  // The page has to have left the earth before the drawings change, so that the new line arrives
  // while its ground isn't shown.
  await page.getByText('Choose the image used as basemap').first().waitFor()
  await change({ map_geom_features: [line('new', 6)] })
  await change({ map_baselayer: 'OSM' })

  await press(page, 'Select')
  // Goes to a drawing without needing to know where on the map it lies. Its settings appear only
  // if there is one to select.
  await press(page, 'Next')
  await page.getByText('Outline color').waitFor()
})

test('what is made on a picture stands there, in its pixels', async () => {
  const { project, map, views } = await makeMap({ map_baselayer: 'image' })
  // The picture has to belong to the project, which exists only after makeMap, so the view gets it
  // in a second step.
  await here.admin.patch(views[0]!, { map_base_media_filename: await addPhoto(project, 800, 400) })
  const page = await openMap(project)
  await tap(page, 0.5, 0.5)
  await page.locator('._mapPopup').getByRole('button', { name: 'Write' }).click()

  await expect.poll(async () => (await stored(views[0]!)).modules_list?.length).toBe(1)
  const { modules_list } = await stored(views[0]!)
  const { location } = await stored(`${map}/${modules_list[0]}`)
  // On a picture the longitude is the distance from the left in pixels and the latitude the one
  // along the height, so the middle of 800x400 is 400, 200. A precision of -1 allows a difference
  // of less than five.
  expect(location.longitude).toBeCloseTo(400, -1)
  expect(location.latitude).toBeCloseTo(200, -1)
  // It is ready to be written.
  await page.locator('._modulesList [contenteditable=true]').waitFor()

  await page.locator('._viewOptions').getByRole('button', { name: 'Untitled' }).click()
  const ground = page.getByRole('combobox', { name: 'Basemap' })
  // With a module placed in pixels, the grounds that can still be chosen are those without places
  // on earth.
  await expect
    .poll(() => ground.locator('option:not([disabled])').allInnerTexts())
    .toEqual(['Image or drawing', 'Color'])
})

test('a module that moves from the earth to a picture leaves its place behind', async () => {
  const { project, map, views } = await makeMap(
    { section_title: 'Earth' },
    { section_title: 'Plan', map_baselayer: 'color' },
  )
  const [earth, plan] = views as [string, string]
  const module = await addModule(earth, { location: { longitude: 4, latitude: 45 } })
  const page = await openMap(project)
  await page.locator('._modulesList').locator('[data-edit]').click()
  await page.locator('._moduleMenu ._end button').first().click()
  await press(page, 'Move to another chapter')
  await page.getByRole('dialog').getByRole('combobox').selectOption('Plan')
  await page.getByRole('dialog').getByRole('button', { name: 'Move' }).click()
  // Its place is what goes last.
  await expect.poll(async () => (await stored(`${map}/${module}`)).location).toEqual({})
  // Needs no polling: the place is cleared last, so both lists are settled by now.
  expect((await stored(earth)).modules_list).toEqual([])
  expect((await stored(plan)).modules_list).toEqual([module])
})

test('readers go from view to view and back, and print what they see', async () => {
  const { project } = await makeMap({ section_title: 'Source' }, { section_title: 'Mouth' })
  const page = await newPage()
  // A page before the map, which marks where the history of the browser stood.
  const before = `${here.server.url}/@`
  await page.goto(before)
  await page.goto(`${here.server.url}${createURLFromPath(project)}/publications/map`)
  await page.getByRole('heading', { name: 'Source' }).waitFor()
  await page.getByText('Mouth').first().click()
  await page.getByRole('heading', { name: 'Mouth' }).waitFor()

  await press(page, 'Print the map')
  // The colour of every second square of the chessboard, about half of a map without anything on
  // it.
  const wheat = [245, 222, 179]
  const { size, share } = await print(page, wheat)
  // An upright A4 sheet at 50 dots per inch: 210 mm are 413.4 dots and 297 mm are 584.6, both
  // rounded up.
  expect(size).toEqual([414, 585])
  expect(share).toBeGreaterThan(0.3)
  await press(page, 'Cancel')

  // The browser's own way to print shows the map as well.
  await page.emulateMedia({ media: 'print' })
  expect((await page.locator('._displayOnMap').boundingBox())!.height).toBeGreaterThan(400)
  await page.emulateMedia({ media: null })

  // One step back per move: first to the view before, then out of the map. An extra entry in the
  // history would leave the reader on the map.
  await page.goBack()
  await page.getByRole('heading', { name: 'Source' }).waitFor()
  await page.goBack()
  await expect.poll(() => page.url()).toBe(before)
})

test('a map exported as a page is printed from a disk, with pins that show photos', async () => {
  // Neither the tiles nor the tan photo contain blue, so blue on the sheet can only come from the
  // pin.
  const look = { section_color: '#0000ff', all_pins_icon: 'media_preview' }
  const { project, map, views } = await makeMap(look)
  const source_medias = [{ meta_filename_in_project: await addPhoto(project, 90, 90) }]
  await addModule(views[0]!, { source_medias, location: { longitude: 4, latitude: 45 } })
  const folder = await unpackPage(await exportPublication(here, map, { recipe: 'webpage' }))

  const page = await newPage()
  // No server stands behind this page; only the tiles are still answered by the route of newPage.
  await page.goto(`file://${folder}/index.html`)
  await press(page, 'Print the map')
  // As long as this is checked, the sheet shows the ground without pins.
  await page.getByLabel('Only print the baselayer').uncheck()
  const blue = [0, 0, 255]
  expect((await print(page, blue)).share).toBeGreaterThan(0)
  await rm(folder, { recursive: true })
})

test('on a phone, a tap opens the pin below it while the page scrolls to the map, and its box closes', async () => {
  const { project, views } = await makeMap({ section_title: 'Garden' })
  const source_medias = [{ meta_filename_in_project: await addPhoto(project, 900, 600) }]
  await addModule(views[0]!, { source_medias, location: { longitude: 4, latitude: 45 } })
  const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true }
  const page = await openPane(project, { type: 'publish', folder: 'map' }, phone)

  const map = page.locator('._displayOnMap')
  await map.locator('canvas').first().waitFor()
  // In the centre, the map leaves the page room to scroll up after the tap. An instant jump makes
  // sure that the box below isn't measured halfway.
  await map.evaluate((element) => element.scrollIntoView({ block: 'center', behavior: 'instant' }))
  const { width, height, y } = (await map.boundingBox())!
  // The pin stands with its tip in the middle of what the buttons leave free.
  const buttons = (await page.locator('._mapButtons').boundingBox())!
  const left = buttons.x + buttons.width
  // Across, this is the middle between the buttons and the right edge: 225 if they end at 60 on a
  // width of 390. Down, it is halfway between a third and five sixths, 350 on a height of 600. The
  // 16 pixels less hit the body of the pin above its tip.
  await page.touchscreen.tap((left + width) / 2, y + (height / 3 + height * (5 / 6)) / 2 - 16)
  await page.locator('._mapPopup img').waitFor()
  // A smaller distance from the top means that the page has scrolled on towards the map.
  expect((await map.boundingBox())!.y).toBeLessThan(y - 50)

  await page.locator('._mapPopup').getByRole('button', { name: 'Close' }).tap()
  await expect.poll(() => page.locator('._mapPopup').count()).toBe(0)
})

test('a place that was searched for is chosen and named also while a pin is open', async () => {
  const { project, views } = await makeMap({ section_title: 'Walk' })
  const source_medias = [{ meta_filename_in_project: await addPhoto(project, 900, 900) }]
  await addModule(views[0]!, { source_medias, location: { longitude: 4, latitude: 45 } })
  const page = await openMap(project)
  // A route of the page goes before those of its context, so the search gets these five places and
  // not a tile.
  await page.route(/search\?/, (route) =>
    route.fulfill({
      json: [1, 2, 3, 4, 5].map((at) => ({ display_name: `Lyon ${at}`, lat: '45.7', lon: '4.8' })),
      headers: { 'access-control-allow-origin': '*' },
    }),
  )
  // The only pin lies in the middle, so its box is open when the search begins.
  await tap(page, 0.5, 0.5)
  await page.locator('._mapPopup img').waitFor()
  await page.getByRole('button', { name: 'Search' }).first().click()
  await page.getByRole('searchbox').fill('Lyon')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Lyon 3' }).click()
  await expect.poll(() => page.locator('._mapPopup').innerText()).toContain('Lyon 3')
})

test('a media is marked with the place where the tablet is', async () => {
  const project = await here.makeProject()
  const focus = await addPhoto(project, 40, 30)
  const page = await openPane(
    project,
    { type: 'collect', focus },
    { geolocation: { longitude: 0, latitude: 51.4779 }, permissions: ['geolocation'] },
  )
  await press(page, 'Location')
  await press(page, 'Position on map')
  await press(page, 'Current position')
  await page.locator('._mapPopup').getByRole('button', { name: 'Save' }).click()
  const place = { longitude: 0, latitude: 51.4779 }
  await expect.poll(async () => (await stored(`${project}/${focus}`)).$location).toMatchObject(place)

  await press(page, 'Change position')
  await press(page, 'Erase position')
  await page.getByText('No position').waitFor()
  // An erased position is stored as an empty object.
  expect((await stored(`${project}/${focus}`)).$location).toEqual({})
})

test('a place picked for several medias is saved with the rest, though not taken over from the map', async () => {
  const project = await here.makeProject()
  // Both uploads use the same file name, so the names in the answers tell the records apart.
  const photos = [await addPhoto(project, 40, 30), await addPhoto(project, 40, 30)]
  const page = await openPane(project, { type: 'collect' })
  await press(page, 'Select')
  for (const box of await page.locator('[data-key] input').all()) await box.check()
  await press(page, 'Edit information')
  const dialog = page.getByRole('dialog')
  await dialog.locator('[contenteditable=true]').first().fill('Our walk')
  await press(page, 'Position on map')
  await dialog.locator('canvas').first().waitFor()
  await tap(page, 0.5, 0.3)
  await page.locator('._mapPopup').waitFor()
  // Saves the dialog without touching the button in the box of the map, so the picked place has to
  // be taken along from there.
  await dialog.locator('footer').getByRole('button', { name: 'Save' }).click()
  // The dialog goes away once the saving is done, so the records can be read without polling.
  await dialog.waitFor({ state: 'detached' })
  for (const photo of photos) {
    const { caption, $location } = await stored(`${project}/${photo}`)
    expect(caption).toContain('Our walk')
    expect($location).toMatchObject({ latitude: expect.any(Number), longitude: expect.any(Number) })
  }
})

test('a copy of a view takes along all that was drawn by hand', async () => {
  const { admin } = here
  const { project, map, views } = await makeMap({ section_title: 'Ways', section_description: 'To school' })
  // A thousand points from longitude 0 to 9.99, with latitudes between -1 and 1, as many as a long
  // stroke by hand may have.
  const coords = Array.from({ length: 1000 }, (_, place) => [place / 100, Math.sin(place)])
  const map_geom_features = [{ type: 'LineString', id: 'way', coordinate_space: 'gps', coords }]
  await admin.patch(views[0]!, { map_geom_features })
  const page = await openMap(project)
  await page.getByRole('button', { name: 'Options' }).last().click()
  await press(page, 'Duplicate')
  const listed = async () => (await stored(map)).sections_list
  await expect.poll(async () => (await listed()).length).toBe(2)
  const copy = await stored(`${map}/${(await listed())[1].meta_filename}`)
  // Arrays are compared in full here, so one lost or rounded point would be noticed.
  expect(copy).toMatchObject({ section_title: 'Copy of Ways', map_geom_features })
  expect(copy.section_description).toBeUndefined()
})
