/*
 * Drives real browser pages that read and edit one shared text, and checks that no words get lost,
 * doubled or moved when people, scripts, phones and slow lines interfere with each other. Most
 * tests open one or more editors on the text “The sea.”, type with the keyboard, and wait until
 * the other pages (`textOn`) or the server (`stored`) show the expected result. Those waits also
 * set the order of events: a page has to have received a friend's change before its own next key
 * says anything about how the two are merged. Where a race matters, a request is held, dropped or
 * delayed by a route, and phone keyboards are imitated through the browser's debugging protocol.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { lastSegment } from '../../common/paths.ts'
import { shared_texts, sharedTextId } from '../../common/shared-texts.ts'
import { useClass } from '../support/class.ts'
import { addTask, textOn, useText, words, writeNote } from '../support/text.ts'

const here = useClass()
const story = useText(here)
const { open, edit, stored } = story
const eventually = <Value>(read: () => Value) => expect.poll(read)

test('what others save while the editor is still loading stays', async () => {
  const page = await open(here.admin)
  // The editor's script is held back until this promise resolves, so the patch below surely lands
  // between the press on “Edit” and the start of the editor. An editor that started from the text
  // as it was at the press would bring back “The sea.”
  const loading = Promise.withResolvers<void>()
  await page.route('**/session-*.js', async (route) => {
    await loading.promise
    await route.continue()
  })
  await page.getByRole('button', { name: 'Edit' }).last().click()
  await here.admin.patch(story.text, { $content: '<p>The sea is wide.</p>' })
  await page.getByText('The sea is wide.').waitFor()
  loading.resolve()
  await page.locator('.ql-editor:focus').waitFor()
  expect(await textOn(page)).toContain('The sea is wide.')
})

test.each([
  ['You can no longer work here', () => here.admin.patch(`pages/${story.place}`, { $admins: [] })],
  ['This text was removed', () => here.admin.delete(story.text)],
])('whoever presses “Edit” in the last moment of a text reads: %s', async (why, end) => {
  const page = await open(story.ana)
  // The handler neither continues nor aborts, so the script never arrives and the page stays in
  // the moment between reading and writing while the right or the text is taken away.
  await page.route('**/session-*.js', () => {})
  await page.getByRole('button', { name: 'Edit' }).last().click()
  await end()
  await page.getByText(why).waitFor()
})

test('pages that were open before an update write on together', async () => {
  const pages = [await edit(), await edit()]
  let lines = 0
  for (const page of pages) {
    await page.route('**/_api2/**', async (route) => {
      // Taking `x-apart` out of the headers makes the requests look like those of a page that
      // doesn't know this header. The route is set after the editor has opened, so only later
      // requests lose it.
      const { 'x-apart': _new, ...headers } = route.request().headers()
      await route.continue({ headers })
    })
    // Counts the web sockets opened from here on. The zero at the end shows that the words
    // travelled between the pages by plain requests alone.
    page.on('websocket', () => lines++)
  }
  let text = 'The sea.'
  for (const word of [' One.', ' Two.', ' Three.'])
    for (const page of pages) {
      // Each page first waits for all that was written before, then goes to the end. Without this
      // wait, “ One.” of the second page could land before that of the first, and the exact
      // comparison with `text` would fail.
      await eventually(() => textOn(page)).toContain(text)
      await page.keyboard.press('Control+End')
      await page.keyboard.type(word)
      text += word
      await eventually(stored).toBe(text)
    }
  expect(lines).toBe(0)
})

