/*
 * Works on makes in browser pages and checks the records that they leave on the server. The tests
 * share one project, which is filled with small generated medias before the first of them runs, so
 * whatever reads `project` has to run inside a test. A test usually creates a make of its own,
 * opens it beside other panes if need be, presses buttons by their names and then polls the stored
 * record, because a save lands some time after the click. Where the order of an upload and a click
 * matters, a route holds the upload back until the page has reached the wanted state.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import sharp from 'sharp'
import { beforeAll, expect, test } from 'vitest'
import type { ContentPath, Fields, FileRecord } from '../../common/records.ts'
import { film, photo, tone } from '../../server/media/test-media.ts'
import { useClass } from '../support/class.ts'

const here = useClass()

/** Its medias take a while, so all tests share them. */
let project: ContentPath
/**
 * Colours in the notation of ffmpeg. Their number and order count twice: the film is built from
 * them, and coloursIn derives from them where to measure.
 */
const stripes = ['red', 'lime', 'blue', 'gray', 'black', 'white', '0xc08040', 'yellow']

beforeAll(async () => {
  project = await here.makeProject()
  const folder = await mkdtemp(join(tmpdir(), 'tresk-medias-'))
  // One source per stripe, labelled by its index: the first is `color=red:s=80x360:r=10:d=3[0]`.
  const striped = stripes.map((colour, n) => `color=${colour}:s=80x360:r=10:d=3[${n}]`).join(';')
  // The labels are then joined side by side, `[0][1]…[7]hstack=8`, which gives a picture of
  // 640x360 that lasts three seconds.
  const all = `${striped};${stripes.map((_, n) => `[${n}]`).join('')}hstack=${stripes.length}`
  // Functions, not promises, so that nothing is made before the loop below asks for it.
  const medias: Record<string, (path: string) => Promise<unknown>> = {
    'bees.mp4': (path) => film(path, '-f', 'lavfi', '-i', all, ...tone(3), '-pix_fmt', 'yuv420p'),
    'song.mp3': (path) => film(path, ...tone(1)),
    'red.png': (path) => photo(path, { colour: 'red' }),
    'blue.png': (path) => photo(path, { colour: 'blue' }),
  }
  // A file has to be complete before it is read, so both steps are awaited for one media after the
  // other.
  for (const [name, make] of Object.entries(medias)) {
    await make(join(folder, name))
    await here.admin.upload(`${project}/_upload`, name, await readFile(join(folder, name)))
  }
  await rm(folder, { recursive: true })
})

const pathOf = (make: string) => `${project}/makes/${make}`

/** Each has a name of its own, so that a test that runs once more begins anew. */
let count = 0
/**
 * Creates a make and answers with the slug that the server gave it. Each entry of `medias` becomes
 * a module, also when the same name comes repeatedly, and all of them stand in one section.
 */
async function createMake(fields: object, medias: string[] = []): Promise<string> {
  const title = `make-${++count}`
  // The given fields come last, so a test can replace any of these defaults.
  const about = { title, requested_slug: title, $admins: 'parent_contributors', ...fields }
  const { new_folder_slug: make } = (await here.admin.post(`${project}/makes/_create`, about)).body
  const path = pathOf(make)
  const modules_list = []
  // One request at a time keeps the modules in the order of `medias`, which the test of the long
  // animation relies on.
  for (const name of medias) {
    const source_medias = [{ meta_filename_in_project: `${name}.meta.txt` }]
    const entry = { requested_slug: 'module', module_type: 'mosaic', source_medias }
    modules_list.push((await here.admin.post(`${path}/_upload`, entry)).body.meta_filename)
  }
  // Without medias the make gets no section at all. The test of the two who begin a montage
  // together needs this state.
  if (!medias.length) return make
  // Modules first, then the section that lists them, then the make that lists the section: each
  // step needs names from the answer before it.
  const { body } = await here.admin.post(`${path}/_upload`, { modules_list })
  await here.admin.patch(path, { sections_list: [{ meta_filename: body.meta_filename }] })
  return make
}

const openPanes = (...panes: Fields[]) =>
  here.openPanes(project, panes, { viewport: { width: 1300, height: 900 } })
const openMake = (make: string) => openPanes({ type: 'make', make })
/**
 * The exact name keeps "Make" from also matching longer names. A locator instead of a page limits
 * the search to one pane.
 */
const press = (page: Page | Locator, name: string) => page.getByRole('button', { name, exact: true }).click()

