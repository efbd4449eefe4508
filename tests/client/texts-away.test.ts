/*
 * Checks that no word is lost, doubled or put into a strange text when writers are cut off: by a
 * broken connection, a restarted server, a sleeping page, or a project that moves or is removed.
 * Pages that must lose their connection go through a wire that a test cuts and mends, while others
 * talk to the server directly. Then the tests poll the pages and the stored text until they agree.
 * The order of steps matters throughout, as what is typed between cutting and mending is what the
 * server has not heard yet.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { lastSegment, parentPath } from '../../common/paths.ts'
import { visit } from '../support/browser.ts'
import { useClass } from '../support/class.ts'
import { addTask, beginToWrite, textOn, useText, words, writeNote } from '../support/text.ts'
import { layWire } from '../support/wire.ts'

const here = useClass()
const story = useText(here)
const { edit, stored } = story
const eventually = <Value>(read: () => Value) => expect.poll(read)

test('a restart in the middle of a word loses and doubles nothing', async () => {
  const [one, other] = [await edit(), await edit(story.ana)]
  await one.keyboard.type(' It is de')
  await eventually(() => textOn(other)).toBe('The sea. It is de')
  // Stops the server and hands back the function that starts it again, so both can type in
  // between.
  const startAgain = await here.kill()
  await one.keyboard.type('ep')
  await other.keyboard.press('Control+Home')
  await other.keyboard.type('Look! ')
  await startAgain()
  await one.keyboard.type(' and wide.')
  for (const page of [one, other])
    await eventually(() => textOn(page)).toBe('Look! The sea. It is deep and wide.')
  await eventually(stored).toBe('Look! The sea. It is deep and wide.')
})

// Two writers type without a break through a cut and a restart. Each records what it types, and at
// the end the text must be made up of exactly these records.
test('everybody types on while the Wi-Fi is away, and while the server starts again', async () => {
  const wire = await layWire(here.server.url)
  const [one, other] = [await edit(story.ana, wire.url), await edit(here.admin, wire.url)]
  // One writes at the end and the other at the start, so their words never mix and whole can
  // simply join them around the first sentence.
  await other.keyboard.press('Control+Home')
  const typed = { one: '', other: '' }
  let is_over = false
  const write = async (page: Page, name: 'one' | 'other') => {
    for (let count = 0; !is_over; count++) {
      const word = `${name}${count} `
      typed[name] += word
      await page.keyboard.type(word, { delay: 15 })
    }
  }
  // Not awaited here: both loops run beside the steps below until is_over is set.
  const writing = [write(one, 'one'), write(other, 'other')]
  const whole = () => `${typed.other}The sea.${typed.one}`
  /** Until each has read what the other had typed by now, and some more is typed. */
  const meet = async () => {
    // Copies the words as they stand now, since typed keeps growing while the pages are polled.
    const { one: ones, other: others } = { ...typed }
    await eventually(() => textOn(one)).toContain(others)
    await eventually(() => textOn(other)).toContain(ones)
    await eventually(() => typed.one.length).toBeGreaterThan(ones.length + 30)
  }
  await meet()
  wire.cut()
  await eventually(wire.vain).toBeGreaterThan(25)
  wire.mend()
  await meet()
  const startAgain = await here.kill()
  await startAgain()
  await meet()
  // Must come before the wait for the loops, which would otherwise go on for ever.
  is_over = true
  await Promise.all(writing)
  // Each word ends with a space, so the ends are trimmed before comparing.
  for (const page of [one, other])
    await eventually(async () => (await textOn(page)).trim()).toBe(whole().trim())
  await eventually(async () => (await stored()).trim()).toBe(whole().trim())
  wire.remove()
})

