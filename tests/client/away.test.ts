import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { lastSegment } from '../../common/paths.ts'
import type { ContentPath, Fields } from '../../common/records.ts'
import { fresh, signUp, type Visitor } from '../support/api.ts'
import { addressOf, useClass } from '../support/class.ts'
import { addTask, beginToWrite, writeNote } from '../support/text.ts'

/** Devices without a line while their project moves or goes. */
const here = useClass()

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

async function moveToNextYear(project: ContentPath, fields: Fields = {}) {
  await here.admin.post('spaces/_create', { title: 'Next year', requested_slug: 'next', $status: 'public' })
  const move = { path_to_destination_type: 'spaces/next/projects', remove_source: true }
  const { body } = await here.admin.post(`${project}/_copy`, { ...move, ...fields })
  return body.copy_folder_path as ContentPath
}

/** An animation with one picture on the server, and three more that wait on a tablet. */
async function takePicturesOffline(who?: Visitor) {
  const $admins = who ? [who.credentials.token_path!] : 'everyone'
  const project = await here.makeProject({ $admins })
  const camera = addressOf(project, { type: 'capture', mode: 'stopmotion' })
  const page = await here.visit(camera, who, { viewport: { width: 1100, height: 800 } })
  await press(page, 'Take a photo')
  await page.locator('._pictureTile:not(.is--waiting)').waitFor()
  await page.context().setOffline(true)
  for (let count = 1; count <= 3; count++) {
    await press(page, 'Take a photo')
    await expect.poll(() => page.locator('._pictureTile').count()).toBe(count + 1)
  }
  return { project, page }
}

const listed = async (project: ContentPath) =>
  (await here.admin.get(`${project}/stopmotions/untitled`)).body.images_list?.length

test('pictures that were taken without a line follow their project, and spare the one that took its place', async () => {
  const { project, page } = await takePicturesOffline()
  const moved = await moveToNextYear(project)
  const title = lastSegment(project)
  await here.admin.post('spaces/class/projects/_create', {
    title,
    requested_slug: title,
    $status: 'public',
    $admins: 'everyone',
  })
  await here.admin.post(`${project}/stopmotions/_create`, { $admins: 'parent_contributors' })
  await page.context().setOffline(false)
  await page.waitForURL('**/+next/**')
  await expect.poll(() => listed(moved)).toBe(4)
  expect(await page.getByRole('alert').count()).toBe(0)
  expect(await listed(project)).toBeUndefined()
})

test('pictures whose animation was removed meanwhile are kept, and get a new one', async () => {
  const { project, page } = await takePicturesOffline()
  await here.admin.delete(`${project}/stopmotions/untitled`)
  await page.context().setOffline(false)
  await page.getByRole('button', { name: 'Put them here' }).waitFor()
  await press(page, 'Put them here')
  await expect.poll(() => listed(project)).toBe(3)
})

/** In the dialog that is open. */
async function logIn(page: Page, name: string, password = 'secret') {
  await page.getByLabel('Name or nickname').fill(name)
  await page.getByRole('dialog').getByRole('button', { name }).click()
  await page.getByLabel('Password', { exact: true }).fill(password)
  await page.keyboard.press('Enter')
  await page.getByRole('banner').getByTitle(name).waitFor()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
}

async function logOut(page: Page, name: string) {
  await page.getByRole('banner').getByTitle(name).click()
  await press(page, 'log out')
}

test('whoever logs out waits until the line has taken their pictures', async () => {
  const name = fresh('mia')
  const { page, project } = await takePicturesOffline(await signUp(here.server.url, name))
  const isLoadedAgain = page.waitForEvent('load')
  await logOut(page, name)
  await page.getByText('Please leave this page open').waitFor()
  await page.context().setOffline(false)
  await isLoadedAgain
  expect(await listed(project)).toBe(4)
})

test('pictures that a full server refuses outlast a logout, and are sent once somebody may', async () => {
  const name = fresh('lea')
  const { page, project } = await takePicturesOffline(await signUp(here.server.url, name))
  const full = { status: 500, json: { code: 'ENOSPC' } }
  await page.route('**/_upload', (route) => route.fulfill(full))
  await page.context().setOffline(false)
  await logOut(page, name)
  const enter = page.getByRole('banner').getByRole('button', { name: 'Login' })
  await enter.waitFor()
  await page.unroute('**/_upload')
  await enter.click()
  await logIn(page, name)
  await expect.poll(() => listed(project)).toBe(4)
})

