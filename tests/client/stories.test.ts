/*
 * Tests writing in a story, often from several pages at once or on a line that is slow or broken.
 * `makeStory` builds the content through the API and returns `path`, for reading the records, and
 * `open`, for a page on it. Many tests share one pattern: hold the page's requests with a route,
 * act while they are under way, let them go, then compare the page or the stored record with what
 * was typed. Requests by `here.admin` don't pass through the page, so neither routes nor
 * `setOffline` touch them.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { FileRecord } from '../../common/records.ts'
import { fresh, signUp } from '../support/api.ts'
import { addressOf, useClass } from '../support/class.ts'

const here = useClass()

/** A story with one chapter, in which each text has a module of its own. */
async function makeStory(texts: string[]) {
  const { admin } = here
  const project = await here.makeProject()
  const path = `${project}/publications/story`
  const fields = { title: 'Story', requested_slug: 'story', template: 'story_with_sections' }
  // With "everyone" the pages from `open` may write, although no visitor is named for them.
  await admin.post(`${project}/publications/_create`, { ...fields, $admins: 'everyone' })
  const modules_list = []
  // Uploading in turn keeps `modules_list` in the order of the texts. The place is also in the
  // file name, so the third text is `text-2.txt.meta.txt`, which tests below count on.
  for (const [place, text] of texts.entries()) {
    const own = await admin.upload(`${path}/_upload`, `text-${place}.txt`, `<p>${text}</p>`)
    const source_medias = [{ meta_filename: own.body.meta_filename }]
    const module = { requested_slug: 'module', module_type: 'mosaic', source_medias }
    // The modules ask for the same slug, so the name has to be taken from the answer.
    modules_list.push((await admin.post(`${path}/_upload`, module)).body.meta_filename)
  }
  const chapter = await admin.post(`${path}/_upload`, { section_title: 'Bees', modules_list })
  // The chapter isn't part of the story until the story lists it.
  await admin.patch(path, { sections_list: [{ meta_filename: chapter.body.meta_filename }] })
  return { path, open: () => here.openPublications(project, { folder: 'story' }) }
}

const modules = (page: Page) => page.locator('._publicationModule')
/**
 * This matches a part of the text, whatever its case, so the texts of a story mustn't contain one
 * another.
 */