test('who was away for long brings back their own words alone', async () => {
  const wire = await layWire(here.server.url)
  const sleeper = await edit(story.ana, wire.url)
  // What is stored becomes known in two ways; here the one that the editor asks for is the slower one.
  await sleeper.route(`**/${encodeURI(story.text)}*`, async (route) => {
    // The true answer is fetched but held back for a second and a half, so that news arriving by
    // the other way is there first.
    const answer = await route.fetch()
    await wait(1500)
    await route.fulfill({ response: answer })
  })
  await sleeper.keyboard.type(' It is deep.')
  await eventually(stored).toBe('The sea. It is deep.')
  // By now the second sentence is stored, so the third is the only thing the sleeper still has to
  // bring.
  wire.cut()
  await sleeper.keyboard.type(' And wide.')

  const page = await edit()
  await page.keyboard.press('Control+a')
  await page.keyboard.type('A new story. It is long.')
  await page.getByRole('button', { name: 'Save' }).click()
  await eventually(stored).toBe('A new story. It is long.')
  wire.mend()
  await eventually(stored).toContain(' And wide.')
  // Where the late words land is left open: they are taken out wherever they stand, and the rest
  // must be the new story. Had the sleeper's old sentence come back as well, this would fail.
  expect((await stored()).replace(' And wide.', '')).toBe('A new story. It is long.')
  wire.remove()
})

// Plays one move in three ways: with everything working, with the connection cut, and with the API
// requests of the page failing, so that it cannot ask where the text is now.
test.each(['farm', 'farm-without-a-line', 'farm-without-answers'])(
  'words typed while a project moves go along: %s',
  async (slug) => {
    const project = `projects/${slug}`
    const wire = await layWire(here.server.url)
    for (const space of ['here', 'there'])
      await here.admin.post('spaces/_create', { title: space, requested_slug: space, $status: 'public' })
    const create = () =>
      here.admin.post('spaces/here/projects/_create', { title: slug, requested_slug: slug, $status: 'draft' })
    await create()
    // Where the text will be after the move: replace changes the first match alone, which is the
    // name of the space.
    const task = (await addTask(here, `spaces/here/${project}`)).replace('here', 'there')
    const page = await writeNote(here, `spaces/here/${project}`, here.admin, wire.url)
    await page.keyboard.type(' and the')
    if (slug === 'farm-without-a-line') wire.cut()
    // the relay sends everybody away, and nobody says where the text went
    const is_silent = slug === 'farm-without-answers'
    if (is_silent) await page.route('**/_api2/**', (route) => route.abort())
    await page.keyboard.type(' goat')

    const where = { path_to_destination_type: 'spaces/there/projects' }
    // Copying with remove_source is a move, so the old address is free for the project made next.
    await here.admin.post(`spaces/here/${project}/_copy`, { ...where, remove_source: true })
    // this year's project takes the address, and has a task of the same name
    await create()
    // The old address now leads to a text of the same name again, so a page that went by the
    // address alone would write into the wrong project.
    await addTask(here, `spaces/here/${project}`)
    wire.mend()
    if (is_silent) await page.unroute('**/_api2/**')
    await page.getByText('This project has moved to another space. Just go on').waitFor()
    await page.keyboard.type(' eat')
    await eventually(() => stored(task)).toContain('and the goat eat')
    // While the editor is open the address in the browser stays the old one, yet the tick below
    // already reaches the moved task. After that the page changes to the new address.
    expect(page.url()).toContain('+here')
    await page.getByRole('checkbox', { name: 'Feed' }).click()
    await eventually(async () => (await here.admin.get(task)).body.state).toBe('done')
    await page.waitForURL(`**/+there/${slug}*`)
    wire.remove()
  },
)