/** The names of the medias in the film, as they are stored. */
async function storedEntries(make: string): Promise<string[]> {
  // A make that nobody has begun may have no list of sections yet, and then gives an empty result.
  const { $files, sections_list = [] } = (await here.admin.get(pathOf(make))).body
  // The slash makes the whole file name count, not just its ending.
  const find = (name: string): FileRecord =>
    $files.find(({ $path }: FileRecord) => $path.endsWith(`/${name}`))
  // Goes through the sections and their modules in stored order; `red.png.meta.txt` becomes `red`.
  return sections_list.flatMap(({ meta_filename }: { meta_filename: string }) =>
    find(meta_filename).modules_list.map(
      (name: string) => find(name).source_medias[0].meta_filename_in_project.split('.')[0],
    ),
  )
}

test('two who begin a montage in the same moment both keep what they add', async () => {
  const make = await createMake({ type: 'video_assemblage' })
  // Both pages are open before either adds something, so both start from a make without a section.
  const picks = { red: await openMake(make), blue: await openMake(make) }
  for (const [name, page] of Object.entries(picks)) {
    await press(page, 'Import')
    await page.getByLabel(`Select ${name}.png`).check()
  }
  await Promise.all(Object.values(picks).map((page) => press(page, 'Add (1)')))
  // Sorted, because either of the two may come first.
  await expect.poll(async () => (await storedEntries(make)).sort()).toEqual(['blue', 'red'])
  // Both images have to end up in the same section, not in one section each.
  expect((await here.admin.get(pathOf(make))).body.sections_list).toHaveLength(1)
  for (const page of Object.values(picks)) await page.getByRole('article', { name: 'Image 2' }).waitFor()
})

test('a long animation is put in order by the keys, draws little, and says what it leaves out', async () => {
  // With the image and the song before them, this makes 152 entries.
  const others = Array.from({ length: 150 }, () => 'blue.png')
  const make = await createMake({ type: 'stopmotion_animation' }, ['red.png', 'song.mp3', ...others])
  const page = await openMake(make)
  const frames = page.getByRole('listitem').filter({ has: page.getByRole('combobox') })
  await frames.nth(1).getByText('Not in the film').waitFor()
  // Far fewer than 152, so only a part of the list may be in the page. The options are counted
  // too, as a full choice of places for each entry would run into thousands.
  expect(await frames.count()).toBeLessThan(60)
  expect(await page.getByRole('option').count()).toBeLessThan(60)

  const next = frames.first().getByRole('button', { name: 'To the right' })
  await next.focus()
  // Red goes from the first place to the third: red, song, blue becomes song, red, blue and then
  // song, blue, red. The second press works only if the focus has moved along with the entry.
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await expect
    .poll(async () => (await storedEntries(make)).slice(0, 4))
    .toEqual(['song', 'blue', 'red', 'blue'])
  const moved = frames.nth(2).getByRole('button', { name: 'To the right' })
  await expect.poll(() => moved.evaluate((button) => button.matches(':focus'))).toBe(true)

  const place = frames.nth(2).getByRole('combobox')
  await place.focus()
  // Places count from one here, so 152 is the last.
  await place.selectOption('152')
  await expect.poll(async () => (await storedEntries(make)).at(-1)).toBe('red')
})

/** The colours of the stripes of a film as the page shows it. */
async function coloursIn(page: Page, video: Locator) {
  await page.addStyleTag({ content: '[class^=plyr__control], .plyr__poster { display: none !important }' })
  // Runs in the page. The film is muted because browsers may refuse to play sound without a
  // gesture, and the callback is requested before playing so that the first drawn frame isn't
  // missed.
  await video.evaluate(async (film) => {
    film.muted = true
    const is_drawn = new Promise((resolve) => film.requestVideoFrameCallback(resolve))
    await film.play()
    await is_drawn
    film.pause()
  })
  // The screenshot shows just the viewport, so the film has to be scrolled into it before this is
  // called.
  const { x, y, width, height } = (await video.boundingBox())!
  const screen = sharp(await page.screenshot()).removeAlpha()
  // The middle of each stripe: in a film 640 wide that starts at 0, these are 40, 120 and so on up
  // to 600.
  const points = stripes.map((_, n) => ({
    left: Math.round(x + (width * (n + 0.5)) / stripes.length),
    top: Math.round(y + height / 4),
  }))
  // Each point gets a clone, since `extract` changes the settings of the instance it is called on.
  // The result is one triple of red, green and blue per stripe.
  return Promise.all(
    points.map(async (point) => [
      ...(await screen
        .clone()
        .extract({ ...point, width: 1, height: 1 })
        .raw()
        .toBuffer()),
    ]),
  )
}

