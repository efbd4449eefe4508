/*
 * Opens the main screens of the app one by one in a single page and has axe-core look for barriers
 * to people who read with other means. The list `screens` drives this: an address, a step to take
 * if the address alone does not lead there, and a text that tells when the screen is drawn. Two
 * more tests check that buttons can be reached on a tablet and that the built style sheets hold no
 * costly selectors.
 */
import { readdir, readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { createURLFromPath } from '../../common/paths.ts'
import { makeBook } from '../support/books.ts'
import { addressOf, useClass } from '../support/class.ts'

const here = useClass()
/** One for all screens: whoever comes for the first time waits much longer. */
let page: Page
/**
 * A project that the test server already has, with its pictures and the story that some of the
 * screens show. The book is added to it below.
 */
const project = 'spaces/espace-de-test/projects/le-ciel-par-la-fenetre'
beforeAll(async () => {
  // Has to come before the first visit, so that the page starts with these parts switched on; the
  // chats are among the screens.
  await here.admin.patch('', { enable_chats: true, enable_events: true })
  // An area without medias, so that its screen offers the 'Add text' that is waited for.
  const area = { id: 'A', column_start: 1, column_end: 4, row_start: 1, row_end: 3 }
  await makeBook(here.admin, project, [
    { section_title: 'Clouds', text: '## They are grey\n\n- on Monday\n\n(image: ../lundi.jpg.meta.txt)' },
    { section_title: 'The week', section_type: 'grid', grid_areas: [area] },
  ])
  page = await here.visit('/', here.admin)
})

const sample = createURLFromPath(project)
/**
 * The address of the project with one pane open. `withPane('publish', { folder: 'book' })`, for
 * instance, opens the book within the pane of publications.
 */
const withPane = (type: string, opened: object = {}) => addressOf(project, { type, ...opened })

/** Every room adds its main screens: where they are, and a text that stands there once all is drawn. */
const screens: { screen: string; address: string; text: string; open?: (page: Page) => Promise<unknown> }[] =
  [
    { screen: 'the home page', address: '/', text: 'Espace de test' },
    { screen: 'a space', address: '/+espace-de-test', text: 'Le ciel par la fenêtre' },
    { screen: 'a project', address: sample, text: 'Choose a pane to start!' },
    { screen: 'the pictures of a project', address: withPane('collect'), text: 'Add text' },
    { screen: 'what can be made of medias', address: withPane('make'), text: 'Video assembly' },
    {
      screen: 'a media',
      address: withPane('collect', { focus: 'lundi.jpg.meta.txt' }),
      text: 'Credit/reference',
    },
    { screen: 'the publications of a project', address: withPane('publish'), text: 'Cinq jours de ciel' },
    {
      screen: 'a story',
      address: withPane('publish', { folder: 'cinq-jours-de-ciel' }),
      text: 'Chaque matin à dix heures',
    },
    { screen: 'a book', address: withPane('publish', { folder: 'book' }), text: 'Graphic styles' },
    {
      screen: 'a chapter of a book',
      address: withPane('publish', { folder: 'book' }),
      text: 'Column count',
      // The chapter is opened by the button inside its heading. The title comes from the book made
      // in `beforeAll`, so the two must change together.
      open: (page) => page.getByRole('heading', { name: 'Clouds' }).getByRole('button').click(),
    },
    {
      screen: 'a page divided into areas',
      address: withPane('publish', { folder: 'book' }),
      text: 'Add text',
      open: (page) => page.getByRole('heading', { name: 'The week' }).getByRole('button').click(),
    },
    {
      screen: 'a book in pages',
      address: withPane('publish', { folder: 'book', view_mode: 'book' }),
      text: 'p. 2',
    },
    {
      screen: 'the styles of a book',
      address: withPane('publish', { folder: 'book', edit_graphics: true }),
      text: 'Show source HTML',
    },
    {
      screen: 'a book for its readers',
      address: `${sample}/publications/book`,
      text: 'They are grey',
      // Readers have another view, where the chapter is itself a button instead of a heading that
      // holds one.
      open: (page) => page.getByRole('button', { name: 'Clouds' }).click(),
    },
    { screen: 'the camera', address: withPane('capture'), text: 'Photo' },
    { screen: 'the tasks of a project', address: withPane('notes_todo'), text: 'New task' },
    { screen: 'the chats of a project', address: withPane('chats'), text: 'List of topics' },
    {
      screen: 'the settings',
      address: '/',
      text: 'Name of',
      open: (page) => page.getByRole('button', { name: 'Settings' }).click(),
    },
    {
      screen: 'the pictures of a project on a map',
      address: withPane('collect'),
      text: 'OpenStreetMap',
      // Exact, since otherwise a button with 'map' anywhere in its name would match too.
      open: (page) => page.getByRole('button', { name: 'Map', exact: true }).click(),
    },
    {
      screen: 'a dialog',
      address: '/+espace-de-test',
      text: 'Create and open',
      open: (page) => page.getByRole('button', { name: 'Create' }).click(),
    },
    { screen: 'everything that screens are built from', address: '/_ui', text: 'Files and bins' },
  ]

test.each(screens)('$screen can be read by everybody, whatever they read with', async (screen) => {
  // Loads anew for each screen, so nothing that was opened on the screen before stays in the way.
  await page.goto(here.server.url + screen.address)
  await screen.open?.(page)
  // Looking earlier would judge a half-empty page and find little to complain about. The text may
  // stand in several places, and the first is enough.
  await page.getByText(screen.text).first().waitFor()
  // What still fades in is as pale as letters that nobody can read.
  await page.addStyleTag({ content: '* { transition: none !important }' })
  // Brings running animations to their end. Endless ones are left alone, because `finish()` throws
  // when there is no end to go to.
  await page.evaluate(`for (const animation of document.getAnimations())
    if (animation.effect.getComputedTiming().endTime < Infinity) animation.finish()`)
  // The import above brings only types. The script itself is taken from the installed package and
  // put into the page.
  await page.addScriptTag({ path: createRequire(import.meta.url).resolve('axe-core') })
  const { violations } = await page.evaluate<AxeResults>('axe.run()')
  // Turned into lines with the rule and the elements concerned, so that a failure shows at once
  // what to look for.
  expect(violations.map(({ help, nodes }) => `${help}: ${nodes.map(({ html }) => html).join(' ')}`)).toEqual(
    [],
  )
})

test('tablets have room for the buttons of all work areas', async () => {
  const viewport = { width: 768, height: 1024 }
  const tablet = await here.visit(withPane('publish'), here.admin, { viewport, hasTouch: true })
  // With `trial`, Playwright checks that the button is visible and not covered, but does not press
  // it. A button pushed out of reach on a screen 768 pixels wide makes it fail.
  for (const name of ['Close – Publish', 'Todo', 'Add – Discussions'])
    await tablet.getByRole('button', { name, exact: true }).click({ trial: true })
})

test('no style sheet, also of a library, has browsers search below every element: long texts would stop the page', async () => {
  // Reads the built client, so a build has to exist before this test runs.
  const folder = new URL('../../dist/client/assets/', import.meta.url)
  const sheets = (await readdir(folder)).filter((name) => name.endsWith('.css'))
  // Without any sheet the loop below would check nothing and still pass.
  expect(sheets).not.toEqual([])
  // Finds `:has(` with nothing or only a star before it, as in `div > :has(` or `*:has(`. A
  // selector such as `p:has(` is allowed, since it concerns only certain elements.
  for (const sheet of sheets)
    expect(await readFile(new URL(sheet, folder), 'utf8')).not.toMatch(/(^|[{},;>+~\s])\*?:has\(/)
})