const module = (page: Page, text: string) => modules(page).filter({ hasText: text })
const editor = (page: Page) => page.locator('[contenteditable=true]')
/**
 * Without `exact` a name matches as a part and in either case: "Up" would also find "Duplicate".
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const edit = (page: Page, text: string) => module(page, text).getByRole('button', { name: 'Edit' }).click()

test('whoever writes keeps the cursor while another moves, adds and removes around them', async () => {
  const { path, open } = await makeStory(['one', 'two', 'three', 'four'])
  const [ana, ben] = await Promise.all([open(), open()])
  await edit(ana, 'three')
  await editor(ana).click()
  await ana.keyboard.press('End')
  await ana.keyboard.type(' bees')

  // Twice past the text that Ana writes: once her module is the one that moves in the page.
  await edit(ben, 'two')
  // The order becomes one, three, two, four, which puts Ana's text at index 1. "Up" below brings
  // it back to index 2.
  await press(ben, 'Down')
  await expect.poll(() => modules(ana).nth(1).innerText()).toContain('three bees')
  // Ana doesn't click again after a change by Ben. Her words arrive in the right place only if the
  // focus and the cursor have survived it.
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

  const written = async () => (await here.admin.get(`${path}/text-2.txt.meta.txt`)).body.$content
  await expect.poll(written).toBe('<p>three bees and ants and flies</p>')
  const { body } = await here.admin.get(path)
  const names = body.$files.map(({ $path }: { $path: string }) => $path.split('/').at(-1))
  // The text that stood in the removed module went with it.
  expect(names).not.toContain('text-1.txt.meta.txt')
  const chapter = body.$files.find(({ section_title }: FileRecord) => section_title === 'Bees')
  // What the chapter lists must exist as a file, so the removed module may not linger in the list.
  expect(names).toEqual(expect.arrayContaining(chapter.modules_list))
})

test('whoever writes in a story whose project moves reads there what classmates add, and goes on with a new text', async () => {
  await here.admin.post('spaces/_create', { title: 'later', requested_slug: 'later', $status: 'public' })
  const { path, open } = await makeStory(['one'])
  const ana = await open()
  await edit(ana, 'one')
  await editor(ana).click()
  const move = { path_to_destination_type: 'spaces/later/projects', remove_source: true }
  // The part before "/publications" is the project, so the whole project moves while Ana has a
  // text open.
  const { body } = await here.admin.post(`${path.split('/publications')[0]}/_copy`, move)
  await ana.getByText('This project has moved to another space. Just go on').waitFor()

  // Ben opens the story at its new place, while Ana still has the page that she opened at the old
  // one. His text reaching her shows that her page follows the move.
  const ben = await here.openPublications(body.copy_folder_path, { folder: 'story' })
  await ben.getByRole('button', { name: 'Write' }).click()
  await ben.keyboard.type('two bees')
  await module(ana, 'two bees').waitFor()

  // which ends the text that she has in hand
  await ana.getByRole('button', { name: 'Write' }).click()
  await ana.keyboard.type('three ants', { delay: 30 })
  await module(ben, 'three ants').waitFor()
  await press(ana, 'Done')
  await ana.waitForURL('**/+later/**')
  await module(ana, 'three ants').waitFor()
})

test('a module is made and moved by the keys alone, and keeps the focus', async () => {
  const { open } = await makeStory(['one', 'two'])
  const page = await open()
  await page.getByRole('button', { name: 'Write' }).focus()
  await page.keyboard.press('Enter')
  await expect.poll(() => editor(page).evaluate((text) => text.matches(':focus'))).toBe(true)
  await page.keyboard.type('three')

  // The new module comes last, at index 2. Two presses of "Up" bring it to 1 and then to 0.
  const up = page.getByRole('button', { name: 'Up', exact: true })
  await up.focus()
  await page.keyboard.press('Enter')
  await expect.poll(() => modules(page).nth(1).innerText()).toContain('three')
  // There is no poll here: once the order has changed, the button must already have the focus, as
  // the next Enter depends on it.
  expect(await up.evaluate((button) => button.matches(':focus'))).toBe(true)
  await page.keyboard.press('Enter')
  await expect.poll(() => modules(page).first().innerText()).toContain('three')
  // The first can't go up: the way back has the focus.
  const down = page.getByRole('button', { name: 'Down', exact: true })
  await expect.poll(() => down.evaluate((button) => button.matches(':focus'))).toBe(true)
})

test('a text that can’t begin without a line leaves the keys with its button', async () => {
  const { open } = await makeStory(['one'])
  const page = await open()
  const write = page.getByRole('button', { name: 'Write' })
  await write.waitFor()
  await page.context().setOffline(true)
  await write.click()
  await page.getByText('The connection to the server was lost').waitFor()
  // `and` asks for one element that matches both, so this waits until the button itself has the
  // focus again.
  await write.and(page.locator(':focus')).waitFor()
})

test('a chapter that somebody wants to remove without a line stays, also once it is back', async () => {
  const { path, open } = await makeStory(['one'])
  const page = await open()
  await modules(page).waitFor()
  await page.context().setOffline(true)
  await page.locator('._sectionMenu').getByTitle('Options').click()
  await press(page, 'Delete')
  await press(page, 'Confirm removal')
  await page.getByRole('alert').filter({ hasText: "couldn't be saved" }).waitFor()
  await page.context().setOffline(false)
  // The message goes once the page is connected again. Only then would a removal that had been
  // kept for later show in the record.
  await page.getByText('The connection to the server was lost').first().waitFor({ state: 'detached' })
  expect((await here.admin.get(path)).body.sections_list).toHaveLength(1)
})

test('nobody waits with their first words until the editor is there', async () => {
  const { path, open } = await makeStory(['one'])
  const page = await open()
  await modules(page).waitFor()
  // The route is set after the story is drawn, so it slows what is loaded on "Edit". The first
  // word is typed into that gap, and "hive" has to join it without a space.
  await page.route('**/assets/**', (route) => setTimeout(() => route.continue(), 500))
  await edit(page, 'one')
  await page.keyboard.type(' bee')
  await editor(page).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('hive')
  await press(page, 'Done')
  const written = async () =>
    (await here.admin.get(path)).body.$files.map(({ $content }: FileRecord) => $content)
  await expect.poll(written).toContain('<p>one beehive</p>')
})

test('whoever presses "Write" again while their text is on its way loses none of their words', async () => {
  const { path, open } = await makeStory([])
  const page = await open()
  // The promise runs its function at once, so `answer` is already the real resolver when the route
  // is set. The uploads then wait until the test calls it.
  let answer = () => {}
  const is_answered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/_upload', (route) => is_answered.then(() => route.continue()))
  const write = page.getByRole('button', { name: 'Write' })
  await write.click()
  await page.keyboard.type('bees ')
  // `force` skips Playwright's check that the button is ready to be clicked, so the second press
  // happens even while the first is unanswered.
  await write.click({ force: true })
  await page.keyboard.type('and ants')
  answer()
  await editor(page).and(page.locator(':focus')).waitFor()
  // Files without content drop out, so the comparison also fails if the two presses made two
  // texts.
  const written = async () =>
    (await here.admin.get(path)).body.$files.flatMap(({ $content }: FileRecord) => $content ?? [])
  await expect.poll(written).toEqual(['<p>bees and ants</p>'])
})

test('what somebody adds to a chapter comes there, also when they have gone on to the next', async () => {
  const { path, open } = await makeStory(['one'])
  const next = await here.admin.post(`${path}/_upload`, { section_title: 'Ants' })
  const [bees] = (await here.admin.get(path)).body.sections_list
  await here.admin.patch(path, { sections_list: [bees, { meta_filename: next.body.meta_filename }] })
  const page = await open()
  await modules(page).waitFor()
  const ants = page.getByRole('heading', { name: 'Ants' })
  // An upload goes on only when the heading of the next chapter is visible, so the photo and the
  // table are both still on their way when the chapter changes.
  await page.route('**/_upload', (route) => ants.waitFor().then(() => route.continue()))
  await page.getByRole('group', { name: 'Add' }).getByRole('button', { name: 'Capture' }).click()
  await press(page, 'Take a photo')
  await press(page, 'Save')
  await page.getByText('0 %').waitFor()
  await page.keyboard.press('Escape')
  await press(page, 'Table')
  await page.getByRole('button', { name: 'Ants' }).first().click()
  const listed = async () => (await here.admin.get(`${path}/${bees.meta_filename}`)).body.modules_list
  // The three are the text from the start, the photo and the table.
  await expect.poll(listed).toHaveLength(3)
})