test('people who write at one place keep their words, and take back only their own', async () => {
  const [one, other] = [await edit(), await edit(story.ana)]
  const reader = await open()
  await Promise.all([
    one.keyboard.type(' It is deep.', { delay: 20 }),
    other.keyboard.type(' It is cold.', { delay: 20 }),
  ])
  // The order of the two sentences depends on timing, so only the length is fixed: 8 letters of
  // “The sea.” and 12 for each sentence make 32. Once it is reached, no letter is missing on this
  // page, and the others can be compared with it.
  await eventually(() => textOn(one)).toHaveLength(32)
  await eventually(() => textOn(other)).toBe(await textOn(one))
  expect(await textOn(one)).toContain('It is deep.')
  expect(await textOn(one)).toContain('It is cold.')
  await eventually(() => textOn(reader)).toBe(await textOn(one))

  // The sentence may be spread over several undo steps, so the keys are pressed more often than
  // one step would need. Presses beyond the page's own words must not touch what the friend wrote.
  for (let n = 0; n < 5; n++) await one.keyboard.press('Control+z')
  await eventually(() => textOn(other)).toBe('The sea. It is cold.')
  await one.getByRole('button', { name: 'Save' }).click()
  await eventually(stored).toBe('The sea. It is cold.')
})

test('who waits at the end of a line stays there when somebody else goes on in a new one', async () => {
  const [one, other] = [await edit(), await edit(story.ana)]
  await other.keyboard.type(' Look!')
  await other.keyboard.press('Enter')
  await other.keyboard.type('It is deep.')
  // Both cursors stood behind “The sea.” when the friend typed there and broke the line. The test
  // goes on only when the new line has arrived, as the question is whether the waiting cursor was
  // pushed down with it.
  await eventually(() => textOn(one)).toContain('It is deep.')
  await one.keyboard.type(' It is cold.')
  await eventually(() => textOn(other)).toMatch(/^The sea\. Look! It is cold\.\s+It is deep\.$/)
})

test('who waits before a line stays with it when somebody else puts a title above', async () => {
  const [one, other] = [await edit(), await edit(story.ana)]
  for (const page of [one, other]) await page.keyboard.press('Home')
  // Enter at the start of the line pushes “The sea.” down and leaves an empty line for the title.
  // The other cursor stood at the same spot and has to move down with its line, so that “Look! ”
  // ends up before “The sea.” and not in the title.
  await other.keyboard.press('Enter')
  await other.keyboard.press('ArrowUp')
  await other.keyboard.type('Summer')
  await eventually(() => textOn(one)).toContain('Summer')
  await one.keyboard.type('Look! ')
  await eventually(() => textOn(other)).toMatch(/^Summer\s+Look! The sea\.$/)
})

test('the last word that a phone composes stays, and so does what others save and write beside it', async () => {
  const [page, other] = [await edit(), await edit(story.ana)]
  const device = await page.context().newCDPSession(page)
  // Sets text that is still being composed, with the cursor behind its last letter. It counts as
  // unfinished until it is committed or replaced.
  const compose = (text: string) =>
    device.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  // A test can't send the tab to the background, so the property is overwritten and the event sent
  // by hand. The property keeps saying “hidden” from then on, even while the page goes on typing.
  const hide = () =>
    page.evaluate(`Object.defineProperty(document, 'visibilityState', { value: 'hidden' })
      document.dispatchEvent(new Event('visibilitychange'))`)
  await compose(' It is')
  await hide()
  // whoever comes back goes on typing
  await page.keyboard.type(' so')
  await eventually(stored).toBe('The sea. It is so')
  await compose(' deep.')
  await other.keyboard.press('Control+Home')
  await other.keyboard.type('Look! ')
  await other.getByRole('button', { name: 'Save' }).click()
  await eventually(stored).toBe('Look! The sea. It is so')
  await hide()
  await eventually(stored).toContain('deep.')
  // A crashed page can't run any code on leaving, so “deep.” can only be there afterwards because
  // it was stored when the page was hidden. The listener is set up before the crash is sent, or
  // the event could be missed; the command's own failure is expected and ignored.
  const ended = page.waitForEvent('crash')
  device.send('Page.crash').catch(() => {})
  await ended
  await (await edit(story.ana)).keyboard.type(' It is cold.')
  await eventually(stored).toBe('Look! The sea. It is so deep. It is cold.')
})

