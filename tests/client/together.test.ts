/*
 * Drives real browser pages of several visitors against one running server, and checks that what
 * one of them does reaches the others. The accounts and the space for moved projects are made once
 * and shared, while each test makes a project of its own, so that its chats and lists don't mix
 * with those of another. The admin's requests prepare the ground, move projects and play the
 * distant sender; the pages do what is under test. Changes reach a page some time after the
 * request that caused them, so the checks mostly wait for a text or poll a value, and read once
 * only after such a wait.
 */
import { beforeAll, expect, test } from 'vitest'
import type { ContentPath } from '../../common/records.ts'
import { lastSegment } from '../../common/paths.ts'
import { signUp, type Visitor } from '../support/api.ts'
import { addressOf, useClass } from '../support/class.ts'

const here = useClass()
let people: Visitor[]

beforeAll(async () => {
  // Runs once for all the tests below, so they share this setting, the two accounts and the space
  // at spaces/archive, which is where two of them move their project.
  await here.admin.patch('', { enable_chats: true })
  people = [await signUp(here.server.url, 'mia'), await signUp(here.server.url, 'ben')]
  await here.admin.post('spaces/_create', { title: 'Archive', requested_slug: 'archive', $status: 'public' })
})

/** Two windows on one pane of a project. */
async function openForBoth(project: ContentPath, type: string) {
  const address = addressOf(project, { type })
  // Both pages load at the same time, but Promise.all keeps the order of `people`: the first page
  // is mia's and the second ben's, whichever is ready first.
  const [mia, ben] = await Promise.all(people.map((person) => here.visit(address, person)))
  return [mia!, ben!] as const
}

test('two people talk, and what one of them mends is mended for both', async () => {
  const project = await here.makeProject()
  const title = lastSegment(project)
  // The slug repeats the last segment of the project's path, so the topic is as distinct as its
  // project. Both people are named as its admins.
  const topic = { title, requested_slug: title, $status: 'public', $admins: ['authors/mia', 'authors/ben'] }
  await here.admin.post('chats/_create', { ...topic, linked_project_path: project })
  const pages = await openForBoth(project, 'chats')
  for (const page of pages) await page.getByRole('article').getByRole('button', { name: title }).click()
  // Each message must be seen on both pages, the sender's own included, before the next person
  // writes. So message 0 is mia's and message 1 is ben's, which the edit below relies on.
  for (const [turn, page] of pages.entries()) {
    await page.locator('._messageInput [contenteditable]').fill(`message ${turn}`)
    await page.keyboard.press('Enter')
    for (const reader of pages) await reader.getByRole('article').getByText(`message ${turn}`).waitFor()
  }

  const [mia, ben] = pages
  const own = mia.getByRole('article').filter({ hasText: 'message 0' })
  await own.hover()
  await own.getByRole('button', { name: 'Edit' }).click()
  const dialog = mia.getByRole('dialog', { name: 'Edit this message' })
  await dialog.locator('[contenteditable]').fill('better')
  await dialog.getByRole('button', { name: 'Save' }).click()
  await ben.getByRole('article').getByText('better').waitFor()
  // The count after this is read once and not tried again, so the dialog has to be gone before it.
  await dialog.waitFor({ state: 'detached' })
  expect(await mia.getByRole('dialog').count()).toBe(0)

  await mia.route('**/_upload', (route) => route.abort())
  await mia.locator('._messageInput [contenteditable]').fill('I paint')
  await mia.keyboard.press('Enter')
  await mia.getByText('It is still in the field').waitFor()
  await mia.unroute('**/_upload')
  await mia.keyboard.type(' the map')
  await mia.keyboard.press('Enter')
  await ben.getByRole('article').getByText('I paint the map').waitFor()

  // A draft has to outlive the closing of its chat, so ben goes back to the list and opens the
  // same topic again.
  await ben.locator('._messageInput [contenteditable]').fill('not yet sent')
  await ben.locator('._openedChat ._back').click()
  await ben.getByRole('article').getByRole('button', { name: title }).click()
  await ben.locator('._messageInput').getByText('not yet sent').waitFor()
})

test('a topic that somebody begins while its project moves is found there, with the others', async () => {
  const project = await here.makeProject()
  const hens = { title: 'Hens', requested_slug: 'hens', $status: 'public', linked_project_path: project }
  await here.admin.post('chats/_create', hens)
  const page = await here.visit(addressOf(project, { type: 'chats' }), people[0])
  const topics = page.locator('._chatsPane')
  await topics.getByText('Hens').waitFor()
  await topics.getByRole('button', { name: 'Create' }).click()
  const dialog = page.getByRole('dialog')
  // The title is filled in before the project moves, so the dialog still stems from the old
  // address when it is sent. The new topic must nevertheless turn up beside Hens in the archive.
  await dialog.getByRole('textbox').first().fill('Cows')
  const move = { path_to_destination_type: 'spaces/archive/projects', remove_source: true }
  await here.admin.post(`${project}/_copy`, move)
  await page.getByText('This project has moved to another space. Just go on').waitFor()
  await topics.getByText('Hens').waitFor()
  await dialog.getByRole('button', { name: 'Create' }).click()
  await page.waitForURL('**/+archive/**')
  for (const title of ['Hens', 'Cows']) await topics.getByText(title).waitFor()
})

