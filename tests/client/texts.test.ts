import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { lastSegment } from '../../common/paths.ts'
import { login, signUp, type Visitor } from '../support/api.ts'
import { openBrowser, visit } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'
import { layWire } from '../support/wire.ts'

let browser: Browser
let server: TestServer
let admin: Visitor
let ana: Visitor
let text: string
let pages: Page[]

beforeAll(async () => {
  browser = await openBrowser()
  server = await startTestServer()
  admin = await login(server.url)
  ana = await signUp(server.url, 'ana')
})
afterAll(async () => {
  await browser.close()
  await server.stop()
})

/** Each test has a page of its own with one text in it. */
let count = 0
let place: string
beforeEach(async () => {
  place = `story-${++count}`
  const $admins = ['authors/admin', 'authors/ana']
  await admin.post('pages/_create', { title: place, requested_slug: place, $status: 'public', $admins })
  const { body } = await admin.upload(`pages/${place}/_upload`, 'text.txt', '<p>The sea.</p>')
  text = body.uploaded_meta.$path
  pages = []
  return async () => {
    for (const page of pages) await page.context().close()
  }
})

const eventually = <Value>(read: () => Value) => expect.poll(read)
const words = (page: Page) => page.locator('.ql-editor')
const textOn = (page: Page) => words(page).innerText()
const stored = async () => String((await admin.get(text)).body.$content).replace(/<[^>]*>/g, '')

async function open(who?: Visitor, url = server.url) {
  const page = await visit(browser, `${url}/p/${place}`, who)
  pages.push(page)
  await words(page).waitFor()
  return page
}

/** Opens the text for editing, with the cursor at its end. */
async function edit(who = admin, url = server.url) {
  const page = await open(who, url)
  await page.getByRole('button', { name: 'Edit' }).last().click()
  await page.getByRole('toolbar').waitFor()
  await page.locator('.ql-editor:focus').waitFor()
  return page
}

test('what others save while the editor is still loading stays', async () => {
  const page = await open(admin)
  const loading = Promise.withResolvers<void>()
  await page.route('**/session-*.js', async (route) => {
    await loading.promise
    await route.continue()
  })
  await page.getByRole('button', { name: 'Edit' }).last().click()
  await admin.patch(text, { $content: '<p>The sea is wide.</p>' })
  await page.getByText('The sea is wide.').waitFor()
  loading.resolve()
  await page.locator('.ql-editor:focus').waitFor()
  expect(await textOn(page)).toContain('The sea is wide.')
})

test('people who write at one place keep their words, and take back only their own', async () => {
  const [one, other] = [await edit(), await edit(ana)]
  const reader = await open()
  await Promise.all([
    one.keyboard.type(' It is deep.', { delay: 20 }),
    other.keyboard.type(' It is cold.', { delay: 20 }),
  ])
  await eventually(() => textOn(one)).toHaveLength(32)
  await eventually(() => textOn(other)).toBe(await textOn(one))
  expect(await textOn(one)).toContain('It is deep.')
  expect(await textOn(one)).toContain('It is cold.')
  await eventually(() => textOn(reader)).toBe(await textOn(one))

  for (let n = 0; n < 5; n++) await one.keyboard.press('Control+z')
  await eventually(() => textOn(other)).toBe('The sea. It is cold.')
  await one.getByRole('button', { name: 'Save' }).click()
  await eventually(stored).toBe('The sea. It is cold.')
})

test('a restart in the middle of a word loses and doubles nothing', async () => {
  const [one, other] = [await edit(), await edit(ana)]
  await one.keyboard.type(' It is de')
  await eventually(() => textOn(other)).toBe('The sea. It is de')
  const { port } = new URL(server.url)
  await server.stop({ keep: true, signal: 'SIGKILL' })
  await one.keyboard.type('ep')
  await other.keyboard.press('Control+Home')
  await other.keyboard.type('Look! ')
  server = await startTestServer({ folder: server.folder, settings: { desired_port: Number(port) } })
  await one.keyboard.type(' and wide.')
  for (const page of [one, other])
    await eventually(() => textOn(page)).toBe('Look! The sea. It is deep and wide.')
  await eventually(stored).toBe('Look! The sea. It is deep and wide.')
})