test('what a friend wrote is stored, too, while a phone rests in the middle of a word', async () => {
  const [phone, friend] = [await edit(), await edit(story.ana)]
  // With the friend's own saves aborted, “Look! ” can reach the server's text only through
  // somebody else's page, here the phone in the middle of its word.
  await friend.route('**/_api2/**', (route) =>
    route.request().method() === 'PATCH' ? route.abort() : route.continue(),
  )
  const device = await phone.context().newCDPSession(phone)
  await phone.keyboard.type(' It is')
  await device.send('Input.imeSetComposition', { text: ' de', selectionStart: 3, selectionEnd: 3 })
  await friend.keyboard.press('Control+Home')
  await friend.keyboard.type('Look! ')
  // The unfinished “ de” is left out of what is stored, while the finished words of both people
  // are in it. Committing “ deep.” then replaces “ de” instead of following it.
  await eventually(stored).toBe('Look! The sea. It is')
  await device.send('Input.insertText', { text: ' deep.' })
  await eventually(stored).toBe('Look! The sea. It is deep.')
})

test.each([
  ['keeps its last word', ' deep.', 'Look! The sea. It is deep.'],
  ['takes back its last word', '', 'Look! The sea. It is'],
])('a phone that %s has what a friend wrote and saved meanwhile', async (_what, word, expected) => {
  const [phone, friend] = [await edit(), await edit(story.ana)]
  const device = await phone.context().newCDPSession(phone)
  await phone.keyboard.type(' It is')
  await device.send('Input.imeSetComposition', { text: ' deep.', selectionStart: 6, selectionEnd: 6 })
  await eventually(stored).toBe('The sea. It is deep.')
  await friend.keyboard.press('Control+Home')
  await friend.keyboard.type('Look! ')
  await friend.getByRole('button', { name: 'Save' }).click()
  // The friend's save leaves out the word that the phone is still composing, though it was stored
  // a moment ago. From here on the phone has to bring the stored text to its final state, as the
  // friend's page is closed next.
  await eventually(stored).toBe('Look! The sea. It is')
  await friend.close()
  // Inserting text ends the composition with that word; an empty composition takes it back. In the
  // second case the stored text must not regain “ deep.”, which the phone had already saved once.
  if (word) await device.send('Input.insertText', { text: word })
  else await device.send('Input.imeSetComposition', { text: '', selectionStart: 0, selectionEnd: 0 })
  await eventually(() => textOn(phone)).toBe(expected)
  await eventually(stored).toBe(expected)
})

test('whoever leaves a text in the middle of a word keeps that word while a friend writes on', async () => {
  const [phone, friend] = [await edit(), await edit(story.ana)]
  const device = await phone.context().newCDPSession(phone)
  await device.send('Input.imeSetComposition', { text: ' Deep', selectionStart: 5, selectionEnd: 5 })
  // on tablets, buttons don't take the focus
  await phone.getByRole('button', { name: 'Save' }).dispatchEvent('click')
  await eventually(() => textOn(friend)).toBe('The sea. Deep')
})