// The project goes from here to there and back while the page gets no answer from the API, so by
// the time it can ask, the text is where it was.
test('who writes in a project that moves by mistake and comes back at once goes on there', async () => {
  for (const space of ['here', 'there'])
    await here.admin.post('spaces/_create', { title: space, requested_slug: space, $status: 'public' })
  const fields = { title: 'back', requested_slug: 'back', $status: 'public', $admins: 'everyone' }
  await here.admin.post('spaces/here/projects/_create', fields)
  const task = await addTask(here, 'spaces/here/projects/back')
  const page = await writeNote(here, 'spaces/here/projects/back', here.admin)
  const is_back = Promise.withResolvers<void>()
  // Holds the API requests of the page until both moves are over, then lets them through
  // unchanged.
  await page.route('**/_api2/**', (route) => is_back.promise.then(() => route.continue()))
  for (const [from, to] of [
    ['here', 'there'],
    ['there', 'here'],
  ]) {
    const move = { path_to_destination_type: `spaces/${to}/projects`, remove_source: true }
    await here.admin.post(`spaces/${from}/projects/back/_copy`, move)
  }
  await page.keyboard.type(' It is')
  is_back.resolve()
  await page.keyboard.type(' deep.')
  // The path from before the moves is right again, and words typed during and after the wait are
  // both in it.
  await eventually(() => stored(task)).toBe('The sea. It is deep.')
})

test('whoever is at work in a project that moves sees what all do there, and goes along when it is done', async () => {
  await here.admin.post('spaces/_create', { title: 'later', requested_slug: 'later', $status: 'public' })
  const project = await here.makeProject()
  // The note's path after the move, with the space class replaced by later.
  const note = (await addTask(here, project)).replace('class', 'later')
  await here.admin.post(`${project}/publications/_create`, { title: 'Farm book', $status: 'public' })
  const page = await writeNote(here, project)
  // Puts a task in as the admin and not through the page, so seeing it there shows that the page
  // hears of other people's changes.
  const add = (place: string, title: string) =>
    here.admin.upload(`${place}/notes_todo/tasks/_upload`, `${title}.txt`, '', { title, state: 'todo' })
  const task = (name: string) => page.getByRole('checkbox', { name })
  const expectTicked = async (...names: string[]) => {
    for (const name of names) await expect.poll(() => task(name).isChecked()).toBe(true)
  }
  await add(project, 'Water')
  // Before the move the list must already be following the project; otherwise later failures could
  // not be told apart from this one.
  await task('Water').waitFor()

  const move = { path_to_destination_type: 'spaces/later/projects', remove_source: true }
  const { body } = await here.admin.post(`${project}/_copy`, move)
  await page.getByText('This project has moved to another space. Just go on').waitFor()
  await task('Water').click()
  const title = page.getByRole('textbox', { name: 'New task' })
  await title.fill('Rake')
  await title.press('Enter')
  await task('Rake').click()
  // Goes to the new path that the move has answered with, while the page still shows the old
  // address. Seeing Dig there proves that it follows the project at its new place.
  await add(body.copy_folder_path, 'Dig')
  await task('Dig').waitFor()
  await expectTicked('Water', 'Rake')

  // Sow is filled in but not sent yet. It has to outlast the closing of the editor and a second
  // round of writing.
  await title.fill('Sow')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('toolbar').waitFor({ state: 'detached' })
  // what is opened by now is there, too
  await page.getByRole('button', { name: 'Add – Publish' }).click()
  await page.getByText('Farm book').waitFor()
  await beginToWrite(page)
  await page.keyboard.type(' It is deep.')
  await page.getByRole('button', { name: 'Save' }).click()
  await eventually(() => stored(note)).toBe('The sea. It is deep.')
  // Even with the editor closed, the page has kept its old address so far. Sending the waiting
  // title is the last piece of work, and the page then goes to the new space.
  expect(page.url()).toContain('+class')
  await title.press('Enter')
  await page.waitForURL('**/+later/**')
  await task('Sow').waitFor()
  // Ticks set between the move and the change of address must be found again after it.
  await expectTicked('Water', 'Rake')
})

