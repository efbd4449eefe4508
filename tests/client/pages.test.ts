/*
 * Checks the editor for publications that are laid out page by page, from dragging, resizing and
 * zooming to tables, facing pages and the printed document. `makePages` stores a publication with
 * one rectangle on each page and returns its paths, a reader for the first rectangle and `open`,
 * which shows the first page in a browser. Tests then act with mouse, fingers or keys, sometimes
 * while the server is changed or made to wait, and compare the box on the screen with what is
 * stored. The last test exports a PDF and looks at the pixels of its edges.
 */
import { execFile } from 'node:child_process'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import type { Locator, Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { useClass } from '../support/class.ts'
import { exportPublication } from '../support/exports.ts'

const run = promisify(execFile)
const here = useClass()

/** Pages of which each holds one rectangle. */
async function makePages({ rectangle = {}, count = 1, ...fields }: Record<string, unknown> = {}) {
  const { admin } = here
  const project = await here.makeProject()
  const pages = Array.from({ length: Number(count) }, (_, place) => ({ id: `page${place}` }))
  await admin.post(`${project}/publications/_create`, {
    ...{ title: 'Posters', requested_slug: 'posters', template: 'page_by_page', $status: 'public' },
    ...{ $admins: 'parent_contributors', layout_mode: 'screen', page_width: 500, page_height: 400 },
    ...{ pages, ...fields },
  })
  const publication = `${project}/publications/posters`
  const module = { module_type: 'rectangle', background_color: '#52c5b9', source_medias: [] }
  const place = { x: 100, y: 100, width: 120, height: 100 }
  let path_to_meta = ''
  for (const { id: page_id } of pages) {
    // `rectangle` comes last, so a caller can change the kind of module as well as its place and
    // size.
    const made = { ...module, ...place, page_id, ...(rectangle as object) }
    const { body } = await admin.post(`${publication}/_upload`, made)
    // `||=` keeps the first path, which belongs to `page0`, the page that `open` shows. So
    // `stored` and the box on the screen speak of the same rectangle.
    path_to_meta ||= `${publication}/${body.meta_filename}`
  }
  const stored = async () => (await admin.get(path_to_meta)).body

  async function open(device = {}) {
    const pane = { folder: 'posters', page_id: 'page0' }
    const page = await here.openPublications(project, pane, device)
    await box(page).waitFor()
    // Jumps there instead of gliding, since places measured during a smooth scroll would be wrong
    // a moment later.
    await page.locator('._projectPanes').evaluate('panes => panes.scrollIntoView({ behavior: "instant" })')
    return page
  }
  return { publication, path_to_meta, stored, open }
}

const box = (page: Page) => page.locator('.ddr-content')
async function centreOf(page: Page) {
  const { x, y, width, height } = (await box(page).boundingBox())!
  return [x + width / 2, y + height / 2] as const
}

/** Takes hold of the rectangle, and lets go after what happens `meanwhile`. */
async function drag(page: Page, by: [number, number], meanwhile?: () => Promise<unknown>) {
  // A click has to make the rectangle active before it can be dragged. Its centre is measured
  // after that, and the mouse goes there before the button is pressed.
  await box(page).click()
  await page.locator('.ddr-box.active').waitFor()
  const [x, y] = await centreOf(page)
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x + by[0], y + by[1], { steps: 5 })
  // Runs while the button is still down, so whatever it changes meets a rectangle that is being
  // held.
  await meanwhile?.()
  await page.mouse.up()
}