test('friends who write a note keep their words in order when somebody puts a line across the page', async () => {
  const project = await here.makeProject()
  const note = await addTask(here, project)
  const [one, other] = [await writeNote(here, project, here.admin), await writeNote(here, project, story.ana)]
  const login = Buffer.from(JSON.stringify(story.ana.credentials)).toString('base64url')
  // Replacing “http” turns “https” into “wss” as well. The login goes in as the socket's
  // subprotocol, whose name may not contain “/” or “=”; base64url without padding avoids both.
  const address = `${here.server.url.replace('http', 'ws')}/isSharedb?path_to_meta=${sharedTextId(note)}`
  const socket = new WebSocket(address, login)
  const place = { c: shared_texts, d: sharedTextId(note) }
  socket.onopen = () => {
    socket.send(JSON.stringify({ a: 'hs', id: null }))
    socket.send(JSON.stringify({ a: 's', ...place, v: null }))
  }
  const added = new Promise<void>((resolve) => {
    socket.onmessage = ({ data }) => {
      const { a, data: text } = JSON.parse(data)
      const op = { ops: [{ insert: { divider: true } }] }
      // The answer to “s” carries the current version of the text, and the change is sent against
      // that version. It has no offset in front, so the line goes to the very start of the note,
      // above whatever has been typed by then.
      if (a === 's') socket.send(JSON.stringify({ a: 'op', ...place, v: text.v, seq: 1, x: {}, op }))
      if (a === 'op') resolve()
    }
  })
  // Twelve letters with 50 ms after each take about 0.6 s, which gives the line from the socket a
  // chance to arrive in the middle of the typing. Waiting for `added` makes sure it is there
  // before the friend writes.
  await one.keyboard.type(' It is deep.', { delay: 50 })
  await added
  await other.keyboard.type(' It is cold.')
  const whole = 'The sea. It is deep. It is cold.'
  await eventually(() => textOn(one)).toBe(whole)
  await eventually(() => textOn(other)).toBe(whole)
  await eventually(async () => (await here.admin.get(note)).body.$content).toBe(`<hr><p>${whole}</p>`)
})

test('a table of a web page is pasted cell by cell, and can be removed again', async () => {
  const page = await edit()
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const rows = '<tr><th>Name</th><th>Age</th></tr><tr><td><p>Ana</p><p>B.</p></td><td>9</td></tr>'
  const html = `new Blob(['<table>${rows}</table>'], { type: 'text/html' })`
  await page.evaluate(`navigator.clipboard.write([new ClipboardItem({ 'text/html': ${html} })])`)
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+v')
  // The two paragraphs of one cell become the single text “Ana B.”, so the table still has four
  // cells in two rows. A plain split at paragraphs would give five.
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
  await eventually(async () => (await here.admin.get(story.text)).body.$content).toBe('<p>No table</p>')
})

test('what is changed past the editor joins what people write', async () => {
  const page = await edit()
  await page.keyboard.type(' It is deep.')
  await expect.poll(stored).toBe('The sea. It is deep.')
  await here.admin.patch(story.text, { $content: '<p>The sea. It is deep.</p><p>A storm.</p>' })
  // The cursor stays behind “It is deep.” although a paragraph was added below, so “ And wide.”
  // goes into the first line. `stored` joins the paragraphs without a space, hence “wide.A storm.”
  await page.keyboard.type(' And wide.')
  await expect.poll(stored).toBe('The sea. It is deep. And wide.A storm.')
})

test('a script changes a text while somebody writes it without a pause, and all words stay', async () => {
  const page = await edit()
  const words = ' One wide grey wave after another rolls in while gulls cry over my small boat.'
  // Reads the text anew on each try and hands what it read to the patch along with the new
  // content. As typing goes on in between, a try may be turned down, so the poll repeats it until
  // the status is 200, and stops there so that the storm is added once.
  const addStorm = async () => {
    const { $content } = (await here.admin.get(story.text)).body
    return (await here.admin.patch(story.text, { $content: `${$content}<p>A storm.</p>` }, { $content }))
      .status
  }
  const typing = page.keyboard.type(words, { delay: 50 }).then(() => 'typed')
  const changing = eventually(addStorm)
    .toBe(200)
    .then(() => 'changed')
  // The change has to succeed while letters are still coming. If typing ended first, the test
  // would only show that a script can change a text at rest.
  expect(await Promise.race([typing, changing])).toBe('changed')
  await typing
  await eventually(stored).toBe(`The sea.${words}A storm.`)
})

test('a tab that closes right after a word saves it', async () => {
  const page = await edit()
  await page.keyboard.type(' The end.')
  // By default Playwright closes a page without running its `beforeunload` handlers. With this
  // option the page gets the same chance to save as a tab that somebody closes.
  await page.close({ runBeforeUnload: true })
  await eventually(stored).toBe('The sea. The end.')
})

