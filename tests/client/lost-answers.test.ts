/*
 * Tests that a change is made once and shown to its author even if the line breaks before the
 * answer is back. Where a test lays a wire, the browser goes through its address while
 * `here.admin` talks to the server directly, so results can be read even while the wire is cut.
 * Answers get lost in two ways: `loseAnswer` picks requests by a pattern, or a route lets the
 * server do the work, cuts the wire and aborts the request. A test that lays a wire removes it at
 * its end.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { lastSegment } from '../../common/paths.ts'
import { signUp } from '../support/api.ts'
import { visit } from '../support/browser.ts'
import { addressOf, useClass } from '../support/class.ts'
import { layWire } from '../support/wire.ts'

const here = useClass()

test('what is sent while answers get lost is there once, and nobody is told that it failed', async () => {
  await here.admin.patch('', { enable_chats: true })
  const project = await here.makeProject()
  const title = lastSegment(project)
  const topic = { title, requested_slug: title, $status: 'public', $admins: 'everyone' }
  await here.admin.post('chats/_create', { ...topic, linked_project_path: project })
  const wire = await layWire(here.server.url)
  const address = addressOf(project, { type: 'chats' }, { type: 'collect' })
  const mia = await signUp(here.server.url, 'mia')
  const page = await visit(here.browser, wire.url + address, mia)
  await page.getByRole('article').getByRole('button', { name: title }).click()

  for (const message of ['bees', 'ants']) {
    // Asked for again before each upload, which makes three losses for the two messages and the
    // file.
    wire.loseAnswer(/POST .*_upload/)
    // This resolves with an answer that does reach the page, and the wait has to begin before
    // Enter. Awaiting it below keeps one message from running into the loss meant for the next.
    const answer = page.waitForResponse('**/_upload')
    await page.locator('._messageInput [contenteditable]').fill(message)
    await page.keyboard.press('Enter')
    await page.getByRole('article').getByText(message).waitFor()
    await answer
  }
  wire.loseAnswer(/POST .*_upload/)
  const files = [{ name: 'leaf.txt', mimeType: 'text/plain', buffer: Buffer.from('green') }]
  await page.locator('input[type=file]').first().setInputFiles(files)
  await page.getByRole('dialog').getByText('All medias have been imported').waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
  // Without this check the test would also pass if no answer had been lost at all.
  expect(wire.lost).toHaveLength(3)
  const contents = async (path: string) =>
    (await here.admin.get(path)).body.$files.map(({ $content }: { $content: string }) => $content)
  // Sorted because the order is not in question here, just that each message is there once.
  expect((await contents(`chats/${title}`)).sort()).toEqual(['<p>ants</p>', '<p>bees</p>'])
  expect(await contents(project)).toEqual(['green'])
  wire.remove()
})

test('who talks on while messages are on their way finds each of them, and what could not be sent before the next', async () => {
  await here.admin.patch('', { enable_chats: true })
  const project = await here.makeProject()
  const title = lastSegment(project)
  const topic = { title, requested_slug: title, $status: 'public', $admins: 'everyone' }
  await here.admin.post('chats/_create', { ...topic, linked_project_path: project })
  const page = await here.visit(addressOf(project, { type: 'chats' }), await signUp(here.server.url, 'tom'))
  await page.getByRole('article').getByRole('button', { name: title }).click()
  await page.locator('._messageInput [contenteditable]').click()

  let is_broken = false
  // Each upload is held for half a second, which leaves time to type on. `is_broken` is read after
  // that wait, so a request already on its way when it changes fails as well.
  await page.route('**/_upload', async (route) => {
    await wait(500)
    await (is_broken ? route.abort('addressunreachable') : route.continue())
  })
  for (const message of ['bees', 'ants']) {
    await page.keyboard.type(message)
    await page.keyboard.press('Enter')
  }
  // The focus is moved away while messages are still being sent. When they arrive, the message
  // field must not pull it back.
  const elsewhere = page.getByRole('link', { name: 'Class' }).first()
  await elsewhere.focus()
  for (const message of ['bees', 'ants']) await page.getByRole('article').getByText(message).waitFor()
  // Gives a late change of focus time to happen before the check.
  await wait(500)
  expect(await elsewhere.evaluate((link) => link.matches(':focus'))).toBe(true)

  is_broken = true
  await page.locator('._messageInput [contenteditable]').click()
  await page.keyboard.type('wasps')
  await page.keyboard.press('Enter')
  // Typed while "wasps" is still held by the route, so the failure comes in the middle of a word.
  await page.keyboard.type('fl')
  await page.getByText('It is still in the field').waitFor()
  await page.keyboard.type('ies')
  // The failed message returns as a paragraph before the one being written, and the caret has to
  // stay behind "fl" for "ies" to complete it.
  expect(await page.locator('._messageInput [contenteditable] p').allTextContents()).toEqual([
    'wasps',
    'flies',
  ])
})

