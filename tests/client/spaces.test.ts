/*
 * Drives a class site in a real browser and checks the outcome on the page, through the server's
 * API or in its content folder. The tests share one server-side state: `beforeAll` adds three
 * projects and later tests add more, so the count of four in the first test holds only before the
 * others have run. For the same reason later tests find their own project by a fresh title or by
 * the path that `makeProject` returns. Where timing matters, a test delays the page's requests
 * with a route once the first page has loaded, so that just the step under test is slow.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { beforeAll, expect, test } from 'vitest'
import { lastSegment } from '../../common/paths.ts'
import { fresh } from '../support/api.ts'
import { addressOf, useClass } from '../support/class.ts'
import { addModule } from '../support/in-browser.ts'

const here = useClass()
const sample = 'spaces/espace-de-test/projects/le-ciel-par-la-fenetre'

// The projects are made one after another. "bois" belongs to two of the three, so filtering by it
// leaves a list that is neither empty nor whole.
beforeAll(async () => {
  const projects = { Robots: ['bois', 'metal'], Cabane: ['bois'], Éclipse: ['sky'] }
  for (const [title, keywords] of Object.entries(projects)) await here.makeProject({ title, keywords })
})

const cards = async (page: Page) =>
  (await page.locator('main article a').allTextContents()).map((t) => t.trim())
/**
 * Matchers on this retry until they hold or time out, which lists need because they are redrawn
 * some time after the input. The result must be awaited.
 */
const eventually = (read: () => unknown) => expect.poll(read)
/**
 * Dialogs can lie over one another. The last in the document is taken for the one in front.
 */
const dialog = (page: Page) => page.getByRole('dialog').last()

/**
 * The type is whatever Playwright's `setInputFiles` accepts, so callers may pass a path on disk or
 * a name, type and buffer made in memory.
 */
async function chooseCover(page: Page, file: Parameters<ReturnType<Page['locator']>['setInputFiles']>[0]) {
  await page.getByRole('button', { name: 'Add cover' }).click()
  await dialog(page).locator('input[type=file]').setInputFiles(file)
}

test('people find a project by words, filters and the keyboard, and Back undoes a filter', async () => {
  const page = await here.visit('/')
  await page.getByText('All projects').click()
  // Three come from `beforeAll`, and the class already has one more.
  await eventually(() => cards(page)).toHaveLength(4)

  await page.getByRole('searchbox').fill('eclip')
  await eventually(() => cards(page)).toEqual(['Éclipse'])
  await page.getByRole('searchbox').fill('')
  await page.getByRole('button', { name: 'Filter' }).click()
  await page.getByRole('button', { name: 'bois' }).click()
  // The order counts too: Robots was made first, yet Cabane must come first.
  await eventually(() => cards(page)).toEqual(['Cabane', 'Robots'])
  // The search box was emptied before, so getting four again shows that the filter was a step in
  // the history and that Back took it away.
  await page.goBack()
  await eventually(() => cards(page)).toHaveLength(4)

  await page.getByRole('link', { name: 'Robots' }).focus()
  await page.keyboard.press('Enter')
  await page.waitForURL('**/+class/robots*')
})

test('Back asks before it takes along what somebody typed in a dialog', async () => {
  const title = fresh('Snails')
  await here.makeProject({ title })
  const page = await here.visit('/+class', here.admin)
  await page.getByRole('link', { name: title }).click()
  await page.getByRole('heading', { name: title, level: 1 }).waitFor()
  await page.getByRole('button', { name: 'Edit' }).first().click()
  // Nothing is clicked first. This relies on the dialog giving the title the focus with the cursor
  // at its end, as the heading expected below shows.
  await page.keyboard.type(' in spring')
  // `page.goBack()` would wait for a navigation, which the question holds up, while this returns
  // at once.
  const goBack = () => page.evaluate('history.back()')
  // The second press comes while the question is already there, and it mustn't get through either:
  // the typed words are still to be saved below.
  for (let press = 0; press < 2; press++) {
    await goBack()
    await page.getByText('You have unsaved changes.').waitFor()
  }
  await dialog(page).getByRole('button', { name: 'Save' }).click()
  await page.getByRole('heading', { name: `${title} in spring` }).waitFor()
  await goBack()
  await page.waitForURL('**/+class')
})