test('what somebody drags stays in their hand while another changes it, and both changes last', async () => {
  const { stored, path_to_meta, open } = await makePages()
  const [ana, ben] = await Promise.all([open(), open()])
  const [x] = await centreOf(ana)
  await drag(ana, [50, 30], async () => {
    await here.admin.patch(path_to_meta, { x: 300, width: 200 })
    // Once Ben's page shows the new width, the news has gone round, and Ana's page can be checked
    // for having left her rectangle alone. Its centre would give her away: 80 more in width alone
    // moves it by 40.
    await expect.poll(async () => (await box(ben).boundingBox())!.width).toBe(200)
    expect(await centreOf(ana)).toContain(x + 50)
  })
  // Ana's drop comes last and settles the place: 100 + 50 and 100 + 30, not the 300 sent in
  // between. The width of 200 stays, because her drop must not write back the 120 she began with.
  await expect.poll(stored).toMatchObject({ x: 150, y: 130, width: 200, height: 100 })
  for (const page of [ana, ben])
    await expect.poll(async () => (await box(page).boundingBox())!.width).toBe(200)
})

test('what can not be saved goes back to where it is stored', async () => {
  const { open } = await makePages()
  const page = await open()
  const [before] = await centreOf(page)
  // Fails the saving alone. `fallback` lets the reading of the same files go on as usual.
  await page.route('**/*.meta.txt', (route) =>
    route.request().method() === 'PATCH' ? route.fulfill({ status: 500, json: {} }) : route.fallback(),
  )
  await drag(page, [60, 0])
  await page.getByText("Value couldn't be saved").waitFor()
  await expect.poll(async () => (await centreOf(page))[0]).toBe(before)
})

test('a picture can be found again, however small somebody pulls it', async () => {
  const { publication, path_to_meta, stored, open } = await makePages()
  const project = publication.slice(0, publication.indexOf('/publications'))
  const picture = await sharp({ create: { width: 60, height: 50, channels: 3, background: 'green' } })
    .png()
    .toBuffer()
  await here.admin.upload(`${project}/_upload`, 'frog.png', Buffer.from(picture))
  const source_medias = [{ meta_filename_in_project: 'frog.png.meta.txt' }]
  await here.admin.patch(path_to_meta, { module_type: 'mosaic', source_medias })

  const page = await open()
  await box(page).click()
  // The left handle is pulled 291 to the right, far beyond the width of 120. The right edge stays
  // at 100 + 120 = 220, and the width stops at 10, which puts `x` at 210.
  const handle = (await page.locator('.resize-handler.l').boundingBox())!
  await page.mouse.move(handle.x + 9, handle.y + 9)
  await page.mouse.down()
  await page.mouse.move(handle.x + 300, handle.y + 9, { steps: 5 })
  await page.mouse.up()
  await expect.poll(stored).toMatchObject({ x: 210, width: 10, height: 100 })
})

test('two fingers zoom the pages, also when they begin on what one finger would move', async () => {
  const { stored, open } = await makePages({ count: 2 })
  const page = await open({ hasTouch: true })
  await box(page).tap()
  await page.locator('.ddr-box.active').waitFor()
  const [x, y] = await centreOf(page)
  const cdp = await page.context().newCDPSession(page)
  // An event lists every finger that is down, and `id` tells which is which from one event to the
  // next. No numbers mean no fingers, as `touchEnd` requires.
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...xs: number[]) =>
    cdp.send('Input.dispatchTouchEvent', { type, touchPoints: xs.map((x, id) => ({ x, y, id })) })
  // One finger begins and moves by 20, as if to drag the rectangle. The second then lands 80 away
  // from it, and the two end 160 apart: twice the distance, so the width of 120 has to become 240.
  await touch('touchStart', x - 20)
  await touch('touchMove', x - 40)
  await touch('touchStart', x - 40, x + 40)
  for (const by of [50, 60, 70, 80]) await touch('touchMove', x - by, x + by)
  await touch('touchEnd')
  const width = async () => Math.round((await box(page).boundingBox())!.width)
  await expect.poll(width).toBe(240)

  // Keeps hold of the element itself, as the locator would also match the rectangle of the next
  // page. Once the former is hidden, the width is surely that of the new one.
  const former = (await box(page).elementHandle())!
  await page.getByRole('button', { name: 'Next page' }).tap()
  await former.waitForElementState('hidden')
  await box(page).waitFor()
  expect(await width()).toBe(240)
  // The way the first finger went before the second came must not be stored as a move.
  expect(await stored()).toMatchObject({ x: 100, y: 100 })
})

