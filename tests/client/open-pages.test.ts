import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { login, signUp, type Visitor } from '../support/api.ts'
import { openBrowser, visit as openPage } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

/** Pages that stay open while something changes elsewhere. */
let browser: Browser
let server: TestServer
let admin: Visitor

beforeAll(async () => {
  browser = await openBrowser()
  server = await startTestServer()
  admin = await login(server.url)
  await admin.post('spaces/_create', { title: 'Class', requested_slug: 'class', $status: 'public' })
})
afterAll(async () => {
  await browser.close()
  await server.stop()
})

let count = 0
/** A project that everybody may see, and the people named may change. */
async function makeProject(fields: object = {}) {
  const slug = `project-${++count}`
  const project = { title: slug, requested_slug: slug, $status: 'draft', ...fields }
  await admin.post('spaces/class/projects/_create', project)
  return { slug, path: `spaces/class/projects/${slug}`, address: `/+class/${slug}` }
}

const visit = (path: string, who?: Visitor) => openPage(browser, server.url + path, who)

test('a part that an updated server no longer has is made good by a reload, which keeps what was typed', async () => {
  await admin.post('pages/_create', { title: 'Rules', requested_slug: 'rules', $status: 'public' })
  const { body } = await admin.upload('pages/rules/_upload', 'text.txt', '<p>Be kind.</p>')
  const page = await visit('/p/rules', admin)
  await page.getByRole('button', { name: 'Edit' }).last().click()
  await page.locator('.ql-editor:focus').waitFor()
  await page.keyboard.type(' Listen.')

  await page.route('**/assets/EmojiPicker*', (route) => route.fulfill({ status: 404 }))
  await page.getByRole('button', { name: 'emoji' }).click()
  await page.getByRole('alert').getByRole('button', { name: 'Reload' }).click()
  await page.waitForEvent('load')
  await page.locator('.ql-editor').getByText('Listen.').waitFor()
  expect((await admin.get(body.uploaded_meta.$path)).body.$content).toContain('Listen.')
})

test('who was away when a project was removed is led out of it', async () => {
  const { slug, path, address } = await makeProject()
  const page = await visit(address)
  await page.getByRole('heading', { name: slug }).waitFor()
  await page.context().setOffline(true)
  await admin.delete(path)
  await page.context().setOffline(false)
  await page.waitForURL('**/+class')
  await page.getByText('This project has just been deleted').waitFor()
})

test('a project closes and opens again before the eyes of those who may not see it, or may again', async () => {
  const { slug, path, address } = await makeProject()
  const ben = await signUp(server.url, 'ben')
  const [outsider, friend] = [await visit(address), await visit(address, ben)]
  for (const page of [outsider, friend]) await page.getByRole('heading', { name: slug }).waitFor()

  await admin.patch(path, { $status: 'private' })
  for (const page of [outsider, friend]) await page.getByText('This project is private').waitFor()
  await admin.patch(path, { title: 'Secrets', $contributors: ['authors/ben'] })
  await friend.getByRole('heading', { name: 'Secrets' }).waitFor()
  await outsider.getByText('This project is private').waitFor()

  await admin.patch(path, { $status: 'draft' })
  await outsider.getByRole('heading', { name: 'Secrets' }).waitFor()
  await admin.patch(path, { title: 'Open day' })
  for (const page of [outsider, friend]) await page.getByRole('heading', { name: 'Open day' }).waitFor()
})

test('all projects are those of now: new spaces bring theirs, and removed ones take theirs along', async () => {
  const home = await visit('/')
  await home.getByText('All projects').click()
  const link = home.getByRole('main').getByRole('link', { name: 'Kites' })
  await admin.post('spaces/_create', { title: 'Club', requested_slug: 'club', $status: 'public' })
  const kites = { title: 'Kites', requested_slug: 'kites', $status: 'draft' }
  await admin.post('spaces/club/projects/_create', kites)
  await link.waitFor()

  const project = await visit('/+club/kites')
  await project.getByRole('heading', { name: 'Kites' }).waitFor()
  await admin.delete('spaces/club')
  await project.waitForURL(`${server.url}/`)
  await project.getByText('This space has been removed').waitFor()
  await link.waitFor({ state: 'detached' })
})

test('who may contribute no more sees the project as visitors do; what was typed is kept by the others', async () => {
  const ana = await signUp(server.url, 'ana')
  const { path, address } = await makeProject({ $contributors: ['authors/ana'] })
  const { body } = await admin.upload(`${path}/_upload`, 'text.txt', '<p>Once</p>')
  const media = body.uploaded_meta.$path.split('/').pop()
  const panes = encodeURIComponent(JSON.stringify([{ type: 'collect', size: 100, focus: media }]))
  const [page, mine] = [
    await visit(`${address}?projectpanes=${panes}`, ana),
    await visit(`${address}?projectpanes=${panes}`, admin),
  ]
  for (const each of [page, mine]) {
    await each.getByRole('dialog').getByRole('button', { name: 'Edit' }).last().click()
    await each.locator('.ql-editor:focus').waitFor()
  }
  await page.keyboard.type(' upon a time')
  await mine.locator('.ql-editor').getByText('upon a time').waitFor()
  await admin.patch(path, { $contributors: [] })
  await page.getByRole('heading', { name: 'Publications' }).waitFor()
  expect(await page.locator('input[type=file]').count()).toBe(0)
  await expect
    .poll(async () => (await admin.get(body.uploaded_meta.$path)).body.$content)
    .toContain('upon a time')
})

test('a login that ends in one window ends in all, which offer it again and lose no word', async () => {
  const eve = await signUp(server.url, 'eve')
  await admin.post('pages/_create', {
    title: 'Menu',
    requested_slug: 'menu',
    $status: 'public',
    $admins: ['authors/eve'],
  })
  const { body } = await admin.upload('pages/menu/_upload', 'text.txt', '<p>Soup</p>')
  const page = await visit('/p/menu', eve)
  const other = await page.context().newPage()
  await other.goto(server.url)
  await page.getByRole('button', { name: 'Edit' }).last().click()
  await page.locator('.ql-editor:focus').waitFor()

  await other.getByRole('banner').getByRole('button', { name: 'eve' }).click()
  await other.getByRole('button', { name: 'log out' }).waitFor()
  await page.keyboard.type(' of the day')
  await other.getByRole('button', { name: 'log out' }).click()
  const dialog = page.getByRole('dialog', { name: 'You are no longer logged in' })
  await dialog.getByLabel('Password', { exact: true }).fill('secret')
  await dialog.getByRole('button', { name: 'login' }).click()
  await page.waitForEvent('load')
  await page.locator('.ql-editor').getByText('Soup of the day').waitFor()
  expect((await admin.get(body.uploaded_meta.$path)).body.$content).toContain('of the day')
})

test('a project that moves takes along whoever has it open', async () => {
  const { slug, path, address } = await makeProject()
  await admin.post('spaces/_create', { title: 'Next year', requested_slug: 'next', $status: 'public' })
  const page = await visit(address)
  await page.getByRole('heading', { name: slug }).waitFor()
  await admin.post(`${path}/_copy`, {
    remove_source: true,
    path_to_destination_type: 'spaces/next/projects',
    new_meta: { title: 'Once more' },
  })
  await page.waitForURL(`**/+next/${slug}*`)
  await page.getByRole('heading', { name: 'Once more' }).waitFor()
})