test('words of a screen that was left go along with their project, and to nobody who writes at its old address', async () => {
  const wire = await layWire(here.server.url)
  for (const space of ['here', 'there'])
    await here.admin.post('spaces/_create', { title: space, requested_slug: space, $status: 'public' })
  const project = 'spaces/here/projects/left'
  // Runs twice: for the project that moves, and after the move for a new one at the same address
  // with a task of the same name.
  const begin = async () => {
    const fields = { title: 'left', requested_slug: 'left', $status: 'public', $admins: 'everyone' }
    await here.admin.post('spaces/here/projects/_create', fields)
    return addTask(here, project)
  }
  const text = await begin()
  const page = await writeNote(here, project, story.ana, wire.url)
  wire.cut()
  await page.keyboard.type(' It is deep.')
  // Leaves the screen without loading the page anew. As pushState fires no popstate by itself, the
  // event is sent by hand.
  await page.evaluate(
    `history.pushState({}, '', '/'), dispatchEvent(new PopStateEvent('popstate', { state: {} }))`,
  )
  await page.getByRole('toolbar').waitFor({ state: 'detached' })
  const move = { path_to_destination_type: 'spaces/there/projects', remove_source: true }
  await here.admin.post(`${project}/_copy`, move)
  await begin()
  const friend = await writeNote(here, project)
  wire.mend()
  await eventually(() => stored(text.replace('here', 'there'))).toBe('The sea. It is deep.')
  // The late words went to the moved project, so the new one at the old address must have its
  // first sentence alone, both in the friend's editor and in storage.
  expect([await textOn(friend), await stored(text)]).toEqual(['The sea.', 'The sea.'])
  wire.remove()
})

test('words for a project that was removed go to none that took its address, also once its writer opens that', async () => {
  const wire = await layWire(here.server.url)
  const project = await here.makeProject()
  const slug = lastSegment(project)
  await addTask(here, project)
  const page = await writeNote(here, project, story.ana, wire.url)
  wire.cut()
  await page.keyboard.type(' It is deep.')
  // Unlike a move, this leaves no place where the words could go. A project with the same slug but
  // another title then takes the address.
  await here.admin.delete(project)
  await here.makeProject({ title: `New ${slug}`, requested_slug: slug })
  const text = await addTask(here, project)
  // First leaves the screen, then opens the new project, both within the same loaded page, which
  // still has the unsent words.
  for (const address of ['/', `/+class/${slug}`])
    await page.evaluate(
      `history.pushState({}, '', '${address}'), dispatchEvent(new PopStateEvent('popstate', { state: {} }))`,
    )
  wire.mend()
  await page.getByRole('heading', { name: `New ${slug}` }).waitFor()
  // The words are shown to their writer in a dialog instead, and the text of the new project stays
  // untouched.
  await page.getByRole('dialog').getByText('It is deep.').waitFor()
  expect(await stored(text)).toBe('The sea.')
  wire.remove()
})

test('who opens an old text writes on in the newest', async () => {
  const late = await visit(here.browser, 'about:blank', story.ana)
  // Accepts the socket but passes nothing on, and the plain requests of socket.io fail below. Both
  // must be set before the page opens, so that it hears of no later change.
  await late.routeWebSocket(/socket\.io/, () => {})
  await late.route(/socket\.io/, (route) => route.abort())
  await late.goto(`${here.server.url}/p/${story.place}`)
  await words(late).waitFor()
  await here.admin.patch(story.text, { $content: '<p>The sea. It is deep.</p>' })
  // Proves that the page really shows the old text; without this the test could pass for the wrong
  // reason.
  expect(await textOn(late)).toBe('The sea.')
  await beginToWrite(late)
  await late.keyboard.type(' And wide.')
  await eventually(stored).toBe('The sea. It is deep. And wide.')
})

