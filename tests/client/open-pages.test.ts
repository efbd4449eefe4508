/*
 * Keeps pages open while something changes behind them, and checks that they follow without being
 * asked: projects move, close or are deleted, rights and logins end, and parts of the program fail
 * to load. A test opens its pages first, then acts through `here.admin`, a second page or a bent
 * `page.route`, and waits for what the open page shows or where it goes. Where words were being
 * typed, it also reads the server to see that they were stored. All tests share one class, so the
 * helpers give places and people that a test has to itself.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { lastSegment } from '../../common/paths.ts'
import type { Fields } from '../../common/records.ts'
import { fresh, signUp } from '../support/api.ts'
import { addressOf, useClass } from '../support/class.ts'

/** Pages that stay open while something changes elsewhere. */
const here = useClass()

/** A project that everybody may see, and the people named may change. */
async function makeProject(fields: Fields = {}) {
  // `fields` is spread last, so a test can put its own people in place of the empty `$admins`.
  const path = await here.makeProject({ $admins: [], ...fields })
  const slug = lastSegment(path)
  return { slug, path, address: `/+class/${slug}` }
}

/**
 * Counts on through all tests of the file, giving `page-1`, `page-2` and so on, since two pages of
 * one class can't share a slug.
 */
let pages = 0
/** A page of the place with one text, which the people named may change. */
async function makePage(text: string, $admins: string[] = []) {
  const slug = `page-${++pages}`
  await here.admin.post('pages/_create', { title: slug, requested_slug: slug, $status: 'public', $admins })
  const { body } = await here.admin.upload(`pages/${slug}/_upload`, 'text.txt', text)
  // Handed out as a function, so that tests can poll what the server holds now and compare it with
  // what was typed.
  const stored = async () => (await here.admin.get(body.uploaded_meta.$path)).body.$content
  return { address: `/p/${slug}`, stored }
}

test('the home page shows a space that was made while the program was still loading', async () => {
  const page = await here.browser.newPage()
  // Listening begins before `goto`, as the answer could otherwise pass unheard.
  const first_answer = page.waitForResponse('**/_api2/spaces')
  const title = `Class ${Date.now()}`
  // Holds the main script back until the list of spaces has been answered, and makes the new space
  // in between. The list the page has in hand therefore lacks it, and the link can only come from
  // what the page learns later. This needs a page that asks for the spaces before its main script
  // runs; otherwise the two would wait for each other.
  await page.route('**/assets/main-*.js', async (route) => {
    await first_answer
    await here.admin.post('spaces/_create', { title, requested_slug: title, $status: 'public' })
    await route.continue()
  })
  await page.goto(here.server.url)
  await page.getByRole('link', { name: title }).waitFor()
})

test('a part that an updated server no longer has is made good by a reload, which keeps what was typed', async () => {
  const { address, stored } = await makePage('<p>Be kind.</p>')
  const page = await here.visit(address, here.admin)
  await page.getByRole('button', { name: 'Edit' }).last().click()
  await page.locator('.ql-editor:focus').waitFor()
  await page.keyboard.type(' Listen.')

  // Set after the visit and before the click, because the picker's file is asked for when the
  // button is pressed.
  await page.route('**/assets/EmojiPicker*', (route) => route.fulfill({ status: 404 }))
  await page.getByRole('button', { name: 'emoji' }).click()
  // Has to listen before the click, or the load could be over first. Waiting for it makes sure
  // that the words are looked for in the new page and not in the one about to go.
  const loaded = page.waitForEvent('load')
  await page.getByRole('alert').getByRole('button', { name: 'Reload' }).click()
  await loaded
  await page.locator('.ql-editor').getByText('Listen.').waitFor()
  expect(await stored()).toContain('Listen.')
})