const duplicate = async (page: Page, options: Locator) => {
  await options.getByRole('button', { name: 'Options' }).click()
  await press(page, 'Duplicate')
}
// In each case `ask` starts something whose answer is held back, and `comes` is the selector that
// shows it has arrived. For the copied text that is the third module, `nth=2`, as the story begins
// with two.
test.for<{ what: string; ask: (page: Page) => Promise<void>; comes: string }>([
  {
    what: 'the copy of a text',
    async ask(page) {
      await edit(page, 'one')
      await duplicate(page, page.getByRole('group', { name: 'Options' }))
    },
    comes: '._publicationModule >> nth=2',
  },
  {
    what: 'a chapter',
    ask: (page) => page.locator('._reorderedList').getByRole('button', { name: 'Add' }).click(),
    comes: 'text=Chapter 2',
  },
  {
    what: 'the copy of a chapter',
    ask: (page) => duplicate(page, page.locator('._sectionMenu')),
    comes: 'text=Copy of Bees',
  },
])('whoever writes on until $what is there stays in their text', async ({ ask, comes }) => {
  const { open } = await makeStory(['one', 'two'])
  const page = await open()
  await modules(page).first().waitFor()
  let send = () => {}
  const is_late = new Promise<void>((resolve) => (send = resolve))
  // Copies and new files go to different addresses. The pattern catches both, so one route serves
  // the three cases.
  await page.route(/_(copy|upload)$/, (route) => is_late.then(() => route.continue()))
  await ask(page)
  await edit(page, 'two')
  await editor(page).and(page.locator(':focus')).waitFor()
  await page.keyboard.type(' bees')
  send()
  await page.locator(comes).first().waitFor()
  await page.keyboard.type(' and ants')
  // The words typed after the arrival must be in the same text, and the focus still inside its
  // module.
  await module(page, 'two bees and ants').and(page.locator(':focus-within')).waitFor()
})

test('a photo comes into its chapter also when its maker logs out while it is on its way', async () => {
  const ana = await signUp(here.server.url, fresh('ana'))
  const { path } = await makeStory(['one'])
  const project = path.split('/publications')[0]!
  // Both folders need her as admin. For the story this replaces the "everyone" that `makeStory`
  // had set.
  for (const folder of [project, path])
    await here.admin.patch(folder, { $admins: [ana.credentials.token_path] })
  const [chapter] = (await here.admin.get(path)).body.sections_list
  const page = await here.visit(addressOf(project, { type: 'publish', folder: 'story' }), ana)
  await modules(page).waitFor()
  let send = () => {}
  const is_leaving = new Promise<void>((resolve) => (send = resolve))
  await page.route('**/_upload', (route) => is_leaving.then(() => route.continue()))
  await page.getByRole('group', { name: 'Add' }).getByRole('button', { name: 'Capture' }).click()
  await press(page, 'Take a photo')
  await press(page, 'Save')
  // The progress shows that the upload has begun. Logging out earlier would test something else.
  await page.getByText('0 %').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: /^ana/ }).first().click()
  await press(page, 'log out')
  send()
  const listed = async () => (await here.admin.get(`${path}/${chapter.meta_filename}`)).body.modules_list
  // The text and the photo. The admin reads the record, since Ana is logged out by now.
  await expect.poll(listed).toHaveLength(2)
})

