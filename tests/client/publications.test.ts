/*
 * Works with publications in real browser pages: makes, deletes, exports, moves and publishes
 * them, often with a second page or a held-back request to bring about an awkward moment. Most
 * tests start from `makeStory`, whose two pictures have the same file name but different colours.
 * `colours` reads them back from the screen, which tells whether the right file is shown after an
 * export or a move.
 */
import { rm } from 'node:fs/promises'
import path from 'node:path'
import type { Page, Route } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { useClass } from '../support/class.ts'
import { unpackPage } from '../support/exports.ts'

const here = useClass()

/**
 * Flat pictures, so that red and blue can still be told apart after compression and scaling.
 */
const photo = (background: string) =>
  sharp({ create: { width: 300, height: 200, channels: 3, background } })
    .jpeg()
    .toBuffer()

/** A story whose first chapter shows the project's `image.jpg` and one of its own. */
async function makeStory() {
  const { admin } = here
  const project = await here.makeProject()
  const path = `${project}/publications/hens`
  await admin.post(`${project}/publications/_create`, {
    ...{ title: 'Hens', requested_slug: 'hens', template: 'story_with_sections', $status: 'public' },
    $admins: 'parent_contributors',
  })
  // Both files are called `image.jpg`, one in the project and one in the publication. The module
  // names the first by `meta_filename_in_project` and the second by `meta_filename`, so the right
  // order is red, then blue, and a mix-up of the two places changes it.
  await admin.upload(`${project}/_upload`, 'image.jpg', await photo('red'))
  await admin.upload(`${path}/_upload`, 'image.jpg', await photo('blue'))
  const add = async (fields: object) => (await admin.post(`${path}/_upload`, fields)).body.meta_filename
  const module = await add({
    module_type: 'mosaic',
    source_medias: [
      { meta_filename_in_project: 'image.jpg.meta.txt' },
      { meta_filename: 'image.jpg.meta.txt' },
    ],
  })
  // Module, chapters and list of chapters are made in this order, since each needs the names of
  // those before. Summer stays empty and serves as a second chapter to go to.
  const spring = await add({ section_title: 'Spring', modules_list: [module] })
  const summer = await add({ section_title: 'Summer' })
  await admin.patch(path, { sections_list: [{ meta_filename: spring }, { meta_filename: summer }] })
  return project
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/** Of the publication; its project has some, too. */
const options = (page: Page) => page.locator('._publicationTopbar').getByRole('button', { name: 'Options' })

/** The colours of the pictures as a page shows them, in their order. */
async function colours(page: Page) {
  const found = []
  for (const picture of await page.locator('._mediaContent img').all()) {
    // A screenshot taken before the picture is decoded could show an empty frame.
    await picture.evaluate('picture => picture.decode()')
    // Compares red with blue instead of asking for exact values, which JPEG shifts a little.
    const { dominant } = await sharp(await picture.screenshot()).stats()
    found.push(dominant.r > dominant.b ? 'red' : 'blue')
  }
  return found
}

test('a new publication opens at once, stands in the list of others, and closes for them when it is removed', async () => {
  const garden = await here.makeProject()
  const [ana, ben] = await Promise.all([here.openPublications(garden), here.openPublications(garden)])
  await button(ana, 'Create a publication').click()
  await ana.getByLabel('Title').fill('  Our hens ')
  await ana.getByRole('button', { name: 'Story' }).click()
  await ana.getByRole('heading', { name: 'Our hens' }).waitFor()

  // Ben's page was opened before the publication existed and is not loaded again, so the button
  // has to appear by itself.
  await button(ben, 'Our hens').click()
  await ben.getByRole('heading', { name: 'Our hens' }).waitFor()
  await options(ana).click()
  await button(ana, 'Delete').click()
  await button(ana, 'Confirm removal').click()
  // Ben pressed nothing, yet his page must report the removal and close the publication just as
  // Ana's does.
  await Promise.all([ana, ben].map((page) => page.getByText('This publication has been deleted').waitFor()))
  await Promise.all([ana, ben].map((page) => page.getByText('No publication to show').waitFor()))
})

test('whoever makes a publication by the keys alone goes on in it, not at the top of the page', async () => {
  const page = await here.openPublications(await here.makeProject())
  await button(page, 'Create a publication').press('Enter')
  await page.getByLabel('Title').fill('Hens')
  await page.keyboard.press('Enter')
  const back = button(page, 'Back to publications')
  await back.waitFor()
  // One step by Tab shows where the focus was left. From inside the new publication it leads to
  // the button that goes back; from the top of the page it would lead elsewhere.
  await page.keyboard.press('Tab')
  // Matches only while the button is also the focused element.
  await back.and(page.locator(':focus')).waitFor()
})

test('whoever asks for the settings of a publication while its editor still loads gets them with it', async () => {
  const page = await here.openPublications(await makeStory())
  let load = () => {}
  // The function given to a promise runs at once, so `load` already is the real `resolve` when the
  // next lines use it.
  const asked = new Promise<void>((resolve) => (load = resolve))
  // Holds the script of the editor until `load()` is called. It has to be in place before the
  // click that makes the page ask for the script.
  await page.route('**/assets/StorySectionTemplate*.js', (route) => asked.then(() => route.continue()))
  await button(page, 'Hens').click()
  await page.getByRole('status', { name: 'Loading' }).waitFor()
  // Pressed while the editor is still missing; the wish has to be remembered until the script
  // arrives.
  await button(page, 'Settings').click()
  load()
  await page.getByRole('region', { name: 'Settings' }).waitFor()
})

test('an exported page shows its pictures from a disk, without any server', async () => {
  const page = await here.openPublications(await makeStory(), { folder: 'hens' })
  await button(page, 'Share').click()
  await button(page, 'Export').click()
  await page.getByText('Web page').click()
  await button(page, 'Create').click()
  const link = page.getByRole('link', { name: 'Download' })
  // The path within the download link is also the path below the content folder of the server, so
  // the archive is read straight from the disk. The link is there only once the export is done,
  // which may take up to a minute.
  const archive = path.join(
    here.server.content,
    new URL((await link.getAttribute('href', { timeout: 60_000 }))!).pathname,
  )

  const folder = await unpackPage(archive)
  const reader = await here.browser.newPage()
  const asked: string[] = []
  // Listens before the page is opened, so that the first requests are recorded as well.
  reader.on('request', (request) => asked.push(request.url()))
  await reader.goto(`file://${folder}/index.html`)
  await reader.getByRole('heading', { name: 'Spring' }).waitFor()
  expect(await colours(reader)).toEqual(['red', 'blue'])
  await reader.getByRole('button', { name: 'Summer' }).first().click()
  await reader.getByRole('heading', { name: 'Summer' }).waitFor()
  await reader.goBack()
  await reader.getByRole('heading', { name: 'Spring' }).waitFor()
  // Addresses of these three kinds need no network. What remains would be a request to some
  // server.
  expect(asked.filter((url) => !/^(file|data|blob):/.test(url))).toEqual([])
  await rm(folder, { recursive: true })
})

test('a publication that moves to another project brings the pictures that it shows there', async () => {
  const pond = await makeStory()
  const wood = await here.makeProject()
  // The new project already has an `image.jpg`, a blue one. If the story merely kept the name, it
  // would show blue twice instead of red and blue.
  await here.admin.upload(`${wood}/_upload`, 'image.jpg', await photo('blue'))
  const page = await here.openPublications(pond, { folder: 'hens' })
  await options(page).click()
  await button(page, 'Duplicate or move').click()
  await page.getByLabel('Project').selectOption(path.basename(wood))
  await page.getByLabel('Delete the original').check()
  // as a proxy does that waits for no long answer
  const cutAnswer = async (route: Route) => {
    await route.fetch()
    await route.fulfill({ status: 504, body: 'Gateway Time-out' })
  }
  await page.route('**/_copy', cutAnswer, { times: 1 })
  await button(page, 'Move').click()
  await page.getByText('No publication to show').waitFor()

  const moved = await here.openPublications(wood, { folder: 'hens' })
  await moved.getByRole('heading', { name: 'Spring' }).waitFor()
  expect(await colours(moved)).toEqual(['red', 'blue'])
  // The blue picture that was there before and the red one that came along, neither written over
  // the other.
  expect((await here.admin.get(wood)).body.$files).toHaveLength(2)
})

test('whoever reads a published story downloads the files that it offers, while its project is open to them', async () => {
  const project = await makeStory()
  // Hides the imported `path` within this test, as in `makeStory`.
  const path = `${project}/publications/hens`
  const { $files } = (await here.admin.get(path)).body
  // Chapters are among the files too; only the module has a `module_type`.
  const module = $files.find((file: { module_type?: string }) => file.module_type)
  await here.admin.patch(module.$path, { module_type: 'files' })
  await here.admin.patch(path, { $public: true })
  const address = `/+class/${project.split('/').at(-1)}/publications/hens`

  const page = await here.visit(address)
  const download = page.waitForEvent('download')
  await button(page, 'Download all').click()
  // Waits for the end of the download and gives null when it succeeded.
  expect(await (await download).failure()).toBeNull()

  await here.admin.patch(project, { $status: 'private', $admins: ['authors/admin'] })
  // Has to wait from before the reload, or the answer could pass unseen.
  const answer = page.waitForResponse((response) => response.url().includes('no_files'))
  await page.reload()
  expect((await answer).ok()).toBe(false)
  // Counting does not wait, so the story must be drawn before the missing button means anything.
  await page.getByText('image.jpg').first().waitFor()
  expect(await button(page, 'Download all').count()).toBe(0)
})