test('a page whose view does not arrive says so, and a reload makes it good', async () => {
  const { slug, address } = await makeProject()
  const page = await here.browser.newPage()
  await page.route('**/assets/ProjectView-*.js', (route) => route.abort())
  await page.goto(here.server.url + address)
  const reload = page.getByRole('alert').getByRole('button', { name: 'Reload' })
  await reload.waitFor()
  // The route has to go before the click, or the reload would fail like the first try.
  await page.unroute('**/assets/ProjectView-*.js')
  await reload.click()
  await page.getByRole('heading', { name: slug }).waitFor()
})

test('who was away when a project was removed is led out of it', async () => {
  const { slug, path, address } = await makeProject()
  const page = await here.visit(address)
  await page.getByRole('heading', { name: slug }).waitFor()
  // Cuts off the browser only. The admin's request doesn't pass through it, so the project is
  // deleted while the page can't hear of it.
  await page.context().setOffline(true)
  await here.admin.delete(path)
  await page.context().setOffline(false)
  await page.waitForURL('**/+class')
  await page.getByText('This project has just been deleted').waitFor()
})

test('whoever stays at work when a project moves hears what goes there, and finds it when it has moved on', async () => {
  const path = await here.makeProject()
  const story = { title: 'Farm', requested_slug: 'farm', template: 'story', $status: 'public' }
  await here.admin.post(`${path}/publications/_create`, { ...story, $admins: 'parent_contributors' })
  const page = await here.openPanes(path, [{ type: 'notes_todo' }, { type: 'publish', folder: 'farm' }])
  await page.getByRole('heading', { name: 'Farm' }).waitFor()
  const task = page.getByRole('textbox', { name: 'New task' })
  // The task is typed but not sent. It stays in its field through both moves until Enter is
  // pressed below.
  await task.fill('Rake')

  // Makes a space and moves the project there, as a copy that removes its source. The path it
  // returns is where the project lives from then on, and the next move has to start from it.
  async function move(from: string, space: string): Promise<string> {
    await here.admin.post('spaces/_create', { title: space, requested_slug: space, $status: 'public' })
    const where = { path_to_destination_type: `spaces/${space}/projects`, remove_source: true }
    return (await here.admin.post(`${from}/_copy`, where)).body.copy_folder_path
  }
  const next = await move(path, 'next')
  await page.getByText('This project has moved to another space. Just go on').waitFor()
  // Deleted under the new path, although the page was opened under the old one: the message shows
  // that the page now listens where the project went.
  await here.admin.delete(`${next}/publications/farm`)
  await page.getByText('This publication has been deleted').waitFor()

  await move(next, 'later')
  const another = { title: 'Another', requested_slug: lastSegment(path), $status: 'public' }
  // A stranger takes the address that was just left in `next`. A page that went by its address
  // alone would put the task there, while this one has to end up in `later` with it.
  await here.admin.post('spaces/next/projects/_create', another)
  await task.press('Enter')
  await page.waitForURL('**/+later/**')
  await page.getByRole('checkbox', { name: 'Rake' }).waitFor()
})

test('a project closes and opens again before the eyes of those who may not see it, or may again', async () => {
  const { slug, path, address } = await makeProject()
  const ben = await signUp(here.server.url, 'ben')
  const [outsider, friend] = [await here.visit(address), await here.visit(address, ben)]
  for (const page of [outsider, friend]) await page.getByRole('heading', { name: slug }).waitFor()

  await here.admin.patch(path, { $status: 'private' })
  for (const page of [outsider, friend]) await page.getByText('This project is private').waitFor()
  // Ben's right and the new title come in one change. Seeing the title proves that his page has
  // read the project again, while the outsider, who is not signed in, must go on seeing the
  // notice.
  await here.admin.patch(path, { title: `Secrets of ${slug}`, $contributors: ['authors/ben'] })
  await friend.getByRole('heading', { name: 'Secrets' }).waitFor()
  await outsider.getByText('This project is private').waitFor()

  await here.admin.patch(path, { $status: 'draft' })
  await outsider.getByRole('heading', { name: 'Secrets' }).waitFor()
  // A further change after the reopening shows that both pages are not just let in again but keep
  // following the project.
  await here.admin.patch(path, { title: `Open day of ${slug}` })
  for (const page of [outsider, friend]) await page.getByRole('heading', { name: 'Open day' }).waitFor()
})