test('whoever goes to the end of a talk sees what comes on the way', async () => {
  const project = await here.makeProject()
  // a second try has a talk of its own
  const title = `lively ${lastSegment(project)}`
  const topic = { title, requested_slug: 'lively', $status: 'public', $admins: 'everyone' }
  // The requested slug is the same on a second try and may then be taken, so the messages go to
  // the slug that the server answers with.
  const { body } = await here.admin.post('chats/_create', { ...topic, linked_project_path: project })
  const say = (words: string) =>
    here.admin.upload(`chats/${body.new_folder_slug}/_upload`, 'message.txt', words)
  // One message is awaited before the next is sent, which keeps their order and makes message 19
  // the last one.
  for (let count = 0; count < 20; count++) await say(`message ${count}`)
  const reader = await here.visit(addressOf(project, { type: 'chats' }), people[0])
  await reader.getByRole('article').getByRole('button', { name: title }).click()
  await reader.getByText('message 19').waitFor()
  const area = reader.locator('._chatMessages ._area')
  // The wheel turns whatever lies under the mouse, so the pointer must be over the list first. The
  // negative distance scrolls up, away from the end.
  await area.hover()
  await reader.mouse.wheel(0, -800)
  await reader.locator('._chatMessages ._toEnd').click()
  // These five are sent right after the click, while the list may still be scrolling. An end that
  // was measured at the click would be too high up by then.
  for (let count = 20; count < 25; count++) await say(`message ${count}`)
  await reader.getByText('message 24').waitFor()
  // The height that still lies below the visible part: a list 2000 high, 500 of it visible and
  // scrolled to 1500, gives 0. The limit of 2 leaves room for fractions of a pixel.
  const hidden = () => area.evaluate((list) => list.scrollHeight - list.scrollTop - list.clientHeight)
  await expect.poll(hidden).toBeLessThan(2)
})

test('a list that two people fill stays whole, and goes on where its project moves', async () => {
  const project = await here.makeProject()
  const pages = await openForBoth(project, 'notes_todo')
  // Gives `my seeds`, `your seeds`, `my water` and so on. Even places go to the first page and odd
  // ones to the second, so the two fill one list at the same time with three tasks each.
  const tasks = ['seeds', 'water', 'spade'].flatMap((name) => [`my ${name}`, `your ${name}`])
  for (const page of pages) await page.getByPlaceholder('Title').waitFor()
  await Promise.all(
    pages.map(async (page, person) => {
      for (const task of tasks.filter((_task, place) => place % 2 === person)) {
        await page.getByPlaceholder('Title').fill(task)
        await page.keyboard.press('Enter')
      }
    }),
  )
  for (const page of pages)
    for (const task of tasks) await page.getByRole('checkbox', { name: task }).waitFor()

  const [mia, ben] = pages
  // a finger is on its way when the page goes along
  const task = `document.querySelector('[aria-label="my water"]')`
  // The page evaluates this again and again from before the move on, so the click comes as soon as
  // the address and the checkbox are both there. Until then the value is false or undefined.
  // dispatchEvent returns true for this event, which can't be cancelled, so there is just one
  // click and the box isn't unticked by a second.
  const ticked = mia.waitForFunction(
    `location.pathname.startsWith('/+archive/') && ${task}?.dispatchEvent(new MouseEvent('click'))`,
  )
  await here.admin.post(`${project}/_copy`, {
    path_to_destination_type: 'spaces/archive/projects',
    remove_source: true,
  })
  await ticked
  await ben.waitForURL('**/+archive/**')
  await expect.poll(() => ben.getByRole('checkbox', { name: 'my water' }).isChecked()).toBe(true)
  // Six boxes and no more: a move that doubled or dropped a task would change the number.
  expect(await ben.getByRole('article').getByRole('checkbox').count()).toBe(tasks.length)
})

test('a topic opens as quickly after somebody has sent it messages as long as books', async () => {
  const project = await here.makeProject()
  const title = lastSegment(project)
  const topic = { title, requested_slug: title, $status: 'public', linked_project_path: project }
  await here.admin.post('chats/_create', topic)
  // The first message has 40,000 letters and the second 30,000 without its tags, 70,000 together.
  // The page may show less than 20,000 of them, so it can't have put both in whole.
  for (const message of ['ant ', '<p>bee</p>'])
    await here.admin.upload(`chats/${title}/_upload`, 'message.txt', message.repeat(10_000))
  const page = await here.openPanes(project, [{ type: 'chats' }])
  await page.getByRole('article').getByRole('button', { name: title }).click()
  const messages = page.locator('._chatMessage ._words')
  await messages.filter({ hasText: 'bee' }).waitFor()
  expect((await messages.allTextContents()).join('').length).toBeLessThan(20_000)
})