test('two who open a new story begin one chapter', async () => {
  const { path, open } = await makeStory([])
  // This takes the chapter of `makeStory` off the list, so both pages find a story without one.
  await here.admin.patch(path, { sections_list: [] })
  const pages = await Promise.all([open(), open()])
  for (const page of pages) await page.getByRole('heading', { name: 'Chapter 1' }).waitFor()
  await expect.poll(async () => (await here.admin.get(path)).body.sections_list).toHaveLength(1)
})

test('whoever duplicates the same chapter as classmates in that moment goes on in their own copy', async () => {
  const { path, open } = await makeStory(['one', 'two'])
  const pages = await Promise.all([open(), open(), open(), open()])
  // The menus are opened in turn beforehand, so that the four presses below can fall together.
  for (const page of pages) {
    await module(page, 'two').waitFor()
    await page.locator('._sectionMenu').getByRole('button', { name: 'Options' }).click()
  }
  await Promise.all(pages.map((page) => press(page, 'Duplicate')))
  for (const page of pages) await page.getByRole('heading', { name: 'Copy of Bees' }).waitFor()
  const opened = pages.map((page) => new URL(page.url()).searchParams.get('projectpanes'))
  // The parameter holds what a page has open. Four different values mean that no two pages ended
  // up in the same copy.
  expect(new Set(opened).size).toBe(pages.length)
  // Five in all: the original and a copy for each page. If one change of the list had overwritten
  // another, there would be fewer.
  expect((await here.admin.get(path)).body.sections_list).toHaveLength(1 + pages.length)
})

test('a long chapter draws what is near the window, and all of it for a printer', async () => {
  const { open } = await makeStory(Array.from({ length: 60 }, (_, place) => `text ${place}`))
  const page = await open()
  await modules(page).first().waitFor()
  expect(await modules(page).count()).toBeLessThan(30)
  // The event is sent by hand, as no print dialog can be used here. The chapter has to draw the
  // rest on hearing it.
  await page.evaluate("window.dispatchEvent(new Event('beforeprint'))")
  await expect.poll(() => modules(page).count()).toBe(60)
})

test('words that could not be saved yet are still there for whoever comes back to them', async () => {
  // The dot keeps the texts apart: "m1." is not found in "m10.", while "m1" would be.
  const { open } = await makeStory(Array.from({ length: 40 }, (_, place) => `m${place}.`))
  const page = await open()
  // Reading still works, and just the saving of changes fails, so the words exist nowhere but in
  // the page.
  await page.route('**/*.meta.txt', (route) =>
    route.request().method() === 'PATCH' ? route.abort() : route.continue(),
  )
  for (const text of ['m0.', 'm1.']) {
    await edit(page, text)
    await editor(page).pressSequentially('Mine ')
    await press(page, 'Save')
    await editor(page).waitFor({ state: 'detached' })
  }
  // Entry 30 is far enough away for the first texts to leave the surroundings of the window. Back
  // at 0, the module has to show the unsaved words and not the stored ones.
  for (const place of [30, 0]) {
    await page
      .locator('[data-entry]')
      .nth(place)
      .evaluate((entry) => entry.scrollIntoView())
    await module(page, `m${place}.`).waitFor()
  }
  expect(await module(page, 'm0.').innerText()).toContain('Mine')
})

test('what one scrolled to stays there while things above it appear, also where the browser doesn’t see to it', async () => {
  const { open } = await makeStory(
    Array.from({ length: 40 }, (_, place) => `m${place}. ${'bees '.repeat(place * 7)}`),
  )
  const page = await open()
  // `CSS.supports` now denies `overflow-anchor`, and the style switches it off in fact, so the
  // page has to hold the position itself. The script takes effect on the next load, hence the
  // reload.
  await page.addInitScript(`
    const supports = CSS.supports
    CSS.supports = (name, value) => name !== 'overflow-anchor' && supports.call(CSS, name, value)
    addEventListener('DOMContentLoaded', () =>
      document.head.insertAdjacentHTML('beforeend', '<style>* { overflow-anchor: none !important }</style>'))
  `)
  await page.reload()
  const place = page.locator('[data-entry]').nth(25)
  await place.evaluate((entry) => entry.scrollIntoView({ block: 'center' }))
  // Waiting for m21 as well makes sure that something above the target has been drawn before its
  // position is measured.
  for (const text of ['m25.', 'm21.']) await module(page, text).waitFor()
  await expect
    .poll(async () => {
      const { y, height } = (await place.boundingBox())!
      // This is how far the middle of the entry lies from 400 px: with a `y` of 350 and a height
      // of 80 it is |350 + 40 - 400| = 10.
      return Math.abs(y + height / 2 - 400)
    })
    .toBeLessThan(100)
})