test('all projects are those of now: new spaces bring theirs, and removed ones take theirs along', async () => {
  const home = await here.visit('/')
  await home.getByText('All projects').click()
  // A locator looks nothing up until it is used, so it can be made before the project exists and
  // serve for its coming and its going.
  const link = home.getByRole('main').getByRole('link', { name: 'Kites' })
  await here.admin.post('spaces/_create', { title: 'Club', requested_slug: 'club', $status: 'public' })
  const kites = { title: 'Kites', requested_slug: 'kites', $status: 'draft' }
  await here.admin.post('spaces/club/projects/_create', kites)
  await link.waitFor()

  const project = await here.visit('/+club/kites')
  await project.getByRole('heading', { name: 'Kites' }).waitFor()
  // Only the space is deleted. The project inside goes with it, so the page showing the project is
  // led home and the list on the other page loses its link.
  await here.admin.delete('spaces/club')
  await project.waitForURL(`${here.server.url}/`)
  await project.getByText('This space has been removed').waitFor()
  await link.waitFor({ state: 'detached' })
})

test('who may contribute no more sees the project as visitors do; what was typed is kept by the others', async () => {
  const ana = await signUp(here.server.url, 'ana')
  const { path } = await makeProject({ $contributors: ['authors/ana'] })
  const { body } = await here.admin.upload(`${path}/_upload`, 'text.txt', '<p>Once</p>')
  const media = body.uploaded_meta.$path.split('/').pop()
  const address = addressOf(path, { type: 'collect', focus: media })
  const [page, mine] = [await here.visit(address, ana), await here.visit(address, here.admin)]
  for (const each of [page, mine]) {
    await each.getByRole('dialog').getByRole('button', { name: 'Edit' }).last().click()
    await each.locator('.ql-editor:focus').waitFor()
  }
  await page.keyboard.type(' upon a time')
  // The words have to reach the second editor before Ana's right ends. From then on it is that
  // page, still allowed to write, that can store them.
  await mine.locator('.ql-editor').getByText('upon a time').waitFor()
  await here.admin.patch(path, { $contributors: [] })
  await page.getByRole('heading', { name: 'Publications' }).waitFor()
  // `count()` doesn't wait, so the heading of the visitors' view is awaited first. With no file
  // input left, nothing can be uploaded.
  expect(await page.locator('input[type=file]').count()).toBe(0)
  await expect
    .poll(async () => (await here.admin.get(body.uploaded_meta.$path)).body.$content)
    .toContain('upon a time')
})

test('work areas share the width, whichever were open before', async () => {
  const page = await here.openPanes(await here.makeProject(), [{ type: 'collect' }, { type: 'make' }])
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await press('Close – Make')
  await press('Add – Publish')
  // Reads the widths written in the style and not measured ones, so the result doesn't depend on
  // the size of the window.
  const shares = () =>
    page.locator('.splitpanes__pane').evaluateAll((panes) => panes.map(({ style }) => style.width))
  await expect.poll(shares).toEqual(['50%', '50%'])
})

test('a login that ends in one window ends in all, which offer it again and lose no word', async () => {
  const eve = await signUp(here.server.url, 'eve')
  const { address, stored } = await makePage('<p>Soup</p>', ['authors/eve'])
  const page = await here.visit(address, eve)
  // A page of the same context shares its cookies and local storage, and so Eve's login.
  const other = await page.context().newPage()
  await other.goto(here.server.url)
  await page.getByRole('button', { name: 'Edit' }).last().click()
  await page.locator('.ql-editor:focus').waitFor()

  // The menu is opened before the typing goes on, so that a single click lies between the last
  // word and the logout.
  await other.getByRole('banner').getByRole('button', { name: 'eve' }).click()
  await other.getByRole('button', { name: 'log out' }).waitFor()
  await page.keyboard.type(' of the day')
  await other.getByRole('button', { name: 'log out' }).click()
  const dialog = page.getByRole('dialog', { name: 'You are no longer logged in' })
  await dialog.getByLabel('Password', { exact: true }).fill('secret')
  const loaded = page.waitForEvent('load')
  await dialog.getByRole('button', { name: 'login' }).click()
  await loaded
  await page.locator('.ql-editor').getByText('Soup of the day').waitFor()
  expect(await stored()).toContain('of the day')
})

