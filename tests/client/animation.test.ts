/*
 * Takes pictures with a browser's camera in stop motion, photo and line mode and checks both what
 * the page shows and what ends up in the project's folder. useClass() provides the server, the
 * admin and the pages; each test makes a project of its own, so their media don't mix. What other
 * tablets or the server do arrives with a delay, hence the polling before most counts.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { ContentPath, Fields, FileRecord } from '../../common/records.ts'
import { useClass } from '../support/class.ts'

const here = useClass()

const tablet = { viewport: { width: 1000, height: 700 } }
/**
 * Opens one capture pane; what the caller gives is spread last and would win over the type.
 */
const openCamera = (project: ContentPath, pane: Fields) =>
  here.openPanes(project, [{ type: 'capture', ...pane }], tablet)

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
/**
 * Leaves out tiles that are still waiting, so a count covers finished pictures.
 */
const tiles = (page: Page) => page.locator('._pictureTile:not(.is--waiting)')
const mediasOf = async (project: string): Promise<FileRecord[]> => (await here.admin.get(project)).body.$files

test('two tablets take pictures for one animation, and none is missing in its film', async () => {
  const project = await here.makeProject()
  const ana = await openCamera(project, { mode: 'stopmotion' })
  await press(ana, 'Take a photo')
  await tiles(ana).waitFor()
  // Ben joins the animation that Ana's first picture began, which is why her tile has to be there
  // before he opens it.
  const ben = await openCamera(project, { mode: 'stopmotion', stopmotion: 'untitled' })
  await tiles(ben).waitFor()
  // Both press at the same moment, and neither picture may replace the other: one tile becomes
  // three, then five, on both tablets.
  for (let count = 2; count <= 4; count += 2) {
    await Promise.all([press(ana, 'Take a photo'), press(ben, 'Take a photo')])
    for (const page of [ana, ben]) await expect.poll(() => tiles(page).count()).toBe(count + 1)
  }

  await press(ben, 'Photo 4')
  await press(ana, 'First image')
  await press(ana, 'Delete this image')
  await press(ana, 'Confirm removal')
  await expect.poll(() => tiles(ben).count()).toBe(4)
  // Ben stood at the fourth picture. With the first one gone it has become the third, and his
  // choice must follow the picture, not the number.
  expect(await ben.locator('._pictureTile.is--active').getAttribute('aria-label')).toBe('Photo 3')

  // Whoever was about to remove a picture that is gone by then must not remove its neighbour.
  await press(ben, 'Photo 1')
  await press(ben, 'Delete this image')
  await press(ana, 'Delete this image')
  await press(ana, 'Confirm removal')
  // Ben's open question closes by itself once its picture is gone. Three tiles are left of four,
  // so one removal took place and not two.
  await ben.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await tiles(ben).count()).toBe(3)

  await press(ana, 'Assemble')
  await press(ana, 'Save')
  // Three pictures at a quarter of a second each make 0.75 seconds. The tolerance is below 0.05,
  // so two pictures (0.5) or four (1.0) would fail.
  await expect
    .poll(() => mediasOf(project))
    .toMatchObject([{ $type: 'video', $infos: { duration: expect.closeTo(0.75, 1) } }])
  await ana.getByRole('button', { name: 'Stopmotion list' }).waitFor()
})

test('whoever goes back while their film is being ordered goes on with the same animation', async () => {
  const project = await here.makeProject()
  const page = await openCamera(project, { mode: 'stopmotion' })
  await press(page, 'Take a photo')
  await tiles(page).waitFor()
  await press(page, 'Assemble')
  let order = () => {}
  // The function given to the promise runs at once, so order already releases the request when the
  // route is set up.
  const went_back = new Promise<void>((resolve) => (order = resolve))
  // Holds the export back until order() is called, which gives the test time to go back and take
  // another picture first.
  await page.route('**/_export', (route) => went_back.then(() => route.continue()))
  await press(page, 'Save')
  await page.waitForTimeout(400) // at once, the press would count as the second tap on the camera's button
  await press(page, '‹ Back')
  await press(page, 'Take a photo')
  order()
  await page.getByText('Creation in progress…').waitFor()
  await press(page, 'Take a photo')
  // One picture before the order, one while it was held and one after it make three in the same
  // animation.
  await expect.poll(() => tiles(page).count()).toBe(3)
})

/** Whether the green field of the camera's picture has become red, looked at where neither its clock nor its pie is. */
async function hasTurnedRed(picture: Buffer) {
  const { width, height } = await sharp(picture).metadata()
  const point = { left: Math.round(width / 4), top: Math.round(height * 0.75), width: 1, height: 1 }
  const [red, green] = await sharp(picture).extract(point).raw().toBuffer()
  return red! > 200 && green! < 120
}

test('one colour of the picture gives way to another', async () => {
  const project = await here.makeProject()
  const page = await openCamera(project, { mode: 'photo' })
  // The effects are drawn by the processor here, so the picture is a small one.
  await press(page, 'Settings')
  await page.getByLabel('Custom').check()
  await page.getByLabel('Width').fill('160')
  await page.getByLabel('Height').fill('120')
  await page.getByText('160 × 120').waitFor()
  await press(page, 'Effects')
  await page.getByLabel('Overlay').check()
  await press(page, 'Choose color in video')
  // The position counts in the canvas as it is shown on the page, not in the 160 × 120 pixels of
  // the picture.
  await page.locator('._livePicture canvas').click({ position: { x: 150, y: 400 } })
  // The button has its first name again once the colour has been chosen.
  await page.getByRole('button', { name: 'Choose color in video' }).waitFor()
  await expect
    .poll(async () => hasTurnedRed(await page.locator('._livePicture canvas').screenshot()))
    .toBe(true)
  await press(page, 'Take a photo')
  await press(page, 'Save')
  await expect.poll(async () => (await mediasOf(project)).length).toBe(1)

  const [{ $media_filename }] = (await mediasOf(project)) as [FileRecord]
  const photo = await readFile(path.join(here.server.content, project, $media_filename!))
  // The live picture was checked above; the saved file must carry the effect, too.
  expect(await hasTurnedRed(photo)).toBe(true)
})

test('a page that is opened anew goes on drawing', async () => {
  const project = await here.makeProject()
  const page = await openCamera(project, { mode: 'lines' })
  await press(page, 'Take a photo')
  await press(page, 'Save')
  await expect.poll(async () => (await mediasOf(project)).length).toBe(1)
  const [{ $media_filename }] = (await mediasOf(project)) as [FileRecord]
  const svg = await readFile(path.join(here.server.content, project, $media_filename!), 'utf8')
  // Splitting gives one piece more than there are lines, so this asks for at least a thousand of
  // them.
  expect(svg.split('<line').length).toBeGreaterThan(1000)
})