test('a long text beside another one pushes down what follows', async () => {
  const { path, open } = await makeStory(['long '.repeat(300), 'two', 'three'])
  const { $files } = (await here.admin.get(path)).body
  // The modules have names given by the server, so the first is found by the text it shows. Files
  // without `source_medias` are passed over.
  const first = $files.find(
    ({ source_medias }: FileRecord) => source_medias?.[0]?.meta_filename === 'text-0.txt.meta.txt',
  )
  const source_medias = [0, 1].map((place) => ({ meta_filename: `text-${place}.txt.meta.txt` }))
  await here.admin.patch(first.$path, { source_medias })
  const page = await open()
  const top = async () => (await module(page, 'three').boundingBox())!.y
  await module(page, 'three').waitFor()
  const text = (await page.getByText('long long').first().boundingBox())!
  // The bottom of the long text must lie above the top of the next module. If the row took its
  // height from the short text, they would overlap.
  expect(text.y + text.height).toBeLessThan(await top())
})

test('what somebody writes in a story while another moves it to a project goes along, with what it shows there', async () => {
  const { path, open } = await makeStory(['one bee.txt.meta.txt'])
  const there = await here.makeProject()
  // Both projects get a `bee.txt` with different content, so the one that comes along has to take
  // another name, `bee-1.txt`.
  for (const project of [path.split('/publications')[0], there])
    await here.admin.upload(`${project}/_upload`, 'bee.txt', project!)
  const [ana, ben] = await Promise.all([open(), open()])
  await edit(ana, 'one')
  await editor(ana).click()
  await ana.keyboard.press('End')
  await ben.locator('._publicationTopbar').getByRole('button', { name: 'Options' }).click()
  await press(ben, 'Duplicate or move')
  await ben.getByLabel('Project').selectOption(there.split('/').at(-1)!)
  await ben.getByLabel('Delete the original').check()

  // This isn't awaited yet, so that Ana goes on typing while the move is under way.
  const moving = press(ben, 'Move')
  let seen = ''
  for (let count = 0; ; count++) {
    await ana.keyboard.type(` bee${count}`)
    // `allInnerTexts` doesn't wait: once the editor is gone the list is empty, `text` is undefined
    // and the loop ends. `seen` then holds the last words she saw.
    const [text] = await editor(ana).allInnerTexts()
    if (text === undefined) break
    seen = text
  }
  await moving
  // At least one round must have reached the editor, or the comparison below would prove nothing.
  expect(seen).toContain('one bee.txt.meta.txt bee0')
  const text = `${there}/publications/story/text-0.txt.meta.txt`
  // What she saw must be stored at the new place, with the mention following the renamed file:
  // "one bee.txt.meta.txt bee0" becomes "one bee-1.txt.meta.txt bee0".
  await expect
    .poll(async () => (await here.admin.get(text)).body.$content)
    .toContain(seen.replace('bee.txt', 'bee-1.txt'))
})

test('all pictures of a project can be seen in one module', async () => {
  const project = await here.makeProject()
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"/>'
  // The uploads all start together, and the page is opened after they have ended, so the import
  // can offer thirty.
  const files = Array.from({ length: 30 }, (_, place) =>
    here.admin.upload(`${project}/_upload`, `bee-${place}.svg`, picture),
  )
  await Promise.all(files)
  const fields = { title: 'Story', requested_slug: 'story', template: 'story_with_sections' }
  await here.admin.post(`${project}/publications/_create`, { ...fields, $admins: 'everyone' })
  const page = await here.openPublications(project, { folder: 'story' })
  await press(page, 'Import')
  await press(page, 'Select all')
  await press(page, 'Add (30)')
  const picture_widths = () =>
    modules(page)
      .locator('._mosaicTile')
      .evaluateAll((tiles) => tiles.map((tile) => tile.getBoundingClientRect().width))
  await expect.poll(async () => (await picture_widths()).length).toBe(30)
  // The narrowest tile decides: thirty pictures must wrap into rows and not shrink into one.
  expect(Math.min(...(await picture_widths()))).toBeGreaterThan(80)
})