// Ana ends her writing while cut off, so her words must find their way without an open editor,
// into a text that somebody else still has open.
test('words that were written and ended without a connection join those of who still writes', async () => {
  const wire = await layWire(here.server.url)
  const [away, page] = [await edit(story.ana, wire.url), await edit()]
  wire.cut()
  await away.keyboard.type(' It is deep.')
  await away.getByRole('button', { name: 'Save' }).click()
  await away.getByRole('toolbar').waitFor({ state: 'detached' })
  wire.mend()
  await eventually(stored).toBe('The sea. It is deep.')
  await page.keyboard.type(' And wide.')
  await eventually(stored).toContain('And wide.')
  // Looks for both sentences one by one, as their order is not what is tested.
  expect(await stored()).toContain('It is deep.')
  wire.remove()
})

test('a tablet that slept brings no words again that another page has stored for it', async () => {
  const wire = await layWire(here.server.url)
  const asleep = await edit(story.ana, wire.url)
  const tablet = await asleep.context().newCDPSession(asleep)
  wire.cut()
  await asleep.keyboard.type(' It is deep.')
  // The page is not really hidden, so the property is overridden and the event sent by hand; to
  // the page's scripts it looks the same.
  await asleep.evaluate(`Object.defineProperty(document, 'visibilityState', { value: 'hidden' })`)
  await asleep.evaluate(`document.dispatchEvent(new Event('visibilitychange'))`)
  await tablet.send('Debugger.enable')
  // Stops the scripts of the page at their next step, as sleep would, so that it cannot send
  // anything itself once the wire is mended.
  await tablet.send('Debugger.pause')
  await wait(300)
  wire.mend()
  // A page in the same context and at the same address shares its browser storage with the
  // sleeping one.
  const page = await asleep.context().newPage()
  await page.goto(wire.url)
  await eventually(stored).toBe('The sea. It is deep.')
  // Lets the scripts run on. The page still takes its sentence for unsent and must notice that it
  // is stored already.
  await tablet.send('Debugger.disable')
  await asleep.keyboard.type(' And wide.')
  await eventually(stored).toBe('The sea. It is deep. And wide.')
  wire.remove()
})

test('words that arrive after another page has brought them stand once', async () => {
  const [slow, friend] = [await story.open(story.ana), await edit()]
  const line = Promise.withResolvers<void>()
  let is_slow = false
  // Has to be set before writing begins, as it affects only sockets opened afterwards.
  await slow.routeWebSocket(/isSharedb/, (socket) => {
    const server = socket.connectToServer()
    // With this handler, messages from the page reach the server only through send, which can
    // wait; those from the server still pass by themselves. So the slow page goes on hearing what
    // others do.
    socket.onMessage(async (message) => {
      if (is_slow) await line.promise
      server.send(message)
    })
  })
  await beginToWrite(slow)
  await slow.keyboard.type(' bad')
  await eventually(() => textOn(friend)).toBe('The sea. bad')
  // From here on, what the slow page sends is held until line is resolved; its first word has
  // already arrived.
  is_slow = true
  await slow.keyboard.type(' It is deep.')
  await slow.evaluate(`Object.defineProperty(document, 'visibilityState', { value: 'hidden' })`)
  await slow.evaluate(`document.dispatchEvent(new Event('visibilitychange'))`)
  await friend.keyboard.press('Control+End')
  // One Backspace for each of the four characters, so the friend removes a word that the held
  // messages were written behind.
  for (const _letter of ' bad') await friend.keyboard.press('Backspace')
  const page = await slow.context().newPage()
  await page.goto(here.server.url)
  await eventually(() => textOn(friend)).toBe('The sea. It is deep.')
  // Now the held messages arrive as well, though another page has brought the same sentence; it
  // must not appear a second time.
  line.resolve()
  await slow.keyboard.type(' And wide.')
  for (const one of [slow, friend]) await eventually(() => textOn(one)).toBe('The sea. It is deep. And wide.')
  await eventually(stored).toBe('The sea. It is deep. And wide.')
})