test('Back leads to where somebody was in a list, also on a slow line', async () => {
  const title = fresh('Bats')
  await here.makeProject({ title })
  // The small window makes the list taller than what is visible, so that it can be scrolled to
  // 150.
  const page = await here.visit('/+class', undefined, { viewport: { width: 360, height: 300 } })
  const project = page.getByRole('link', { name: title })
  await project.waitFor()
  await page.evaluate('scrollTo({ top: 150, behavior: "instant" })')
  await page.route('**/_api2/**', (route) => setTimeout(() => route.continue(), 500))
  // A normal `click()` would first scroll the link into view and lose the 150 that is checked at
  // the end.
  await project.dispatchEvent('click')
  await page.getByRole('heading', { name: title, level: 1 }).waitFor()
  await page.goBack()
  await expect.poll(() => page.evaluate('scrollY')).toBe(150)
})

test('whoever presses Back twice at once comes to where they were on that page, not on the one between', async () => {
  const title = fresh('Moths')
  await here.makeProject({ title, description: `<p>${'words '.repeat(900)}</p>` })
  const page = await here.visit('/+class', undefined, { viewport: { width: 360, height: 300 } })
  await page.getByRole('link', { name: title }).dispatchEvent('click')
  await page.getByRole('heading', { name: title, level: 1 }).waitFor()
  await page.evaluate('scrollTo({ top: 600, behavior: "instant" })')
  await page.locator('a[href="/"]').first().dispatchEvent('click')
  await page.waitForURL(here.server.url + '/')
  await page.route('**/_api2/**', (route) => setTimeout(() => route.continue(), 500))
  // The positions in the history are list 0, project 600, home. With answers held for 500 ms, the
  // second Back comes after 100 ms, before the project has its data.
  await page.evaluate('history.back(); setTimeout(() => history.back(), 100)')
  await page.getByRole('link', { name: title }).waitFor()
  // A late answer for the project gets time to scroll the page here. Polling for 0 would succeed
  // before that could happen.
  await page.waitForTimeout(500)
  expect(await page.evaluate('scrollY')).toBe(0)
})

test('an imported picture becomes a cover, cut to its frame, that others see at once', async () => {
  const project = await here.makeProject()
  const slug = lastSegment(project)
  const watcher = await here.visit('/+class')
  const page = await here.visit(`/+class/${slug}`, here.admin)
  // At 4:1 the picture is far from the 3:2 expected below, so an uncropped cover would fail.
  const wide = sharp({ create: { width: 800, height: 200, channels: 3, background: 'red' } })
  await chooseCover(page, { name: 'wide.png', mimeType: 'image/png', buffer: await wide.png().toBuffer() })
  await dialog(page).getByRole('button', { name: 'Next' }).click()
  await dialog(page).waitFor({ state: 'detached' })

  const cover = await sharp(path.join(here.server.content, project, 'meta_cover.jpeg')).metadata()
  expect(cover.width / cover.height).toBeCloseTo(1.5)
  // The watcher opened the list before there was a cover and doesn't reload, so the picture has to
  // reach that page by itself.
  await watcher.locator('article', { hasText: slug }).locator('img').waitFor()
})

test('Escape leaves a media that is looked at while a cover is picked, and not the picker', async () => {
  const project = await here.makeProject()
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'
  await here.admin.upload(`${project}/_upload`, 'sky.svg', picture)
  const page = await here.visit(`/+class/${lastSegment(project)}`, here.admin)
  await page.getByRole('button', { name: 'Add cover' }).click()
  await page.getByRole('button', { name: 'From project' }).click()
  await page.getByRole('button', { name: 'sky.svg' }).first().click()
  const media = page.getByRole('dialog', { name: 'Media 1' })
  await media.waitFor()
  await page.keyboard.press('Escape')
  await media.waitFor({ state: 'detached' })
  await page.waitForTimeout(600) // a dialog takes a moment to go
  // This button belongs to the picker, so finding it again shows that Escape closed one dialog and
  // not both. `media` is a locator and is looked up anew, so it also finds the second dialog.
  await page.getByRole('button', { name: 'sky.svg' }).first().click()
  await media.getByRole('button', { name: 'Select' }).waitFor()
})