test('a text that is removed while somebody writes it stays away, and the bin has the last word', async () => {
  const page = await edit()
  await page.keyboard.type(' Gone')
  await here.admin.delete(story.text)
  await page.getByText('This text was removed').waitFor()
  // Gives a late save time to arrive. Checked at once, the text would be gone in any case, even if
  // the open editor were about to write it back.
  await wait(2500)
  expect((await here.admin.get(story.text)).status).not.toBe(200)
  expect(await page.getByText("couldn't be saved").count()).toBe(0)
  await here.admin.post(`pages/${story.place}/_bin/${lastSegment(story.text)}/_restore`)
  expect(await stored()).toBe('The sea. Gone')
})

test('while a friend writes, one can use a menu, and restore a version without wiping out their words', async () => {
  const [page, friend] = [await edit(), await edit(story.ana)]
  await page.keyboard.type(' It is deep.')
  await eventually(stored).toContain('It is deep.')
  const history = page.getByRole('button', { name: 'History' }).last()
  await history.focus()
  await friend.keyboard.type(' Whales')
  await eventually(() => textOn(page)).toContain('Whales')
  // The friend's words have just been drawn into this page's editor. The button must still have
  // the focus, or a menu could not be used by keyboard while others write.
  expect(await history.evaluate((button) => button.matches(':focus'))).toBe(true)

  await history.click()
  const dialog = page.getByRole('dialog').last()
  await dialog.getByRole('combobox').selectOption({ index: 1 })
  await friend.keyboard.type(' sing.')
  await eventually(() => words(page).first().innerText()).toContain('sing.')
  await dialog.getByRole('button', { name: 'Restore this version' }).click()
  // Restoring replaces the whole text, the friend's words included. They are not lost, as the last
  // archived version has to contain both “Whales” and “ sing.”, the second of which came while the
  // dialog was already open.
  await eventually(stored).toBe('The sea.')
  const versions = (await here.admin.get(story.text)).body.$archives as { content: string }[]
  expect(versions.at(-1)!.content).toContain('Whales sing.')
})

test('whoever answers a question goes on at the same letter, whatever a friend wrote in the line meanwhile', async () => {
  const [page, friend] = [await edit(), await edit(story.ana)]
  await page.keyboard.press('Home')
  const refusal = { status: 401, json: { code: 'submitted_general_password_is_wrong' } }
  // Only the first matching request is refused; after the answer, the next one goes through to the
  // server. The refusal makes the page ask its question right after “Oh! ” is typed.
  await page.route('**/text.txt.meta.txt', (route) => route.fulfill(refusal), { times: 1 })
  await page.keyboard.type('Oh! ')
  const answer = page.getByRole('dialog').getByRole('textbox')
  await answer.waitFor()
  await friend.keyboard.type(' Look!')
  await expect.poll(() => textOn(page)).toContain('Look!')
  await answer.fill('sesame')
  await answer.press('Enter')
  await page.locator('.ql-editor:focus').waitFor()
  // The cursor was behind “Oh! ” before the dialog took the focus, and has to be there again. At
  // the end of the line, “Yes! ” would come after the friend's “ Look!”.
  await page.keyboard.type('Yes! ')
  await expect.poll(stored).toBe('Oh! Yes! The sea. Look!')
})

test('an emoji stays whole, and the next words behind it, while a friend writes above', async () => {
  const [page, friend] = [await edit(), await edit(story.ana)]
  await friend.keyboard.press('Home')
  await page.getByRole('button', { name: 'emoji' }).click()
  const emoji = page.getByRole('dialog').getByRole('button', { name: '👍' }).first()
  await emoji.waitFor()
  // 120 letters at 20 ms each take at least 2.4 s, so the emoji is chosen while the line keeps
  // shifting. The emoji takes two UTF-16 units: a position that is off by one would split it or
  // put “ Yes!” inside it.
  const typing = friend.keyboard.type('Look! '.repeat(20), { delay: 20 })
  await emoji.click()
  await page.locator('.ql-editor:focus').waitFor()
  await typing
  await page.keyboard.type(' Yes!')
  await expect.poll(stored).toBe(`${'Look! '.repeat(20)}The sea.👍 Yes!`)
})