test('pictures whose maker’s login ended wait for them, though somebody else logs in before', async () => {
  const [name, other] = [fresh('ida'), fresh('noa')]
  const ida = await signUp(here.server.url, name)
  await signUp(here.server.url, other)
  const { page, project } = await takePicturesOffline(ida)
  await here.admin.patch(ida.credentials.token_path!, { $password: 'better' })
  await page.context().setOffline(false)
  await page.getByRole('dialog', { name: 'You are no longer logged in' }).getByText('Back').click()
  await logIn(page, other)
  await logOut(page, other)
  await page.getByRole('banner').getByRole('button', { name: 'Login' }).click()
  await logIn(page, name, 'better')
  await expect.poll(() => listed(project)).toBe(4)
  const { $files } = (await here.admin.get(`${project}/stopmotions/untitled`)).body
  const authors = ($files as Fields[]).map(({ $authors }) => $authors)
  expect(authors).toEqual(Array(4).fill([ida.credentials.token_path]))
})

test('who logs in beside a photo that awaits its decision gets an editor of their own, also for refused words', async () => {
  const [name, other] = [fresh('ada'), fresh('tom')]
  const ada = await signUp(here.server.url, name)
  await signUp(here.server.url, other)
  const project = await here.makeProject()
  const note = await addTask(here, project)
  const panes = [{ type: 'capture', mode: 'photo' }, { type: 'notes_todo' }]
  const page = await here.visit(addressOf(project, ...panes), ada, { viewport: { width: 1100, height: 800 } })
  await press(page, 'Take a photo')
  await page.getByRole('button', { name: 'Save', exact: true }).waitFor()
  await page.getByRole('article').getByRole('button', { name: 'Open' }).click()
  await beginToWrite(page)
  const full = { status: 500, json: { code: 'ENOSPC' } }
  await page.route(`**/${lastSegment(note)}`, (route) => route.fulfill(full))
  await page.keyboard.type(' Ada.')
  await logOut(page, name)
  await page.getByRole('banner').getByRole('button', { name: 'Login' }).click()
  await page.unroute(`**/${lastSegment(note)}`)
  const friend = await writeNote(here, project)
  const bens = ` ${'B'.repeat(80)}en.`
  await Promise.all([logIn(page, other), friend.keyboard.type(bens, { delay: 100 })])
  await beginToWrite(page)
  const toms = ` Tom${' writes on'.repeat(10)}.`
  await Promise.all([page.keyboard.type(toms, { delay: 50 }), friend.context().close()])
  await expect
    .poll(async () => (await here.admin.get(note)).body.$content)
    .toBe(`<p>The sea. Ada.${bens}${toms}</p>`)
})

test('whoever logs in keeps the caption that they began as a visitor', async () => {
  const name = fresh('eva')
  await signUp(here.server.url, name)
  const project = await here.makeProject()
  const story = `${project}/publications/story`
  const fields = { title: 'Story', requested_slug: 'story', template: 'story_with_sections' }
  await here.admin.post(`${project}/publications/_create`, { ...fields, $admins: 'everyone' })
  const add = async (fields: Fields) => (await here.admin.post(`${story}/_upload`, fields)).body.meta_filename
  const module = await add({ module_type: 'mosaic', caption: '<p>The sea</p>' })
  const chapter = await add({ section_title: 'One', modules_list: [module] })
  await here.admin.patch(story, { sections_list: [{ meta_filename: chapter }] })
  const page = await here.openPanes(project, [{ type: 'publish', folder: 'story' }])
  await page.locator('._publicationModule').getByRole('button', { name: 'Edit' }).first().click()
  await beginToWrite(page)
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' is deep.')
  await page.getByRole('banner').getByRole('button', { name: 'Login' }).click()
  await logIn(page, name)
  await expect
    .poll(async () => (await here.admin.get(`${story}/${module}`)).body.caption)
    .toBe('<p>The sea is deep.</p>')
})