test('on a phone, people can read what they write on a page', async () => {
  const { publication, open } = await makePages({ layout_mode: 'print', page_width: 210, page_height: 297 })
  const page = await open({ viewport: { width: 390, height: 800 }, isMobile: true, hasTouch: true })
  await page.getByRole('button', { name: 'Toggle sidebar' }).tap()
  await page.getByRole('button', { name: 'Write', exact: true }).tap()
  const text = page.locator('.ql-editor[contenteditable=true]')
  await text.and(page.locator(':focus')).waitFor()
  await page.keyboard.type('Our robot')
  const line = (await text.getByText('Our robot').boundingBox())!
  // A sheet 210 wide has to fit a screen of 390 pixels, which would make its text tiny. While
  // somebody writes, the line has to be higher than 15 pixels and to begin in the upper 300 of
  // 800.
  expect(line.height).toBeGreaterThan(15)
  expect(line.y).toBeLessThan(300)

  await page.getByRole('button', { name: 'Save', exact: true }).tap()
  // The page now holds two modules, and a locator that matches both can't be measured, so the text
  // picks out the new one.
  const written = box(page).filter({ hasText: 'Our robot' })
  await written.getByRole('button', { name: 'Edit' }).waitFor()
  const widthOf = async (place: Locator) => Math.round((await place.boundingBox())!.width)
  // the pencil moves no words to other lines than in print
  expect(await widthOf(written.locator('.ql-editor').first())).toBe(await widthOf(written))
  const { $files } = (await here.admin.get(publication)).body
  expect($files.map(({ $content }: { $content?: string }) => $content)).toContain('<p>Our robot</p>')
})

test('whoever has gone to their new page before the server answers stays there', async () => {
  const { publication, open } = await makePages()
  const page = await open()
  let answer = () => {}
  const is_answered = new Promise<void>((resolve) => (answer = resolve))
  // The pattern ends with the publication's own path, so requests for the files inside it are not
  // held back.
  await page.route(`**/${publication}`, (route) => is_answered.then(() => route.continue()))
  await page.getByRole('button', { name: 'Add a page' }).click()
  await page.getByRole('button', { name: 'Next page' }).click()
  // The new page is empty, so the rectangle's going shows that it has been reached before the
  // server answered.
  await box(page).waitFor({ state: 'detached' })
  const is_stored = page.waitForResponse(`**/${publication}`)
  answer()
  await is_stored
  // If the answer had led back to the first page, the new rectangle would not be found chosen on
  // the page in view.
  await page.getByRole('button', { name: 'Rectangle' }).click()
  await page.locator('._moveableItem.is--chosen').waitFor()
})

test('what somebody embeds on a page is chosen there', async () => {
  const { open } = await makePages()
  const page = await open()
  await page.locator('._pageMenu').getByRole('button', { name: 'Embed' }).click()
  await page.getByRole('dialog').getByRole('textbox').fill('https://tresk.example/film')
  await page.keyboard.press('Enter')
  await page.locator('._moveableItem.is--chosen').waitFor()
})

test('a poster shows all columns of a table, which nobody can scroll there', async () => {
  const { publication, path_to_meta, open } = await makePages()
  const words = ['Animal', 'Number', 'Where seen', 'Weather']
  const table = JSON.stringify([words.map((content) => ({ content }))])
  const { body } = await here.admin.upload(`${publication}/_upload`, 'table.json', table, { $type: 'table' })
  // The table was uploaded to the publication itself, hence `meta_filename` and not the
  // `meta_filename_in_project` used for the frog.
  const source_medias = [{ meta_filename: body.meta_filename }]
  await here.admin.patch(path_to_meta, { module_type: 'mosaic', source_medias, width: 240 })

  const page = await open()
  const last = (await page.getByText('Weather').boundingBox())!
  const { x, width } = (await box(page).boundingBox())!
  // The right edge of the last column has to lie within the module, as anything beyond it would be
  // cut off.
  expect(last.x + last.width).toBeLessThanOrEqual(x + width)

  // where they fit, short ones stay as wide as people know them
  await here.admin.patch(path_to_meta, { width: 480 })
  const first = page.locator('th').first()
  // Four equal columns in 480 are 120 each, so more than 110 means that the short words keep their
  // room.
  await expect.poll(async () => Math.round((await first.boundingBox())!.width)).toBeGreaterThan(110)
})