/** Somebody who has typed a word a moment ago. */
async function typeAs(wish: string) {
  // The name is handed back because `logOut` finds the menu in the banner by it.
  const name = fresh(wish)
  const writer = await signUp(here.server.url, name)
  const { address, stored } = await makePage('<p>Soup</p>', [writer.credentials.token_path!])
  const page = await here.visit(address, writer)
  await page.getByRole('button', { name: 'Edit' }).last().click()
  await page.locator('.ql-editor:focus').waitFor()
  // Returns right after the last key without waiting for a save, so that a logout can overtake the
  // words.
  await page.keyboard.type('Hot ')
  return { name, page, stored }
}

async function logOut(page: Page, name: string) {
  await page.getByRole('banner').getByTitle(name).click()
  await page.getByRole('button', { name: 'log out' }).click()
}

test('what was typed a moment before its writer logs out is stored', async () => {
  const { name, page, stored } = await typeAs('uma')
  await logOut(page, name)
  await expect.poll(stored).toContain('Hot')
})

test('whoever loads the page is nobody while the last words of a logout still wait for the line', async () => {
  const { name, page, stored } = await typeAs('kim')
  let goOn = () => {}
  // A promise runs its function at once, so `goOn` is the real `resolve` before anything can call
  // it.
  const line_is_back = new Promise<void>((resolve) => (goOn = resolve))
  const waits = page.waitForRequest((request) => request.method() === 'PATCH')
  // Holds every request to the pages until `goOn()`. The PATCH is then sent but not yet answered
  // while the test looks at the token.
  await page.route('**/_api2/pages/**', (route) => line_is_back.then(() => route.continue()))
  await logOut(page, name)
  await waits
  // The token has to be gone from the browser while the words are still held. Once let through,
  // they must be accepted all the same.
  await expect.poll(() => page.evaluate(() => localStorage.getItem('tokenpath'))).toBeNull()
  goOn()
  await expect.poll(stored).toContain('Hot')
})

test('whoever logs out while the server can’t hear it leaves nothing private on the page', async () => {
  const name = fresh('ivo')
  const ivo = await signUp(here.server.url, name)
  const { address } = await makeProject({ $status: 'private', $admins: [ivo.credentials.token_path!] })
  const page = await here.visit(address, ivo)
  // The server never hears of the logout, so the page has to put the private project away by
  // itself.
  await page.route('**/_logout', (route) => route.abort())
  await logOut(page, name)
  await page.getByText('This project is private').waitFor()
})

test('a project that moves takes along whoever has it open, and whoever comes by an old link', async () => {
  const { slug, path, address } = await makeProject()
  await here.admin.post('spaces/_create', { title: 'Next year', requested_slug: 'next', $status: 'public' })
  const page = await here.visit(address)
  await page.getByRole('heading', { name: slug }).waitFor()
  await here.admin.post(`${path}/_copy`, {
    remove_source: true,
    path_to_destination_type: 'spaces/next/projects',
    new_meta: { title: `Once more ${slug}` },
  })
  // The first page was open during the move, the second comes by the old address afterwards. The
  // new title shows that both have the moved project before them.
  for (const each of [page, await here.visit(address)]) {
    await each.waitForURL(`**/+next/${slug}*`)
    await each.getByRole('heading', { name: 'Once more' }).waitFor()
  }
})