test.each([
  ['without a line', (page: Page, is_away: boolean) => page.context().setOffline(is_away)],
  [
    'while a proxy finds no server',
    (page: Page, is_away: boolean) =>
      is_away
        ? page.route('**/_api2/**', (route) => route.fulfill({ status: 502, body: 'Bad Gateway' }))
        : page.unrouteAll(),
  ],
])('an animation begins %s, and what is saved meanwhile waits in a corner', async (_when, setAway) => {
  const project = await here.makeProject()
  const page = await here.openPanes(project, [{ type: 'capture', mode: 'photo' }])
  await page.locator('._livePicture').waitFor()
  await setAway(page, true)
  for (const count of ['1 capture is', '2 captures are']) {
    await press(page, 'Take a photo')
    await press(page, 'Save')
    await page.getByText(`${count} sent once the connection is back`).waitFor()
  }
  await page.getByRole('radio', { name: 'stopmotion' }).check()
  for (let count = 1; count <= 2; count++) {
    await press(page, 'Take a photo')
    await expect.poll(() => page.locator('._pictureTile').count()).toBe(count)
  }
  await setAway(page, false)
  const animations = async () => (await here.admin.get(`${project}/stopmotions`)).body as Fields[]
  await expect
    .poll(async () => (await animations()).map(({ images_list }) => images_list))
    .toMatchObject([[{}, {}]])
  await expect.poll(async () => (await here.admin.get(project)).body.$files.length).toBe(2)
  await expect.poll(() => page.locator('._pictureTile:not(.is--waiting)').count()).toBe(2)
  expect(await page.getByRole('alert').count()).toBe(0)
})

test('a film goes on while its project moves, and is kept there', async () => {
  const project = await here.makeProject()
  const page = await here.openPanes(project, [{ type: 'capture', mode: 'video' }])
  await press(page, 'Record video')
  await page.getByText('1 sec').waitFor()
  const moved = await moveToNextYear(project)
  await page.getByText('This project has moved to another space. Just go on').waitFor()
  await page.getByText('3 sec').waitFor()
  expect(page.url()).toContain('+class')
  await press(page, 'Stop recording')
  await page.waitForURL('**/+next/**')
  await press(page, 'Save')
  const files = async () => (await here.admin.get(moved)).body.$files as Fields[]
  await expect.poll(async () => (await files()).map(({ $type }) => $type)).toEqual(['video'])
})

test('whoever was away with something open when its project was removed is led out, and told once', async () => {
  const things = {
    publications: { type: 'publish', folder: 'x' },
    makes: { type: 'make', make: 'x' },
    stopmotions: { type: 'capture', mode: 'stopmotion', stopmotion: 'x' },
  }
  const projects: ContentPath[] = []
  const pages: Page[] = []
  for (const [type, pane] of Object.entries(things)) {
    const project = await here.makeProject()
    const fields = { title: 'x', requested_slug: 'x', template: 'story', type: 'qr_code' }
    await here.admin.post(`${project}/${type}/_create`, { ...fields, $admins: 'parent_contributors' })
    const page = await here.openPanes(project, [pane])
    await page.getByRole('heading', { name: lastSegment(project) }).waitFor()
    await page.waitForTimeout(1000)
    await page.context().setOffline(true)
    projects.push(project)
    pages.push(page)
  }
  for (const project of projects) await here.admin.delete(project)
  for (const page of pages) {
    await page.context().setOffline(false)
    await page.getByText('This project has just been deleted').waitFor()
    expect(await page.locator('._toast').count()).toBe(1)
    await page.waitForURL(`${here.server.url}/+class`)
    await page.getByRole('heading', { name: 'Class' }).waitFor()
  }
})

test('the first Back on a project leads back, also for visitors', async () => {
  const project = await here.makeProject({ $admins: [] })
  const page = await here.visit('/+class')
  await page
    .getByRole('main')
    .getByRole('link', { name: lastSegment(project), exact: true })
    .click()
  await page.waitForURL('**projectpanes**')
  await page.goBack()
  await page.getByRole('heading', { name: 'Class' }).waitFor()
  expect(page.url()).toBe(`${here.server.url}/+class`)

  const own = await here.visit('/+class', here.admin)
  await own
    .getByRole('main')
    .getByRole('link', { name: lastSegment(project), exact: true })
    .click()
  await own.getByRole('button', { name: 'Collect', exact: true }).click()
  await own.waitForURL('**projectpanes**')
  await own.goBack()
  await own.getByText('Choose a pane to start!').waitFor()
})

test('nobody reads “deleted” of a project that moved to where they may not see it', async () => {
  await here.admin.post('spaces/_create', { title: 'Own', requested_slug: 'own', $status: 'private' })
  const project = await here.makeProject()
  const page = await here.visit(`/+class/${lastSegment(project)}`)
  await page.getByRole('heading', { name: lastSegment(project) }).waitFor()
  await page.context().setOffline(true)
  const move = { path_to_destination_type: 'spaces/own/projects', remove_source: true }
  await here.admin.post(`${project}/_copy`, { ...move, new_meta: { $admins: [], $status: 'private' } })
  await page.context().setOffline(false)
  await page.getByText('This project has moved to a place that isn’t open to you').waitFor()
  await page.waitForURL(`${here.server.url}/+class`)
})