test('a text that moves to another chapter while the line breaks ends up there, whole', async () => {
  const project = await here.makeProject()
  const story = { title: 'Bees', requested_slug: 'bees', template: 'story_with_sections', $status: 'public' }
  const { body } = await here.admin.post(`${project}/publications/_create`, { ...story, $admins: 'everyone' })
  const path = `${project}/publications/${body.new_folder_slug}`
  const add = async (fields: object) =>
    (await here.admin.post(`${path}/_upload`, fields)).body.meta_filename as string
  // Built from the inside out, because each record names the file of the one it holds: the text
  // goes into a module, the module into Spring, and both chapters into the story.
  const text = await here.admin.upload(`${path}/_upload`, 'text.txt', '<p>Honey</p>')
  const source_medias = [{ meta_filename: text.body.meta_filename }]
  const module = await add({ module_type: 'mosaic', source_medias, requested_slug: 'module' })
  const spring = await add({ section_title: 'Spring', modules_list: [module], requested_slug: 'spring' })
  const summer = await add({ section_title: 'Summer', modules_list: [], requested_slug: 'summer' })
  await here.admin.patch(path, { sections_list: [{ meta_filename: spring }, { meta_filename: summer }] })

  const wire = await layWire(here.server.url)
  const address = addressOf(project, { type: 'publish', folder: 'bees' })
  const page = await visit(here.browser, wire.url + address)
  // Laid after the page has loaded, so the line breaks at the next request for Spring, just before
  // it goes through.
  await page.route(`**/${spring}`, (route) => {
    wire.cut()
    return route.continue()
  })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await page.locator('._publicationModule').getByRole('button', { name: 'Edit' }).click()
  await page.getByRole('group', { name: 'Options' }).getByRole('button', { name: 'Options' }).click()
  await press('Move to another chapter')
  await page.getByRole('dialog').getByRole('combobox').selectOption('Summer')
  await press('Move')
  const lists = () =>
    Promise.all(
      [spring, summer].map(async (name) => (await here.admin.get(`${path}/${name}`)).body.modules_list),
    )
  // Summer has the module already and Spring still has it. Writing the new place first means that
  // a break between the two steps leaves the module in both chapters, not in neither.
  await expect.poll(lists).toEqual([[module], [module]])
  // The route has to go before the wire is mended, or the next request for Spring would cut it
  // again.
  await page.unroute(`**/${spring}`)
  wire.mend()
  // The page has to finish the move by itself: nothing is pressed after the break.
  await expect.poll(lists, { timeout: 20_000 }).toEqual([[], [module]])
  wire.remove()
})

