/*
 * Checks that words being written survive changes of who may write, see or log in. Before each
 * test a new project with a task is made and a visitor without an account starts on its note; the
 * test then changes rights through the API while keys are pressed, and polls the stored text or
 * the pages until the words show up. Some of these changes apply to the whole server, so they are
 * taken back after each test, by a teacher who also sends the password.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ContentPath } from '../../common/records.ts'
import { fresh, signUp, visitor } from '../support/api.ts'
import { useClass } from '../support/class.ts'
import { addTask, textOn, words, writeNote } from '../support/text.ts'

const here = useClass()
const teacher = 'authors/admin'
let project: ContentPath
let text: ContentPath
let page: Page

/** A visitor writes the note of a task without a pause, in a project where everybody may. */
beforeEach(async () => {
  project = await here.makeProject({ $admins: [teacher], $contributors: 'everyone' })
  text = await addTask(here, project)
  page = await writeNote(here, project)
})

/** The teacher, who knows a password that somebody may have set. */
const insider = () => visitor(here.server.url, { ...here.admin.credentials, general_password: 'sesame' })
// Both settings belong to the server that the tests share; left as they are, they would shut out
// the visitor of the next test.
afterEach(() => insider().patch('', { general_password: '', require_signup_to_contribute: false }))

const eventually = <Value>(read: () => Value) => expect.poll(read)

/** Types until a change of rights has long arrived; answers with the words that stood there before it. */
async function typeThrough(change: () => Promise<{ status: number }>) {
  // The pause between keys spreads the words over time, so that the change falls into the middle
  // of the writing and not behind it.
  await page.keyboard.type(' The hens and the goat and the old', { delay: 50 })
  expect((await change()).status).toBe(200)
  // These words may come before or after the change takes hold, so they are not in the answer, and
  // callers look for it with toContain.
  for (const word of [' grey', ' donkey', ' too']) await page.keyboard.type(word, { delay: 50 })
  return 'The sea. The hens and the goat and the old'
}
/**
 * Reads as the insider, so it also works while a password is set. Tags are cut out, which leaves
 * the bare words.
 */
const stored = async () => String((await insider().get(text)).body.$content).replace(/<[^>]*>/g, '')

test.each([
  ['an account becomes necessary', () => here.admin.patch('', { require_signup_to_contribute: true })],
  ['nobody may contribute any more', () => here.admin.patch(project, { $contributors: [] })],
])('words written until %s are stored', async (_what, change) => {
  const written = await typeThrough(change)
  await eventually(stored).toContain(written)
  await page.getByText('Writing here takes an account').waitFor()
  expect(await page.getByText('connection to the server was lost').count()).toBe(0)
  // Once the notice is there, the stored text must stand still: a further letter is typed, and
  // three seconds later nothing may have changed.
  const last = await stored()
  await page.keyboard.type('x')
  await wait(3000)
  expect(await stored()).toBe(last)
})

test('friends write on together while a teacher changes again and again who else may', async () => {
  const friend = await writeNote(here, project)
  await words(friend).click()
  // The friend writes from the start of the text and the visitor at its end, so the result is
  // predictable however the two interleave.
  await friend.keyboard.press('Control+Home')
  const typed = ['A ', 'cow ', 'and ', 'a ', 'pig ', 'saw ', 'it. ']
  for (const [place, word] of typed.entries()) {
    // Zoe is added at even places and removed at odd ones, so each round is a real change. It is
    // not awaited until both have typed, so it arrives while they do.
    const change = here.admin.patch(project, { $admins: place % 2 ? [teacher] : [teacher, 'authors/zoe'] })
    await Promise.all([
      friend.keyboard.type(word, { delay: 50 }),
      page.keyboard.type(` ${place}`, { delay: 50 }),
    ])
    expect((await change).status).toBe(200)
  }
  const whole = `${typed.join('')}The sea. 0 1 2 3 4 5 6`
  for (const read of [() => textOn(friend), () => textOn(page), stored])
    await eventually(read).toContain(whole)
})

test('nobody loses their line while a teacher adds people', async () => {
  const lines: string[] = []
  // Hears of connections opened from now on; the one the page already writes over is not counted.
  page.on('websocket', (line) => lines.push(line.url()))
  for (const [place, fields] of [{ $admins: [teacher, 'authors/zoe'] }, { $status: 'invisible' }].entries()) {
    await here.admin.patch(project, fields)
    await page.keyboard.type(` ${place}`)
    await eventually(stored).toContain(` ${place}`)
  }
  // Adding an admin and hiding the project leave the connection as it was. Taking Zoe out again,
  // below, makes the page open exactly one new one.
  expect(lines).toEqual([])
  await here.admin.patch(project, { $admins: [teacher] })
  await eventually(() => lines.length).toBe(1)
})

test('who only reads along is back at once, however often a teacher throws somebody out', async () => {
  const friend = await writeNote(here, project)
  const pauses: number[] = []
  let closed = 0
  // Measures the time from the last close to the next opening. The first value may be meaningless,
  // as closed is still 0 then, but only the last three are looked at.
  friend.on('websocket', (line) => {
    pauses.push(Date.now() - closed)
    line.on('close', () => (closed = Date.now()))
  })
  for (let turn = 0; turn < 10; turn++) {
    for (const $admins of [[teacher, 'authors/zoe'], [teacher]]) await here.admin.patch(project, { $admins })
    await page.keyboard.type(` ${turn}.`)
    // Waiting for the new words proves that the friend is connected again before the next turn
    // starts.
    await eventually(() => textOn(friend)).toContain(` ${turn}.`)
  }
  // each was twice as long as the last, up to five seconds
  expect(Math.min(...pauses.slice(-3))).toBeLessThan(2000)
})

test('words written until a password is asked for are stored, and the page goes on behind the question', async () => {
  const written = await typeThrough(() => here.admin.patch('', { general_password: 'sesame' }))
  // Checked before the password is entered: what was typed up to the change must not depend on the
  // answer to the question.
  await eventually(stored).toContain(written)
  await page.getByRole('dialog').getByRole('textbox').fill('sesame')
  await page.getByRole('dialog').getByRole('button', { name: 'Access' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await eventually(() => textOn(page)).toContain(written)
  await words(page).click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' Done.')
  await eventually(stored).toContain('Done.')
  expect(await stored()).toContain(written)
})

test('whoever went on with a new password of the place also hears when their own login ends', async () => {
  const lia = await signUp(here.server.url, fresh('lia'))
  // Replaces the visitor's page by one of somebody with an account, since a login is what ends
  // here.
  page = await writeNote(here, project, lia)
  await here.admin.patch('', { general_password: 'sesame' })
  await page.getByRole('dialog').getByRole('textbox').fill('sesame')
  await page.getByRole('dialog').getByRole('button', { name: 'Access' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await words(page).click()
  await page.keyboard.type('We write on. ')
  await eventually(stored).toContain('We write on.')

  // Sent by the insider because the password is in force by now. A new password for Lia ends the
  // login her page is using.
  await insider().patch(lia.credentials.token_path!, { $password: 'another one' })
  await page.getByText('You are no longer logged in').waitFor()
})
