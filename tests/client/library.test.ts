/*
 * Tests the pane of medias in the browser: uploads from several pages at once, across a broken
 * connection or a project that moves, texts and captions written while the server is slow, and
 * very long lists. Typically a test makes a project, opens it with `openLibrary`, hands generated
 * pictures to `give` and waits for `done` or for the tiles. What the server holds is then read
 * through `here.admin`, since a tile on the screen doesn't prove that a file was stored. Where an
 * answer has to come late, a route holds it back until the test resolves a promise.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { FileRecord } from '../../common/records.ts'
import { addressOf, useClass } from '../support/class.ts'
import { addTask, writeNote } from '../support/text.ts'

const here = useClass()

/**
 * `focus` is the name of a media's meta file. With it, the pane starts with the dialog of that
 * media open.
 */
const openLibrary = (project: string, focus?: string) =>
  here.openPanes(project, [{ type: 'collect', focus }], { viewport: { width: 1000, height: 800 } })

/** Photos as phones send them: all of one name. */
const photos = (...colours: string[]) =>
  Promise.all(
    colours.map(async (background, place) => ({
      name: 'image.jpg',
      mimeType: 'image/jpeg',
      buffer: await sharp({ create: { width: 400 + place, height: 300, channels: 3, background } })
        .jpeg()
        .toBuffer(),
    })),
  )

/** The media whose tile has the focus. Titles go while a tooltip shows them. */
const focusedMedia = (page: Page) =>
  page.evaluate(`document.activeElement.closest('[data-key]')?.dataset.key.split('/').pop()`)

/**
 * Counts what is in the page, not what is in the project: a long list keeps just a part of its
 * tiles there.
 */
const tiles = (page: Page) => page.locator('[data-key]')
const give = (page: Page, files: Awaited<ReturnType<typeof photos>>) =>
  page.locator('input[type=file]').setInputFiles(files)
const done = (page: Page) => page.getByRole('button', { name: 'Done' })

test('photos of one name, dropped in on several devices, reach everyone', async () => {
  const project = await here.makeProject()
  const [ana, ben, teacher] = await Promise.all([
    openLibrary(project),
    openLibrary(project),
    openLibrary(project),
  ])
  // The teacher's page has to be ready and empty before anything is sent, so that its five tiles
  // can come by live updates alone.
  await teacher.getByText('No media in this project yet').waitFor()
  // The five pictures differ in colour, and within a batch in width (400, 401 and so on), but all
  // are called image.jpg, so two pages compete for one name.
  await Promise.all([
    give(ana, await photos('red', 'blue')),
    give(ben, await photos('green', 'pink', 'gold')),
  ])
  await Promise.all([done(ana).waitFor(), done(ben).waitFor()])
  for (const page of [ana, ben, teacher]) await expect.poll(() => tiles(page).count()).toBe(5)

  await tiles(teacher).first().getByRole('button', { name: 'image' }).first().click()
  const media = teacher.getByRole('dialog', { name: 'Media 5' })
  await media.waitFor()
  await teacher.keyboard.press('ArrowRight')
  const next = teacher.getByRole('dialog', { name: 'Media 4' })
  // Numbers fall from the first tile on: it is Media 5, the arrow led to 4, and the two clicks go
  // past 3 to 2. Steps that come quickly must both count.
  await next.getByRole('button', { name: 'Next' }).dblclick()
  await teacher.getByRole('dialog', { name: 'Media 2' }).waitFor()
  await teacher.keyboard.press('Escape')
  await expect.poll(() => teacher.getByRole('dialog').count()).toBe(0)
  // Which picture got which name depends on the order of arrival, so the test asks just for a tile
  // whose name begins with "image".
  await expect.poll(() => focusedMedia(teacher)).toMatch(/^image/)
})

test('a connection that breaks meanwhile loses no photo and sends none twice', async () => {
  const project = await here.makeProject()
  const page = await openLibrary(project)
  await give(page, await photos('red', 'blue', 'green'))
  // The break should come in the middle of the batch: one photo has arrived already, and must not
  // be sent again, while others may still be on their way.
  await page.getByText('sent', { exact: true }).first().waitFor()
  await page.context().setOffline(true)
  await page.waitForTimeout(1500)
  await page.context().setOffline(false)
  await done(page).waitFor()
  const { body } = await here.admin.get(project)
  // Fewer than three would be a loss, more than three a photo stored twice.
  expect(body.$files).toHaveLength(3)
})

test('photos that are on their way when their project moves all arrive at its new place', async () => {
  const project = await here.makeProject()
  await here.admin.post('spaces/_create', { title: 'School', requested_slug: 'school', $status: 'public' })
  const page = await openLibrary(project)
  // Eight photos, so that the move below, which starts at the first "sent", can overtake some of
  // them.
  await give(page, await photos('red', 'blue', 'green', 'pink', 'gold', 'gray', 'black', 'white'))
  await page.getByText('sent', { exact: true }).first().waitFor()
  // The server is asked for a copy, and `remove_source` turns it into a move.
  const move = { path_to_destination_type: 'spaces/school/projects', remove_source: true }
  const { body } = await here.admin.post(`${project}/_copy`, move)
  // Nothing in the test navigates: the page has to follow the project by itself.
  await page.waitForURL(/\+school/)
  await expect.poll(() => tiles(page).count(), { timeout: 20_000 }).toBe(8)
  expect((await here.admin.get(body.copy_folder_path)).body.$files).toHaveLength(8)
})