test('a new story and a photo in it are there once, whichever step the line breaks at', async () => {
  const project = await here.makeProject()
  const wire = await layWire(here.server.url)
  const page = await visit(here.browser, wire.url + addressOf(project, { type: 'publish' }))
  const broken: string[] = []
  /** Each of these changes is made on the server, then the line breaks in place of the first answer. */
  const changes = /_create|_upload|publications\/bees(\/infos[^/]*)?$/
  await page.route(changes, async (route) => {
    const request = route.request()
    // Uploads to one address can be a file or a module. This keeps them apart in `step`, so that
    // each of the two gets its own break.
    const is_module = request.postData()?.includes('module_type')
    const step = `${request.method()} ${new URL(request.url()).pathname} ${is_module}`
    // A step that was broken once passes the next time, so the repeated request can succeed.
    if (step.startsWith('GET') || broken.includes(step)) return route.continue()
    broken.push(step)
    // The server makes the change here and its response is dropped, so the page can't tell this
    // from a request that never arrived.
    await route.fetch()
    wire.cut()
    await route.abort('connectionreset')
    // Not awaited: the page meets the break first, and the line is back a second later.
    setTimeout(wire.mend, 1000)
  })
  // a part of the program that the page asks for meanwhile would be missing until it is loaded again
  await page.route(/\/assets\//, async (route) => {
    // The address of the wire is replaced by that of the server, so these files load even while
    // the wire is cut.
    const url = route.request().url().replace(wire.url, here.server.url)
    await route.fulfill({ response: await route.fetch({ url }) })
  })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click()
  const path = `${project}/publications/bees`

  await press('Create a publication')
  await page.getByLabel('Title').fill('Bees')
  await page.getByRole('button', { name: /^Story/ }).click()
  await page.getByRole('heading', { name: 'Chapter 1' }).waitFor()
  const { sections_list } = (await here.admin.get(path)).body
  expect(sections_list).toHaveLength(1)

  await page.getByRole('group', { name: 'Add' }).getByRole('button', { name: 'Capture' }).click()
  await press('Take a photo')
  await press('Save')
  await page.locator('._publicationModule').waitFor()
  // Makes sure that six different steps were really broken. If the program makes its changes in
  // more or fewer requests, this number has to follow.
  expect(broken).toHaveLength(6)
  const { $files } = (await here.admin.get(path)).body
  // From here on each count would be too high if a repeated request had been carried out a second
  // time: in the story, in the project, and in the list of publications.
  expect($files).toHaveLength(2)
  expect((await here.admin.get(project)).body.$files).toHaveLength(1)
  expect((await here.admin.get(`${project}/publications`)).body).toHaveLength(1)
  wire.remove()
})

test('photos that are copied and a page that is added while the line breaks are there once, and on the screen', async () => {
  const [project, other] = [await here.makeProject(), await here.makeProject()]
  const album = { title: 'Album', requested_slug: 'album', template: 'page_by_page', $status: 'public' }
  const pages = [{ id: 'first' }]
  await here.admin.post(`${project}/publications/_create`, { ...album, pages, $admins: 'everyone' })
  for (const name of ['leaf', 'bark']) await here.admin.upload(`${project}/_upload`, `${name}.txt`, name)
  const wire = await layWire(here.server.url)
  const address = addressOf(project, { type: 'collect' }, { type: 'publish', folder: 'album' })
  const page = await visit(here.browser, wire.url + address)
  const broken = new Set<string>()
  /** The first change of each kind is made on the server, then the line breaks in place of the answer. */
  await page.route(/_copy$|publications\/album$/, async (route) => {
    const method = route.request().method()
    // The method alone is the key, so of the two copies made later at most the first is broken,
    // and the second goes through as usual.
    if (method === 'GET' || broken.has(method)) return route.continue()
    broken.add(method)
    await route.fetch()
    wire.cut()
    await route.abort('connectionreset')
    setTimeout(wire.mend, 1000)
  })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click()

  await press('Add a page')
  // The break must have happened before the notice is looked for. Its coming and going then shows
  // that the page noticed the loss and connected again.
  await expect.poll(() => broken.size).toBe(1)
  await page.getByText('The connection to the server was lost').waitFor()
  await page.getByText('The connection to the server was lost').waitFor({ state: 'hidden' })
  // Read at once, without a poll: when the notice goes, the new page has to be on the screen
  // already, and just once.
  expect(await page.getByText(/^Page \d$/).allTextContents()).toEqual(['Page 1', 'Page 2'])
  expect((await here.admin.get(`${project}/publications/album`)).body.pages).toHaveLength(2)

  await press('Select')
  for (const name of ['leaf', 'bark'])
    await page.getByRole('checkbox', { name: `Select ${name}.txt` }).check()
  await press('Duplicate or move')
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('combobox').last().selectOption(lastSegment(other))
  await dialog.getByRole('button', { name: 'Duplicate', exact: true }).click()
  await dialog.waitFor({ state: 'hidden' })
  // Two and not three: a copy whose answer was lost had been made all the same, and asking again
  // must not add another.
  expect((await here.admin.get(other)).body.$files).toHaveLength(2)
  wire.remove()
})