test('everybody types on while the Wi-Fi is away, and while the server starts again', async () => {
  const wire = await layWire(server.url)
  const [one, other] = [await edit(ana, wire.url), await edit(admin, wire.url)]
  await other.keyboard.press('Control+Home')
  const count = { one: 0, other: 0 }
  const typed = { one: '', other: '' }
  let is_over = false
  const write = async (page: Page, name: 'one' | 'other') => {
    while (!is_over) {
      const word = `${name}${count[name]++} `
      typed[name] += word
      await page.keyboard.type(word, { delay: 15 })
    }
  }
  const writing = [write(one, 'one'), write(other, 'other')]
  const whole = () => `${typed.other}The sea.${typed.one}`
  await wait(3000)
  wire.cut()
  await wait(12_000)
  wire.mend()
  await wait(4000)
  const { port } = new URL(server.url)
  await server.stop({ keep: true, signal: 'SIGKILL' })
  await wait(1000)
  server = await startTestServer({ folder: server.folder, settings: { desired_port: Number(port) } })
  await wait(6000)
  is_over = true
  await Promise.all(writing)
  for (const page of [one, other])
    await eventually(async () => (await textOn(page)).trim()).toBe(whole().trim())
  await eventually(async () => (await stored()).trim()).toBe(whole().trim())
  wire.remove()
})

test('a table of a web page is pasted cell by cell, and can be removed again', async () => {
  const page = await edit()
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const rows = '<tr><th>Name</th><th>Age</th></tr><tr><td><p>Ana</p><p>B.</p></td><td>9</td></tr>'
  const html = `new Blob(['<table>${rows}</table>'], { type: 'text/html' })`
  await page.evaluate(`navigator.clipboard.write([new ClipboardItem({ 'text/html': ${html} })])`)
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+v')
  await eventually(() => page.locator('.ql-editor td').allInnerTexts()).toEqual([
    'Name',
    'Age',
    'Ana B.',
    '9',
  ])
  expect(await page.locator('.ql-editor tr').count()).toBe(2)
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Backspace')
  await page.keyboard.type('No table')
  await eventually(async () => (await admin.get(text)).body.$content).toBe('<p>No table</p>')
})

test('a tab that closes right after a word saves it', async () => {
  const page = await edit()
  await page.keyboard.type(' The end.')
  await page.close({ runBeforeUnload: true })
  await eventually(stored).toBe('The sea. The end.')
})

test('who was away for long brings back their own words alone', async () => {
  const wire = await layWire(server.url)
  const sleeper = await edit(ana, wire.url)
  // What is stored becomes known in two ways; here the one that the editor asks for is the slower one.
  await sleeper.route(`**/${encodeURI(text)}*`, async (route) => {
    const answer = await route.fetch()
    await wait(1500)
    await route.fulfill({ response: answer })
  })
  await sleeper.keyboard.type(' It is deep.')
  await eventually(stored).toBe('The sea. It is deep.')
  wire.cut()
  await sleeper.keyboard.type(' And wide.')

  const page = await edit()
  await page.keyboard.press('Control+a')
  await page.keyboard.type('A new story. It is long.')
  await page.getByRole('button', { name: 'Save' }).click()
  await eventually(stored).toBe('A new story. It is long.')
  await wait(7000) // until the server has forgotten the text of before
  wire.mend()
  await eventually(stored).toContain(' And wide.')
  expect((await stored()).replace(' And wide.', '')).toBe('A new story. It is long.')
  wire.remove()
})