test.each([
  { effect_type: 'black_and_white' },
  { effect_type: 'colored_filter', color_filter: '#fc4b60' },
  { effect_type: 'mirror', flip: 'hflip' },
])('the film has the colours that its preview shows: $effect_type', async (effect) => {
  const about = { type: 'video_effects', base_media_filename: 'bees.mp4.meta.txt', ...effect }
  const page = await openMake(await createMake(about))
  const preview = page.locator('._makePane video')
  await preview.scrollIntoViewIfNeeded()
  const expected = await coloursIn(page, preview)
  await page.locator('._makePane').getByRole('button', { name: 'Make', exact: true }).click()
  await press(page, 'Create new version')
  await page.getByRole('button', { name: 'Save in the project' }).waitFor()
  const made = await coloursIn(page, page.getByRole('dialog').locator('video'))
  // Compares channel by channel: place 4 in the flat list is the green of the second stripe.
  const differences = made.flat().map((part, place) => Math.abs(part - expected.flat()[place]!))
  expect(Math.max(...differences)).toBeLessThan(16)
})

test('who speaks over a film stops with it, and a recording beside goes on', async () => {
  const slug = await createMake({ type: 'mix_audio_and_video', base_video_filename: 'bees.mp4.meta.txt' })
  const page = await openPanes({ type: 'capture', mode: 'audio' }, { type: 'make', make: slug })
  // Both panes have a button "Record audio", so each press has to say which pane it means.
  const [beside, make] = [page.locator('._pane').first(), page.locator('._makePane')]
  await press(make, 'Live dubbing')
  await press(make, 'Record audio')
  await press(beside, 'Record audio')
  await make.getByRole('button', { name: 'Play both at the same time' }).waitFor()
  expect((await here.admin.get(pathOf(slug))).body.base_audio_filename).toMatch(/^audio-/)
  expect(await beside.getByRole('button', { name: 'Stop recording' }).isVisible()).toBe(true)
})

test('what was spoken over a film belongs to it, also when the speaker has left while it was on its way', async () => {
  const slug = await createMake({ type: 'mix_audio_and_video', base_video_filename: 'bees.mp4.meta.txt' })
  const page = await openMake(slug)
  const list = page.locator('._makePane ._views')
  // Holds the upload until the list of makes shows, so the recording can't arrive before the
  // speaker has left.
  await page.route('**/_upload', (route) => list.waitFor().then(() => route.continue()))
  // Waiting starts before the clicks, otherwise a quick request could slip by unseen.
  const is_sent = page.waitForRequest('**/_upload')
  await press(page, 'Live dubbing')
  await press(page, 'Record audio')
  await is_sent
  await press(page, 'Back to list')
  const soundOf = async () => (await here.admin.get(pathOf(slug))).body.base_audio_filename
  await expect.poll(soundOf).toMatch(/^audio-/)
})

test('whoever cancels what they have spoken goes on with the next while the first is still on its way', async () => {
  const slug = await createMake({ type: 'mix_audio_and_video', base_video_filename: 'bees.mp4.meta.txt' })
  const page = await openMake(slug)
  const speak = async () => {
    await press(page, 'Live dubbing')
    await press(page, 'Record audio')
  }
  const stop = page.getByRole('button', { name: 'Stop recording' })
  // Only the first upload is held, until the second recording is running.
  await page.route('**/_upload', (route) => stop.waitFor().then(() => route.continue()), { times: 1 })
  const is_sent = page.waitForRequest('**/_upload')
  await speak()
  await is_sent
  await press(page, 'Cancel')
  const is_there = page.waitForResponse('**/_upload')
  await speak()
  // The first answer has to be in before the next wait begins, or that wait would catch it instead
  // of the second one.
  await is_there
  const next = await page.waitForResponse('**/_upload')
  const { meta_filename } = await next.json()
  await expect
    .poll(async () => (await here.admin.get(pathOf(slug))).body.base_audio_filename)
    .toBe(meta_filename)
})

test('a media leads to the make that begins with it', async () => {
  const page = await openPanes({ type: 'collect', focus: 'bees.mp4.meta.txt' })
  await page.getByRole('button', { name: 'Toolbox' }).click()
  await press(page, 'Sound on video')
  await page.getByRole('button', { name: 'Pick a sound' }).waitFor()
  const makes: Record<string, string>[] = (await here.admin.get(`${project}/makes`)).body
  // The other makes of the shared project are called `make-1` and so on, so they don't match.
  const make = makes.find(({ title }) => /^Sound on video-[0-9a-z]{3}$/.test(title!))
  expect(make).toMatchObject({ type: 'mix_audio_and_video', base_video_filename: 'bees.mp4.meta.txt' })
})