test('a photo that the browser can’t read is read by the server', async () => {
  const page = await here.visit(`/+class/${lastSegment(await here.makeProject())}`, here.admin)
  await chooseCover(page, path.join(import.meta.dirname, '../../server/media/formats/phone.heic'))
  await page.getByRole('button', { name: 'Full-screen' }).waitFor()
})

test('a media is cropped and takes the place of its original', async () => {
  await here.admin.get(sample) // its thumbnails take a while at first
  // Working on a copy leaves the sample picture as it was. The copy keeps its `meta_filename`
  // through the edit while `$media_filename` changes, so the record can still be read by it.
  const { meta_filename } = (await here.admin.post(`${sample}/lundi.jpg.meta.txt/_copy`)).body
  const page = await here.visit(addressOf(sample, { type: 'collect', focus: meta_filename }), here.admin)
  await page.getByRole('button', { name: 'Toolbox' }).click()
  await page.getByRole('button', { name: 'Crop/adjust' }).click()
  await dialog(page).getByText('Aspect ratio').click()
  await dialog(page).getByRole('combobox').selectOption('square')
  await dialog(page).getByRole('button', { name: 'Next' }).click()
  await dialog(page).getByRole('slider', { name: 'Saturation' }).fill('0')
  await dialog(page).getByRole('button', { name: 'Next' }).click()
  await dialog(page).getByRole('button', { name: 'Replace original media' }).click()

  const read = async () => (await here.admin.get(`${sample}/${meta_filename}`)).body
  await eventually(read).toMatchObject({
    $media_filename: expect.stringContaining('-edit.jpg'),
    $processing: ['cropped'],
  })
  const { $infos, caption } = await read()
  expect($infos.ratio).toBe(1)
  expect(caption).toContain('Lundi')
})

test('tablets without canvas filters get the same picture', async () => {
  const page = await here.browser.newPage()
  await addModule(page, 'client/src/media/edit/pixel-filters.ts')
  // Four squares of 30 pixels fill the canvas: place 3, for instance, goes to column 1, row 1, so
  // to (30, 30). Reading 40 by 40 pixels from (10, 10) covers the spot where they meet and leaves
  // out the border, where a blur mixes in what lies outside.
  const difference = await page.evaluate(`(async () => {
    const source = Object.assign(document.createElement('canvas'), { width: 60, height: 60 })
    const context = source.getContext('2d')
    for (const [place, colour] of ['#c33', '#3a6', '#246', '#fd5'].entries()) {
      context.fillStyle = colour
      context.fillRect((place % 2) * 30, Math.floor(place / 2) * 30, 30, 30)
    }
    const image = Object.assign(new Image(), { src: source.toDataURL() })
    await image.decode()
    const pixels = (has_filters) => {
      const canvas = document.createElement('canvas')
      const adjustments = { saturation: 60, brightness: 120, contrast: 80, blur: 3 }
      tested.drawAdjusted(canvas, image, adjustments, { has_filters, is_opaque: true })
      return canvas.getContext('2d').getImageData(10, 10, 40, 40).data
    }
    const [own, browsers] = [pixels(false), pixels(true)]
    return Math.max(...own.map((value, place) => Math.abs(value - browsers[place])))
  })()`)
  // This is the largest gap in a single channel, on a scale from 0 to 255.
  expect(difference).toBeLessThan(12)
})

test('a link to an event leads past the head of the home page', async () => {
  await here.admin.patch('', { enable_events: true })
  await here.admin.post('events/_create', { title: 'Fair', requested_slug: 'fair', $status: 'public' })
  const page = await here.visit('/#fair', undefined, { viewport: { width: 1000, height: 400 } })
  const title = page.getByRole('heading', { name: 'Fair' })
  // `y` counts from the top of the window, so a small value means the page has scrolled. While the
  // heading is missing it is undefined, the matcher fails and the poll goes on.
  await expect.poll(async () => (await title.boundingBox())?.y).toBeLessThan(160)
})