test('a text that is removed while somebody writes it stays away, and the bin has the last word', async () => {
  const page = await edit()
  await page.keyboard.type(' Gone')
  await admin.delete(text)
  await page.getByText('This text was removed').waitFor()
  await wait(2500)
  expect((await admin.get(text)).status).not.toBe(200)
  expect(await page.getByText("couldn't be saved").count()).toBe(0)
  await admin.post(`pages/${place}/_bin/${lastSegment(text)}/_restore`)
  expect(await stored()).toBe('The sea. Gone')
})

test('while a friend writes, one can use a menu, and restore a version without wiping out their words', async () => {
  const [page, friend] = [await edit(), await edit(ana)]
  await page.keyboard.type(' It is deep.')
  await eventually(stored).toContain('It is deep.')
  const history = page.getByRole('button', { name: 'History' }).last()
  await history.focus()
  await friend.keyboard.type(' Whales')
  await eventually(() => textOn(page)).toContain('Whales')
  expect(await history.evaluate((button) => button.matches(':focus'))).toBe(true)

  await history.click()
  const dialog = page.getByRole('dialog').last()
  await dialog.getByRole('combobox').selectOption({ index: 1 })
  await friend.keyboard.type(' sing.')
  await eventually(() => words(page).first().innerText()).toContain('sing.')
  await dialog.getByRole('button', { name: 'Restore this version' }).click()
  await eventually(stored).toBe('The sea.')
  const versions = (await admin.get(text)).body.$archives as { content: string }[]
  expect(versions.at(-1)!.content).toContain('Whales sing.')
})

test.each(['farm', 'farm-without-a-line'])('words typed while a project moves go along: %s', async (slug) => {
  const project = `projects/${slug}`
  const wire = await layWire(server.url)
  for (const space of ['here', 'there'])
    await admin.post('spaces/_create', { title: space, requested_slug: space, $status: 'public' })
  async function create() {
    const fields = { title: slug, requested_slug: slug, $status: 'draft' }
    await admin.post('spaces/here/projects/_create', fields)
    await admin.post(`spaces/here/${project}/notes_todo/_create`, { title: 'Tasks', requested_slug: 'tasks' })
  }
  await create()
  const task = `${project}/notes_todo/tasks/feed.txt.meta.txt`
  const list = `spaces/here/${project}/notes_todo/tasks`
  await admin.upload(`${list}/_upload`, 'feed.txt', '<p>The hens</p>', { title: 'Feed', state: 'todo' })
  const panes = encodeURIComponent(JSON.stringify([{ type: 'notes_todo', size: 100 }]))
  const page = await visit(browser, `${wire.url}/+here/${slug}?projectpanes=${panes}`, admin)
  pages.push(page)
  await page.getByRole('article').getByRole('button', { name: 'Open' }).click()
  await page.getByRole('article').getByRole('button', { name: 'Edit' }).last().click()
  await page.locator('.ql-editor:focus').waitFor()
  await page.keyboard.type(' and the')
  if (slug !== 'farm') wire.cut()
  await page.keyboard.type(' goat')

  const where = { path_to_destination_type: 'spaces/there/projects' }
  await admin.post(`spaces/here/${project}/_copy`, { ...where, remove_source: true })
  // this year's project takes the address
  await create()
  wire.mend()
  await page.getByText('This project has moved to another space. Go on writing').waitFor()
  await page.keyboard.type(' eat')
  await eventually(async () => (await admin.get(`spaces/there/${task}`)).body.$content).toContain(
    'and the goat eat',
  )
  expect(page.url()).toContain('+here')
  await page.getByRole('checkbox', { name: 'Feed' }).click()
  await eventually(async () => (await admin.get(`spaces/there/${task}`)).body.state).toBe('done')
  await page.waitForURL(`**/+there/${slug}*`)
  wire.remove()
})

test('who may not write any longer is told so, and readers find no way to write', async () => {
  const reader = await open()
  expect(await reader.getByRole('button', { name: 'Edit' }).count()).toBe(0)
  const page = await edit(ana)
  await admin.patch(`pages/${place}`, { $admins: ['authors/admin'] })
  await page.getByRole('toolbar').waitFor({ state: 'detached' })
  await page.keyboard.type('x')
  await wait(2500)
  expect(await stored()).toBe('The sea.')
})