test('who selects backwards has the same letters, though a friend writes in the line meanwhile', async () => {
  const [page, friend] = [await edit(), await edit(story.ana)]
  await friend.keyboard.press('Home')
  // Five rounds each select one more letter to the left while the friend adds one at the start of
  // the line. In the end exactly “ sea.” is selected, five letters, and “ wind.” replaces it. A
  // selection that did not move along would swallow other letters.
  for (const letter of 'Look!') {
    await page.keyboard.press('Shift+ArrowLeft')
    await friend.keyboard.type(letter)
    await expect.poll(() => textOn(page)).toContain(letter + 'The')
  }
  await page.keyboard.type(' wind.')
  await expect.poll(stored).toBe('Look!The wind.')
})

test('a new address belongs to the same words, though a friend writes before them meanwhile', async () => {
  await here.admin.patch(story.text, { $content: '<p>The <a href="https://a.example">sea</a>.</p>' })
  const [page, friend] = [await edit(), await edit(story.ana)]
  await friend.keyboard.press('Home')
  // Two steps back from the end, over “.” and “a”, put the cursor inside the link, so that its
  // address can be changed.
  for (const _letter of 'a.') await page.keyboard.press('ArrowLeft')
  await friend.keyboard.type('Look! ')
  await expect.poll(() => textOn(page)).toContain('Look! ')
  await page.locator('.ql-action').click()
  await friend.keyboard.type('There! ')
  await expect.poll(() => textOn(page)).toContain('There! ')
  await page.keyboard.type('https://b.example')
  await page.keyboard.press('Enter')
  // Lists each address together with the words it belongs to. A single entry ending in “>sea”
  // shows that the old link is replaced as a whole, and that neither of the friend's words became
  // part of it.
  const links = async () => (await here.admin.get(story.text)).body.$content.match(/https:[^>]*>[^<]*/g)
  await expect.poll(links).toEqual([expect.stringMatching(/b\.example.*>sea$/)])
})

test('whoever writes the caption of a picture goes on with it while a friend writes above', async () => {
  const card = `<figure class="ql-mediacard" data-type="image" data-meta_filename="a.meta.txt"><div class="ql-mediacard-container"><img src="a.png"></div></figure>`
  await here.admin.patch(story.text, { $content: `<p>The sea.</p>${card}` })
  const [page, friend] = [await edit(), await edit(story.ana)]
  await page.locator('.ql-mediacard').click()
  await page.locator('figcaption input:focus').waitFor()
  await page.keyboard.type('A b')
  await friend.keyboard.press('Control+Home')
  await friend.keyboard.type('Look! ')
  // The friend's words must have reached the page while the caption is only half typed. “oat” then
  // shows that the input kept its focus and content: a redrawn card would break up “A boat”.
  await eventually(() => textOn(page)).toContain('Look! The sea.')
  await page.keyboard.type('oat')
  await page.keyboard.press('Enter')
  await eventually(stored).toBe('Look! The sea.A boat')
})

test('whoever takes back a word goes on in its place', async () => {
  const page = await edit()
  // Five steps back put the cursor right behind “The”. Each undo must return it there or behind “
  // deep”, or the next word would land at the end of the line.
  for (const _letter of ' sea.') await page.keyboard.press('ArrowLeft')
  await page.getByRole('button', { name: 'Italic' }).click()
  await page.keyboard.type(' wide')
  await page.keyboard.press('Control+z')
  await page.keyboard.type(' deep')
  // the editor takes back together what was typed within a second
  await wait(1100)
  await page.keyboard.type(' red')
  await page.keyboard.press('Control+z')
  await page.keyboard.type(' blue')
  await eventually(stored).toBe('The deep blue sea.')
})