test('photos that somebody is choosing, or taking with a phone, while the project moves arrive there', async () => {
  const project = await here.makeProject()
  await here.admin.post('spaces/_create', { title: 'Yard', requested_slug: 'yard', $status: 'public' })
  const page = await openLibrary(project)
  // The wait must begin before the click, or the event could pass unnoticed. The same promise is
  // awaited twice, first to know that the chooser is open, and after the move to give it the
  // files.
  const picker = page.waitForEvent('filechooser')
  await page.getByText('Import', { exact: true }).click()
  await picker
  const move = { path_to_destination_type: 'spaces/yard/projects', remove_source: true }
  const { body } = await here.admin.post(`${project}/_copy`, move)
  // The notice proves that the page knows of the move while the chooser is still open. The files
  // come after it, and then the address has to change.
  await page.getByText('Just go on').waitFor()
  await (await picker).setFiles(await photos('red', 'blue'))
  await page.waitForURL(/\+yard/)
  await expect.poll(() => tiles(page).count()).toBe(2)
  expect((await here.admin.get(body.copy_folder_path)).body.$files).toHaveLength(2)
})

test('a photo gets its caption where its project was, while somebody still writes there', async () => {
  const project = await here.makeProject()
  await here.admin.post('spaces/_create', { title: 'Hall', requested_slug: 'hall', $status: 'public' })
  await addTask(here, project)
  const page = await writeNote(here, project)
  const move = { path_to_destination_type: 'spaces/hall/projects', remove_source: true }
  await here.admin.post(`${project}/_copy`, move)
  // Unlike the tests above, this one doesn't wait for a new address: the photo is added while the
  // notice stands, and its caption has to be offered all the same.
  await page.getByText('Just go on').waitFor()
  await page.getByRole('button', { name: 'Add – Collect' }).click()
  await give(page, await photos('red'))
  await page.locator('._uploadFile').getByText('Caption').waitFor()
})

test('whoever presses "Add text" again and writes at once has one text with all they wrote, however late it comes', async () => {
  const project = await here.makeProject()
  const page = await openLibrary(project)
  // The empty function is just a first value. A promise runs its callback at once, so `answer` is
  // already the resolver when the next statement begins.
  let answer = () => {}
  const is_answered = new Promise<void>((resolve) => (answer = resolve))
  // Uploads are stopped before they reach the server, so the text doesn't exist there until
  // `answer()` is called. Later uploads then pass without delay.
  await page.route('**/_upload', (route) => is_answered.then(() => route.continue()))
  const add = page.getByRole('button', { name: 'Add text' })
  // With the click further down, this makes three presses before the first answer, and what is
  // typed in between has no stored text to go to yet.
  await add.dblclick()
  await page.keyboard.type('bees ')
  await add.click()
  await page.keyboard.type('and ants')
  answer()
  await page.locator('[contenteditable=true]:focus').waitFor()
  await page.keyboard.type(' and flies')
  const written = async () =>
    (await here.admin.get(project)).body.$files.map(({ $content }: FileRecord) => $content)
  // The list has one entry, which shows at once that the extra presses made no second text and
  // that the three pieces of typing are in order.
  await expect.poll(written).toEqual(['<p>bees and ants and flies</p>'])
})

test('whoever writes a caption goes on with it when the text that they had asked for comes', async () => {
  const project = await here.makeProject()
  const page = await openLibrary(project)
  await give(page, await photos('red'))
  await done(page).click()
  let answer = () => {}
  const is_answered = new Promise<void>((resolve) => (answer = resolve))
  // The photo was uploaded before this route was laid, so its tile is there to be opened while the
  // text is held back.
  await page.route('**/_upload', (route) => is_answered.then(() => route.continue()))
  await page.getByRole('button', { name: 'Add text' }).click()
  await tiles(page).first().click()
  // A locator is looked up anew at each use, so this means whichever editor has the focus at that
  // moment. The last wait of the test thus fails if the arriving text has taken the focus away
  // from the caption.
  const editor = page.locator('[contenteditable=true]:focus')
  await page.getByRole('dialog').getByRole('button', { name: 'Add', exact: true }).first().click()
  await editor.waitFor()
  await page.keyboard.type('Bees')
  answer()
  await expect.poll(() => tiles(page).count()).toBe(2)
  await page.keyboard.type(' and ants')
  await editor.getByText('Bees and ants').waitFor()
})