test('the cover lies on the right, where the right one of two facing pages lies', async () => {
  const { open } = await makePages({ page_spreads: true, count: 3 })
  const page = await open()
  const [cover] = await centreOf(page)
  // The button names the other page of the pair. After the first step it offers Page 3, so page 2
  // is at work; after the second it offers Page 2, so page 3 is, on the right like the cover.
  for (const other of ['Page 3', 'Page 2']) {
    await page.getByRole('button', { name: 'Next page' }).click()
    await page.getByRole('button', { name: `open – ${other}` }).waitFor()
  }
  await expect.poll(async () => (await centreOf(page))[0]).toBe(cover)
})

/** Whether a pink outline is seen at each side of a sheet. */
async function edgesOf(file: string) {
  const { data, info } = await sharp(file).removeAlpha().raw().toBuffer({ resolveWithObject: true })
  const { width, height } = info
  const isPink = (x: number, y: number) => {
    // Without alpha a pixel takes three bytes, so the one at `x`, `y` begins at `(y * width + x) *
    // 3`. The limits of 150 leave room for colours blended at an edge.
    const [red, green, blue] = data.subarray((y * width + x) * 3)
    return red! > 150 && green! < 150 && blue! > 150
  }
  // Top and bottom are probed at a quarter of the width. Half would hit the seam between two
  // facing pages.
  const [middle, centre] = [width >> 2, height >> 1]
  const near = [0, 1, 2, 3]
  return [
    near.some((depth) => isPink(depth, centre)),
    near.some((depth) => isPink(width - 1 - depth, centre)),
    near.some((depth) => isPink(middle, depth)),
    near.some((depth) => isPink(middle, height - 1 - depth)),
  ]
}

// Three pages give three sheets on a screen. As facing pages they give two: the cover alone, then
// pages 2 and 3 on a sheet of 2 × 210 = 420.
test.each([
  ['a screen', { layout_mode: 'screen', page_width: 960, page_height: 700 }, 1, 3],
  ['facing pages', { layout_mode: 'print', page_width: 210, page_height: 297, page_spreads: true }, 2, 2],
])(
  'a document of %s has a sheet for each, with all four edges',
  async (_what, format, side_by_side, sheets) => {
    const { page_width: width, page_height: height } = format
    const frame = { module_type: 'text', outline_width: 2, outline_color: '#ff00ff' }
    const rectangle = { x: 0, y: 0, width, height, ...frame }
    const { publication } = await makePages({ ...format, rectangle, count: 3 })
    const document = await exportPublication(here, publication, {
      ...{ recipe: 'pdf', layout_mode: format.layout_mode },
      ...{ page_width: width * side_by_side, page_height: height },
    })

    const folder = await mkdtemp(path.join(tmpdir(), 'tresk-sheets-'))
    // `pdftoppm` has to be installed on the machine. It writes a numbered PNG for each sheet of
    // the PDF.
    await run('pdftoppm', ['-r', '150', '-png', document, path.join(folder, 'sheet')])
    const files = (await readdir(folder)).sort()
    expect(files.length).toBe(sheets)
    // The last sheet is taken because with facing pages it is the full one, where the left edge
    // belongs to page 2 and the right edge to page 3.
    expect(await edgesOf(path.join(folder, files.at(-1)!))).toEqual([true, true, true, true])
    await rm(folder, { recursive: true })
  },
)