test.each([
  ['at once', ['Control+a', 'Delete'], 'Look! The sea. Deep'],
  ['letter by letter', ['ArrowLeft', ...Array(4).fill('Backspace')], 'The sea Deep.Look! '],
])(
  'whoever brings back what they removed %s goes on behind it, and a friend’s words stay',
  async (_how, keys, expected) => {
    const [page, friend] = [await edit(), await edit(story.ana)]
    for (const key of keys) await page.keyboard.press(key)
    // The friend has to see the removal before writing, so that “Look! ” is typed into the
    // shortened text and undo has to fit the old letters around it.
    await eventually(() => textOn(friend)).toBe(await textOn(page))
    await friend.keyboard.type('Look! ')
    await eventually(() => textOn(page)).toContain('Look! ')
    await page.keyboard.press('Control+z')
    await page.keyboard.type(' Deep')
    await eventually(() => textOn(friend)).toBe(expected)
  },
)

test('whoever takes back a word that a slow phone composed goes on in its place', async () => {
  const page = await edit()
  // Stretches timers of 1 ms to 500 ms and leaves the others as they are, so work that the page
  // puts off for a moment comes as late as on a slow phone. The pause of one second below lets
  // such work run in the middle of the composition.
  await page.evaluate(`const { setTimeout } = window
    window.setTimeout = (work, ms, ...rest) => setTimeout(work, ms === 1 ? 500 : ms, ...rest)`)
  for (const _letter of ' sea.') await page.keyboard.press('ArrowLeft')
  const device = await page.context().newCDPSession(page)
  await device.send('Input.imeSetComposition', { text: ' de', selectionStart: 3, selectionEnd: 3 })
  await wait(1000)
  await page.keyboard.insertText(' deep')
  await eventually(stored).toBe('The deep sea.')
  // One undo has to take back all of “ deep”, the composed “ de” included, and leave the cursor
  // behind “The”.
  await page.keyboard.press('Control+z')
  await page.keyboard.type(' blue')
  await eventually(stored).toBe('The blue sea.')
})

test('who restores a version while a save is under way, and types on at once, keeps the new words', async () => {
  const page = await edit()
  await page.keyboard.type(' It is deep.')
  await eventually(stored).toBe('The sea. It is deep.')
  const [is_saving, is_typed] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  // Holds each save until the new words are typed, and tells the test when the first one has been
  // sent. The restore is therefore pressed with a save under way, and “ And wide.” must not return
  // when that save is let through.
  await page.route('**/_api2/**', async (route) => {
    if (route.request().method() === 'PATCH') is_saving.resolve()
    if (route.request().method() === 'PATCH') await is_typed.promise
    await route.continue()
  })
  await page.keyboard.type(' And wide.')
  await page.getByRole('button', { name: 'History' }).last().click()
  const dialog = page.getByRole('dialog').last()
  await dialog.getByRole('combobox').selectOption({ index: 1 })
  await is_saving.promise
  await dialog.getByRole('button', { name: 'Restore this version' }).click()
  await dialog.waitFor({ state: 'detached' })
  await words(page).click()
  await page.keyboard.press('End')
  await page.keyboard.type(' Whales sing.')
  is_typed.resolve()
  await eventually(stored).toBe('The sea. Whales sing.')
})

test('who may not write any longer is told so, and readers find no way to write', async () => {
  const reader = await open()
  expect(await reader.getByRole('button', { name: 'Edit' }).count()).toBe(0)
  const page = await edit(story.ana)
  await here.admin.patch(`pages/${story.place}`, { $admins: ['authors/admin'] })
  // The page learns of the lost right by itself, without a reload. Only when the toolbar is gone
  // is the letter typed, and the pause leaves time for a save that must not come.
  await page.getByRole('toolbar').waitFor({ state: 'detached' })
  await page.keyboard.type('x')
  await wait(2500)
  expect(await stored()).toBe('The sea.')
})

