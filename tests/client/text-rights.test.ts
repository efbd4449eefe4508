import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { login, visitor, type Visitor } from '../support/api.ts'
import { openBrowser, visit } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let browser: Browser
let server: TestServer
let admin: Visitor
let page: Page
let text: string

const space = 'spaces/farm'
const project = `${space}/projects/hens`

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser.close())

/** A project in which everybody may write, and a visitor who writes the note of a task without a pause. */
beforeEach(async () => {
  server = await startTestServer()
  admin = await login(server.url)
  const open = { $contributors: 'everyone', $status: 'public' }
  await admin.post('spaces/_create', { title: 'Farm', requested_slug: 'farm', ...open })
  await admin.post(`${space}/projects/_create`, { title: 'Hens', requested_slug: 'hens', ...open })
  await admin.post(`${project}/notes_todo/_create`, {
    title: 'Tasks',
    requested_slug: 'tasks',
    $admins: 'parent_contributors',
    $status: 'public',
  })
  const list = `${project}/notes_todo/tasks`
  const { body } = await admin.upload(`${list}/_upload`, 'feed.txt', '<p>Feed</p>', {
    title: 'Feed',
    state: 'todo',
  })
  text = body.uploaded_meta.$path
  const panes = encodeURIComponent(JSON.stringify([{ type: 'notes_todo', size: 100 }]))
  page = await visit(browser, `${server.url}/+farm/hens?projectpanes=${panes}`)
  await page.getByRole('article').getByRole('button', { name: 'Open' }).click()
  await page.getByRole('article').getByRole('button', { name: 'Edit' }).last().click()
  await page.locator('.ql-editor:focus').waitFor()
})
afterEach(async () => {
  await page.context().close()
  await server.stop()
})

const eventually = <Value>(read: () => Value) => expect.poll(read)

/** Types until a change of rights has long arrived; answers with the words that stood there before it. */
async function typeThrough(change: () => Promise<{ status: number }>) {
  await page.keyboard.type(' the hens and the goat and the old', { delay: 50 })
  expect((await change()).status).toBe(200)
  for (const word of [' grey', ' donkey', ' too']) await page.keyboard.type(word, { delay: 50 })
  return 'Feed the hens and the goat and the old'
}
const stored = async (who = admin) => String((await who.get(text)).body.$content).replace(/<[^>]*>/g, '')

test.each([
  [
    'an account becomes necessary',
    '',
    { require_signup_to_contribute: true },
    'Writing here takes an account',
  ],
  ['nobody may contribute any more', project, { $contributors: [] }, 'Writing here takes an account'],
])('words written until %s are stored', async (_what, path, change, told) => {
  const words = await typeThrough(() => admin.patch(path, change))
  await eventually(stored).toContain(words)
  await page.getByText(told).waitFor()
  expect(await page.getByText('connection to the server was lost').count()).toBe(0)
  const last = await stored()
  await page.keyboard.type('x')
  await wait(3000)
  expect(await stored()).toBe(last)
})

test('words written until a password is asked for are stored, and the page goes on behind the question', async () => {
  const words = await typeThrough(() => admin.patch('', { general_password: 'sesame' }))
  const insider = visitor(server.url, { ...admin.credentials, general_password: 'sesame' })
  await eventually(() => stored(insider)).toContain(words)
  await page.getByRole('dialog').getByRole('textbox').fill('sesame')
  await page.getByRole('dialog').getByRole('button', { name: 'Access' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await eventually(() => page.locator('.ql-editor').innerText()).toContain(words)
  await page.locator('.ql-editor').click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' Done.')
  await eventually(() => stored(insider)).toContain('Done.')
  expect(await stored(insider)).toContain(words)
})