test('whoever has opened their new text before the server answers goes on writing there', async () => {
  const project = await here.makeProject()
  const page = await openLibrary(project)
  let answer = () => {}
  const is_answered = new Promise<void>((resolve) => (answer = resolve))
  // Here the server gets the request at once and stores the text, and just the answer to the page
  // is held. The tile can therefore appear, and be opened, before the page knows the result of its
  // own request.
  await page.route('**/_upload', async (route) => {
    const response = await route.fetch()
    await is_answered
    await route.fulfill({ response })
  })
  await page.getByRole('button', { name: 'Add text' }).click()
  await tiles(page).click()
  // Parts of the program that are loaded from now on wait as well, so "bees" is typed before
  // anything that the editor still needs from there has come.
  await page.route('**/assets/**', (route) => is_answered.then(() => route.continue()))
  await page.getByRole('dialog').getByRole('button', { name: 'Edit', exact: true }).last().click()
  await page.keyboard.type('bees')
  answer()
  await page.locator('[contenteditable=true]:focus').waitFor()
  await page.keyboard.type(' and ants')
  const written = async () =>
    (await here.admin.get(project)).body.$files.map(({ $content }: FileRecord) => $content)
  await expect.poll(written).toEqual(['<p>bees and ants</p>'])
})

test('of a thousand medias, only those near the window are in the page', async () => {
  const project = await here.makeProject()
  // The files are written straight into the content folder, without a thousand uploads.
  const folder = path.join(here.server.content, project)
  await mkdir(folder, { recursive: true })
  for (let place = 1; place <= 1000; place++) {
    const name = `note-${String(place).padStart(4, '0')}.zip`
    // `Date.UTC` cuts off the fraction of the day, which gives forty medias a day, one second
    // apart: place 39 is January 1 at 12:00:39, place 40 is January 2 at 12:00:00. Dates thus rise
    // with the numbers, and no two are equal.
    const date = new Date(Date.UTC(2026, 0, 1 + place / 40, 12, 0, place % 40)).toISOString()
    await writeFile(path.join(folder, name), String(place))
    await writeFile(
      path.join(folder, `${name}.meta.txt`),
      `"$media_filename" = "${name}"\n"$type" = "other"\n"$date_uploaded" = ${date}\n`,
    )
  }
  const page = await openLibrary(project, 'note-0003.zip.meta.txt')
  // With the newest first, Media 3 is the 998th of 1000, so the list has to start far from its
  // top.
  await page.getByRole('dialog', { name: 'Media 3' }).waitFor()
  await page.keyboard.press('Escape')
  // A tile can take the focus only if it is in the page, so closing the dialog also shows that the
  // list has come to this place.
  await expect.poll(() => focusedMedia(page)).toBe('note-0003.zip.meta.txt')
  expect(await tiles(page).count()).toBeLessThan(150)
  await page.keyboard.press('ArrowLeft')
  // Left leads towards the newer medias, hence from 3 to 4.
  await expect.poll(() => focusedMedia(page)).toBe('note-0004.zip.meta.txt')
})

test('a text of thousands of lines shows its beginning as quickly as any other', async () => {
  const project = await here.makeProject()
  // Three shapes of long text: plain lines, paragraphs, and bare words between rules. Each has
  // 10,000 repeats, so showing even one of the last two whole would break the limit of 2000
  // elements below.
  const texts = ['ant\n', '<p>bee</p>', '<hr>cat'].map((line) => line.repeat(10_000))
  for (const text of texts) await here.admin.upload(`${project}/_upload`, 'list.txt', text)
  const page = await openLibrary(project)
  for (const word of ['ant', 'bee', 'cat']) await tiles(page).filter({ hasText: word }).waitFor()
  expect(await tiles(page).locator('.ql-editor *').count()).toBeLessThan(2000)
})

test('whoever is sent a picture can read what it shows', async () => {
  const project = await here.makeProject()
  const [photo] = await photos('red')
  const caption = 'This is Berta'
  const { body } = await here.admin.upload(`${project}/_upload`, 'hen.jpg', photo!.buffer, { caption })
  const page = await here.visit(`/_previewmedia?path_to_meta=${body.uploaded_meta.$path}`)
  await page.getByRole('button', { name: 'Informations' }).click()
  await page.getByText(caption).waitFor()

  const beside_others = await openLibrary(project, body.meta_filename)
  const media = beside_others.getByRole('dialog', { name: 'Media 1' })
  // past the head of the project, which fills half of the window
  await expect.poll(async () => (await media.boundingBox())?.y).toBeLessThan(100)
})

test('a visitor whom a link leads to medias and publications finds the publications alone', async () => {
  const make = (type: string, slug: string) =>
    here.admin.post(`${type}/_create`, { title: slug, requested_slug: slug, $status: 'public' })
  await make('spaces', 'closed')
  await make('spaces/closed/projects', 'shown')
  const page = await here.browser.newPage()
  const errors: string[] = []
  // The page is made by hand because the listener must be there before the address is opened.
  // Errors of the first load count here.
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
  const panes = [{ type: 'collect' }, { type: 'publish' }]
  await page.goto(here.server.url + addressOf('spaces/closed/projects/shown', ...panes))
  await page.getByRole('heading', { name: 'Publications' }).waitFor()
  // The page has to correct its own address: two panes went in, and the list must come out with
  // the publications alone.
  await expect.poll(() => decodeURIComponent(page.url())).toMatch(/\[{"type":"publish","size":50}\]$/)
  expect(errors).toEqual([])
})