test('people who end at once on lines of different speed lose nothing', async () => {
  const [slow, fast] = [await edit(), await edit(story.ana)]
  await slow.route('**/*', async (route) => {
    // Only saves are slow; the other requests pass at once, so the friend still sees “ It is
    // deep.” in time.
    if (route.request().method() === 'PATCH') await wait(1500)
    await route.continue()
  })
  await slow.keyboard.type(' It is deep.')
  await eventually(() => textOn(fast)).toBe('The sea. It is deep.')
  // Listening starts before the click so that the request can't be missed. It is reported when it
  // is sent, not when it arrives, so the friend's save can overtake the one still waiting.
  const sent = slow.waitForRequest((request) => request.method() === 'PATCH')
  await slow.getByRole('button', { name: 'Save' }).click()
  await sent
  await fast.keyboard.press('Control+End')
  await fast.keyboard.type(' And wide.')
  await fast.getByRole('button', { name: 'Save' }).click()
  await eventually(stored).toBe('The sea. It is deep. And wide.')
  // Longer than the 1.5 s for which a save is held, so an older text that arrives last would show
  // up in the check below.
  await wait(2500)
  expect(await stored()).toBe('The sea. It is deep. And wide.')
})

test('a text covers nothing but its own place, whatever its markup wants, for readers and for writers', async () => {
  const cover = '<a href="https://x.example" style="position: fixed; inset: 0; z-index: 9999">Log in</a>'
  const dialog = '<div class="_baseModal"><p>Password</p></div>'
  const card = `<figure class="ql-mediacard" data-type="text" data-meta_filename="a.meta.txt"><blockquote>${cover}${dialog}</blockquote></figure>`
  await here.admin.patch(story.text, { $content: `<p>The sea.</p>${cover}${dialog}${card}` })
  // Asks what lies on top 5 px inside each of the four corners of the window. If any of them
  // belongs to the editor's content, the markup has got out of its place.
  const covered = (page: Page) =>
    page.evaluate(`[5, innerWidth - 5].some((x) =>
      [5, innerHeight - 5].some((y) => document.elementFromPoint(x, y)?.closest('.ql-editor')))`)
  expect(await covered(await open())).toBe(false)
  expect(await covered(await edit())).toBe(false)
})

test('a word that somebody pastes on and on stops no page, of readers nor of writers', async () => {
  await here.admin.patch(story.text, {
    $content: `<p>${'a'.repeat(50_000)}</p><p>${'a '.repeat(25_000)}</p>`,
  })
  // against as many letters in words, which each browser lays out at once
  const times = (page: Page) =>
    words(page).evaluate((text) =>
      [...text.children].map((line) => {
        const began = performance.now()
        line.setAttribute('style', 'width: 300px')
        line.getBoundingClientRect()
        return performance.now() - began
      }),
    )
  for (const page of [await open(), await edit()]) {
    // Matches only the unbroken paragraph, as the other has a space between its letters.
    await words(page).getByText('aaa').waitFor()
    const [endless, short] = await times(page)
    expect(endless! / short!).toBeLessThan(20)
  }
})

test('a text with fixed spaces or a long address is drawn as any other', async () => {
  const link = `<a href="https://example.org/${'a'.repeat(3000)}">The sea</a>`
  // Fixed spaces give 1,600 letters without an ordinary space, and the address is long though its
  // visible words are short. Neither may be treated as an endless word: the link has to keep the
  // initial value of `font-kerning`.
  await here.admin.patch(story.text, { $content: `<p>${'The&nbsp;sea&nbsp;'.repeat(200)}${link}</p>` })
  const page = await open()
  await words(page).getByText('The sea').last().waitFor()
  expect(await page.evaluate(`getComputedStyle(document.querySelector('p a')).fontKerning`)).toBe('auto')
})

test('a text opens for writing in which one bold piece holds a hundred thousand others', async () => {
  await here.admin.patch(story.text, { $content: `<p><b>${'a<i>b </i>'.repeat(100_000)}</b></p><p>End</p>` })
  // “End” stands behind the huge paragraph, so it appears in the editor only if the whole text was
  // taken in.
  await words(await edit())
    .getByText('End')
    .waitFor()
})