test('people who end at once on lines of different speed lose nothing', async () => {
  const [slow, fast] = [await edit(), await edit(ana)]
  await slow.route('**/*', async (route) => {
    if (route.request().method() === 'PATCH') await wait(1500)
    await route.continue()
  })
  await slow.keyboard.type(' It is deep.')
  await eventually(() => textOn(fast)).toBe('The sea. It is deep.')
  const sent = slow.waitForRequest((request) => request.method() === 'PATCH')
  await slow.getByRole('button', { name: 'Save' }).click()
  await sent
  await fast.keyboard.press('Control+End')
  await fast.keyboard.type(' And wide.')
  await fast.getByRole('button', { name: 'Save' }).click()
  await eventually(stored).toBe('The sea. It is deep. And wide.')
  await wait(2500)
  expect(await stored()).toBe('The sea. It is deep. And wide.')
})

test('who opens an old text writes on in the newest', async () => {
  const late = await visit(browser, 'about:blank', ana)
  pages.push(late)
  await late.routeWebSocket(/socket\.io/, () => {})
  await late.route(/socket\.io/, (route) => route.abort())
  await late.goto(`${server.url}/p/${place}`)
  await words(late).waitFor()
  await admin.patch(text, { $content: '<p>The sea. It is deep.</p>' })
  expect(await textOn(late)).toBe('The sea.')
  await late.getByRole('button', { name: 'Edit' }).last().click()
  await late.locator('.ql-editor:focus').waitFor()
  await late.keyboard.type(' And wide.')
  await eventually(stored).toBe('The sea. It is deep. And wide.')
})

test('words that were written and ended without a connection join those of who still writes', async () => {
  const wire = await layWire(server.url)
  const [away, page] = [await edit(ana, wire.url), await edit()]
  wire.cut()
  await away.keyboard.type(' It is deep.')
  await away.getByRole('button', { name: 'Save' }).click()
  await away.getByRole('toolbar').waitFor({ state: 'detached' })
  wire.mend()
  await eventually(stored).toBe('The sea. It is deep.')
  await page.keyboard.type(' And wide.')
  await eventually(stored).toContain('And wide.')
  expect(await stored()).toContain('It is deep.')
  wire.remove()
})

test('words that could not be saved are there when their writer goes on', async () => {
  const wire = await layWire(server.url)
  const [away] = [await edit(ana, wire.url), await edit()]
  wire.cut()
  await away.keyboard.type(' It is deep.')
  await away.getByRole('button', { name: 'Save' }).click()
  await away.getByRole('toolbar').waitFor({ state: 'detached' })
  wire.mend()
  await away.getByRole('button', { name: 'Edit' }).last().click()
  await away.locator('.ql-editor:focus').waitFor()
  expect(await textOn(away)).toBe('The sea. It is deep.')
  await eventually(stored).toBe('The sea. It is deep.')
  wire.remove()
})

test('a text covers nothing but its own place, whatever its markup wants, for readers and for writers', async () => {
  const cover = '<a href="https://x.example" style="position: fixed; inset: 0; z-index: 9999">Log in</a>'
  const dialog = '<div class="_baseModal"><p>Password</p></div>'
  const card = `<figure class="ql-mediacard" data-type="text" data-meta_filename="a.meta.txt"><blockquote>${cover}${dialog}</blockquote></figure>`
  await admin.patch(text, { $content: `<p>The sea.</p>${cover}${dialog}${card}` })
  const covered = (page: Page) =>
    page.evaluate(`[5, innerWidth - 5].some((x) =>
      [5, innerHeight - 5].some((y) => document.elementFromPoint(x, y)?.closest('.ql-editor')))`)
  expect(await covered(await open())).toBe(false)
  expect(await covered(await edit())).toBe(false)
})