test('who begins to write without a line joins the others later', async () => {
  const wire = await layWire(here.server.url)
  const [away, page] = [await edit(story.ana, wire.url), await edit()]
  // Ends the first writing while still connected, so that the second one has to start with the
  // wire already cut.
  await away.getByRole('button', { name: 'Save' }).click()
  await away.getByRole('toolbar').waitFor({ state: 'detached' })
  wire.cut()
  await beginToWrite(away)
  await away.keyboard.type(' It is deep.')
  // Changes the text at the other end meanwhile, so both sides have something the other lacks when
  // the wire is mended.
  await page.keyboard.press('Control+Home')
  await page.keyboard.type('Look! ')
  wire.mend()
  for (const one of [away, page]) await eventually(() => textOn(one)).toBe('Look! The sea. It is deep.')
  await eventually(stored).toBe('Look! The sea. It is deep.')
  wire.remove()
})

/** Ana's friend still reads a word that Ana has taken out since her line was cut. */
async function takeOutWithoutLine() {
  const wire = await layWire(here.server.url)
  const [away, page] = [await edit(story.ana, wire.url), await edit()]
  await away.keyboard.type(' bad')
  await eventually(() => textOn(page)).toBe('The sea. bad')
  wire.cut()
  // Four presses for the space and three letters, which leaves The sea. on Ana's side alone.
  // Callers get the wire still cut, and have to mend and remove it.
  for (const _letter of ' bad') await away.keyboard.press('Backspace')
  return { wire, away, page }
}

test('a word that was taken out without a line stays out, though its writer had finished and goes on', async () => {
  const { wire, away, page } = await takeOutWithoutLine()
  await away.getByRole('button', { name: 'Save' }).click()
  await away.getByRole('toolbar').waitFor({ state: 'detached' })
  await beginToWrite(away)
  await away.keyboard.type(' It is deep.')
  await page.keyboard.type(' dog')
  wire.mend()
  // Both have typed at the same spot, so either order will do, but the word taken out may not come
  // back from the friend's page.
  for (const one of [away, page])
    await eventually(() => textOn(one)).toMatch(/^The sea\.( It is deep\.| dog){2}$/)
  await eventually(stored).toMatch(/^The sea\.( It is deep\.| dog){2}$/)
  wire.remove()
})

test('a word that was taken out without a line stays out of a file that others have stored with it, and changed', async () => {
  const { wire, away, page } = await takeOutWithoutLine()
  await away.keyboard.type(' It is deep.')
  await page.getByRole('button', { name: 'Save' }).click()
  await eventually(stored).toBe('The sea. bad')
  // Nobody with the old word may still be writing, so what comes next is decided between Ana's
  // page and the file.
  await page.close()
  // The file is changed while the server is down, so the server meets the new content when it
  // starts.
  const startAgain = await here.kill()
  const file = path.join(here.server.folder, 'content', parentPath(story.text), 'text.txt')
  await writeFile(file, '<p>The sea. bad</p><p>The shore.</p>')
  await startAgain()
  wire.mend()
  // Ana's removal and her sentence are applied to the changed file, and the paragraph added there
  // stays. The two paragraphs run together in what stored returns.
  await eventually(stored).toBe('The sea. It is deep.The shore.')
  wire.remove()
})

test('words that could not be saved are there when their writer goes on', async () => {
  const wire = await layWire(here.server.url)
  // The second writer is not used further, but keeps the text open while Ana is away.
  const [away] = [await edit(story.ana, wire.url), await edit()]
  wire.cut()
  await away.keyboard.type(' It is deep.')
  await away.getByRole('button', { name: 'Save' }).click()
  await away.getByRole('toolbar').waitFor({ state: 'detached' })
  wire.mend()
  await beginToWrite(away)
  // Read once and not polled: the words have to be there as soon as she can write again, before
  // the server need have them.
  expect(await textOn(away)).toBe('The sea. It is deep.')
  await eventually(stored).toBe('The sea. It is deep.')
  wire.remove()
})
