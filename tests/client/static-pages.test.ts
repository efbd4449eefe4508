/*
 * Checks pages that are opened by plain address on an instance with a general password: a public
 * publication, a book, an embedded page and the preview used for captures. `beforeAll` builds the
 * space, project and story as `first`, then sets the password, and from there on the tests change
 * things through `admin`, which carries it. The pages get no password. What they send is observed
 * by listening to requests, by answering routes or by letting the loaded document report it.
 */
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { login, visitor, type Visitor } from '../support/api.ts'
import { makeBook } from '../support/books.ts'
import { openBrowser } from '../support/browser.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

const project = 'spaces/atelier/projects/robots'
const publication = `${project}/publications/story`

let browser: Browser
let server: TestServer
let admin: Visitor

beforeAll(async () => {
  browser = await openBrowser()
  server = await startTestServer()
  const first = await login(server.url)
  // The slug is also the title, which is why a test below can wait for a document title that
  // starts with "story". Parents have to be made before what lies in them.
  const make = (type: string, requested_slug: string) =>
    first.post(`${type}/_create`, { title: requested_slug, requested_slug, $status: 'public' })
  await make('spaces', 'atelier')
  await make('spaces/atelier/projects', 'robots')
  await make(`${project}/publications`, 'story')
  await first.patch('', { general_password: 'sesame' })
  // The same account as `first`, now with the password that the line before has made necessary.
  admin = visitor(server.url, { ...first.credentials, general_password: 'sesame' })
})
afterAll(async () => {
  await browser.close()
  await server.stop()
})

test('a publication opens without the instance password once it is public', async () => {
  await admin.patch(publication, { $public: false })
  const page = await browser.newPage()
  const sockets: string[] = []
  // The listener is set before the first visit, so the list covers both the refused page and the
  // public one.
  page.on('request', (request) => request.url().includes('socket.io') && sockets.push(request.url()))
  const address = `${server.url}/+atelier/robots/publications/story`
  await page.goto(address)
  await page.getByText('This content is not public').waitFor()
  await admin.patch(publication, { $public: true })
  await page.reload()
  await page.waitForFunction(`document.title.startsWith('story')`)
  expect(sockets).toEqual([])
})

test('the sheet of a book tells nobody its address, nor the key with which the server prints it', async () => {
  const book = `${project}/publications/book`
  const fields = { title: 'Hens', requested_slug: 'book', template: 'edition', $public: true }
  await admin.post(`${project}/publications/_create`, fields)
  const { body: text } = await admin.upload(`${book}/_upload`, 'text.md', 'Hens', {
    content_type: 'markdown',
  })
  // The parts are linked by name from the inside out: the chapter points to the text, then the
  // book's `sections_list` points to the chapter. Hence each needs the answer to the one before.
  const { body: chapter } = await admin.post(`${book}/_upload`, {
    section_title: 'One',
    main_text_meta: text.meta_filename,
  })
  await admin.patch(book, { sections_list: [{ meta_filename: chapter.meta_filename }] })
  // The first rule asks the browser to send the full address as referrer, the second leaves it to
  // the page. Both must end up telling the same.
  const sheet = `h1 { background: url("https://example.org/a.png" referrer-policy(unsafe-url)) }
    p { background: url("https://example.org/b.png") }`
  await admin.upload(`${book}/_upload`, 'sheet.txt', sheet, { is_css_styles: true })
  const page = await browser.newPage()
  const told: (string | null)[] = []
  await page.route('https://example.org/**', async (route) => {
    told.push(await route.request().headerValue('referer'))
    await route.abort()
  })
  await page.goto(
    `${server.url}/+atelier/robots/publications/book?view_mode=book&style=first&superadmintoken=secret`,
  )
  await expect.poll(() => told).toContain(`${server.url}/`)
  // One distinct value, together with the poll above, means that the requests so far told the
  // origin and not the path or the token in the query.
  expect(new Set(told).size).toBe(1)
})

test('a page that somebody has uploaded learns no address by which a private book opens', async () => {
  // The page writes down the referrer it was given, so the test can read it as text inside the
  // frame.
  const game = '<p>From <script>document.write(document.referrer)</script>'
  await admin.upload(`${project}/_upload`, 'game.html', game)
  const text = `(embed: ${server.url}/${project}/game.html)`
  const chapter = { section_type: 'text', section_title: 'Play', text } as const
  const { folder, path } = await makeBook(admin, project, [chapter])
  await admin.patch(path, { $public: true })
  const page = await browser.newPage()
  await page.goto(`${server.url}/+atelier/robots/publications/${folder}?view_mode=web`)
  await page.getByRole('button', { name: 'Play' }).click()
  expect(await page.frameLocator('iframe').locator('p').innerText()).toBe(`From ${server.url}/`)
})

test('a captured document says when it is drawn, and comes from nowhere else', async () => {
  const maker = await browser.newPage()
  await maker.setContent('<h1>Plan</h1>')
  const pdf = Buffer.from(await maker.pdf())
  const { body } = await admin.upload(`${project}/_upload`, 'Plan 100 % fini.pdf', pdf)

  const page = await browser.newPage()
  // The script runs before the page's own on each load, so `heard` starts empty for both captures
  // and can't miss the first event.
  await page.addInitScript(
    `window.heard = []; addEventListener('READY_FOR_EXPORT', ({ detail }) => heard.push(detail.ready))`,
  )
  const isDrawn = () => page.waitForFunction(`String(heard) === 'false,true'`)
  const capture = (path: string) =>
    page.goto(`${server.url}/_previewmedia?previewing_for=node&path_to_media=${encodeURIComponent(path)}`)

  await capture(`/${project}/${body.uploaded_meta.$media_filename}`)
  await isDrawn()
  const frame = page.locator('iframe')
  expect(await frame.getAttribute('src')).toMatch(`${server.url}/${project}/`)

  // Like a path on the server this begins with a slash, but a browser reads it as another host.
  // The page must still report that it is drawn, just without a frame.
  await capture('//example.org/a.pdf')
  await isDrawn()
  expect(await frame.count()).toBe(0)
})
