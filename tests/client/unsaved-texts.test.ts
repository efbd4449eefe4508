/*
 * Follows words from the keyboard to the server when something comes between: a cut line, an ended
 * login, a lost right, a moved or removed text. Most tests let Ana write through a wire that can
 * be cut and mended, end her login by the admin's request, and then compare what the server has
 * stored with what the pages show. The admin's requests get through while the wire is cut, so the
 * server can change behind the page's back. The order of cutting, typing, logging out and mending
 * decides which case is tested. Where nothing is expected to happen, a test first waits a while
 * and then reads once.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { lastSegment } from '../../common/paths.ts'
import { closings, relay_path } from '../../common/shared-texts.ts'
import { login, signUp, type Visitor } from '../support/api.ts'
import { addressOf, useClass } from '../support/class.ts'
import { addTask, beginToWrite, textOn, useText, writeNote } from '../support/text.ts'
import { layWire } from '../support/wire.ts'

/** Words that somebody has typed and that nobody has stored yet. */
const here = useClass()
const story = useText(here)
/**
 * Can be called on its own, so it is handed to expect.poll as it is. Without a path it reads the
 * text of `story`, with one the text at that path, and it answers with the words without their
 * paragraph tags.
 */
const { stored } = story

let ana: Visitor
let wire: Awaited<ReturnType<typeof layWire>>

// Many tests end Ana's login, so each begins with a fresh one and a whole wire. Vitest calls the
// returned function after the test.
beforeEach(async () => {
  ana = await login(here.server.url, 'authors/ana', 'secret')
  wire = await layWire(here.server.url)
  return () => wire.remove()
})

/** A device on which Ana has logged in once, and now writes. */
async function write() {
  const page = await here.browser.newPage()
  // localStorage belongs to an origin, so a page of the wire's address must be open before the
  // login can be put there. The reload then lets the program start with it.
  await page.goto(`${wire.url}/p/${story.place}`)
  await logIn(page, ana)
  await page.reload()
  await beginToWrite(page)
  return page
}
/**
 * Puts the login into the browser's storage and asks the server nothing. Pages of the same browser
 * context and address share it, so a login set on one page counts for the others too.
 */
const logIn = (page: Page, { credentials }: Visitor) =>
  page.evaluate((login) => localStorage.setItem('tokenpath', login), JSON.stringify(credentials))

/** Ana types without a line while her login ends, and is asked to log in once the line is back. */
async function loseLogin(page: Page) {
  // The line is cut before the typing, so these words can't reach the server while the login is
  // still good. The logout takes place during the break, and the page learns of it once the line
  // is mended.
  wire.cut()
  await page.keyboard.type(' It is deep.')
  await here.admin.post('authors/ana/_logout', { token: ana.credentials.token })
  wire.mend()
  await page.getByRole('dialog').getByRole('textbox').waitFor()
}

/** Answers the question for a login. The page is then loaded anew: a browser that closes just before may hang. */
async function logInAgain(page: Page) {
  await page.getByRole('dialog').getByRole('textbox').fill('secret')
  // Waiting begins before the key is pressed, as a quick load could otherwise be over before
  // anybody listens.
  const is_back = page.waitForEvent('load')
  await page.keyboard.press('Enter')
  await is_back
}

/** Answers with the questions that the browser asks before it leaves a page; they are answered with yes. */
function listenToQuestions(page: Page) {
  const questions: string[] = []
  // Once there is a listener, Playwright leaves the answer to it, and a dialog without one would
  // hold up the page.
  page.on('dialog', (dialog) => {
    questions.push(dialog.type())
    dialog.accept()
  })
  return questions
}

test('who leaves without a line is asked, and finds the words stored by the next page, but nobody else’s', async () => {
  const page = await write()
  const questions = listenToQuestions(page)
  wire.cut()
  await page.keyboard.type(' It is deep.')
  // Leaving with words that are not stored yet must bring up exactly one question, which the
  // listener accepts. The wire is still cut, so the words can only wait in the browser.
  await page.goto('about:blank')
  expect(questions).toEqual(['beforeunload'])
  await wait(1000) // the browser still tries to send them

  wire.mend()
  // nothing of ours runs there
  await page.goto(`${wire.url}/_api2/authors`)
  await logIn(page, await signUp(here.server.url, 'ben'))
  // Ben now uses the browser in which Ana's words wait. Once the network is quiet the page has had
  // its chance to send them, so a single look at the server is enough.
  await page.goto(wire.url, { waitUntil: 'networkidle' })
  expect(await stored()).toBe('The sea.')

  // The text changes while Ana's words wait, so they have to be joined to the new version and must
  // not bring back the old one.
  await here.admin.patch(story.text, { $content: '<p>The sea. A storm comes.</p>' })
  await logIn(page, ana)
  await page.reload()
  await expect.poll(stored).toContain(' It is deep.')
  // Where her words land is left open: they are taken out, and the rest must be the admin's
  // version.
  expect((await stored()).replace(' It is deep.', '')).toBe('The sea. A storm comes.')
  // A second load must not store them again. `replace` takes out only the first find, so a doubled
  // sentence would leave one behind and fail the comparison.
  await page.reload({ waitUntil: 'networkidle' })
  expect((await stored()).replace(' It is deep.', '')).toBe('The sea. A storm comes.')
  expect(questions).toHaveLength(1)
})

test('what somebody has left on a tablet gives no new password to whoever logs in there next', async () => {
  const left = { writer: 'authors/ana', save_format: 'raw', is_collaborative: false }
  // Two entries as a page might have left them, one for a password and one for a text. Both name
  // Ana as their writer, so her login alone doesn't tell them apart.
  const texts = [
    { ...left, path: 'authors/ana', field: '$password', text: 'known', stored: '_active' },
    { ...left, path: story.text, field: '$content', text: 'It rains.', stored: '<p>The sea.</p>' },
  ]
  const page = await here.browser.newPage()
  // The entries and the login are put in place on an address where the program's own pages don't
  // run, so the program finds them all at its first start.
  await page.goto(`${here.server.url}/_api2/authors`)
  await page.evaluate((texts) => {
    for (const [place, text] of texts.entries())
      localStorage.setItem(`waiting text ${place}`, JSON.stringify(text))
  }, texts)
  await logIn(page, ana)
  await page.goto(here.server.url)
  // The words of the second entry show that the waiting texts have been dealt with. Only then does
  // the login with the old password prove that the first entry changed nothing.
  await expect.poll(stored).toContain('It rains.')
  await login(here.server.url, 'authors/ana', 'secret')
})

test.each(['without a line', 'on an open page'])(
  'words whose login has ended %s are stored after the next, and friends who write on keep them',
  async (how) => {
    const page = await write()
    const friend = await story.edit()
    // Only one case cuts the wire. In the other the words may travel before the logout, so they
    // can be stored already or still be on their way when the login ends.
    if (how === 'without a line') wire.cut()
    await page.keyboard.type(' It is deep.')
    await here.admin.post('authors/ana/_logout', { token: ana.credentials.token })
    wire.mend()
    const dialog = page.getByRole('dialog')
    await dialog.getByRole('textbox').waitFor()
    // Read once, as the question for the login is already there: it must come without an alert
    // beside it.
    expect(await page.getByRole('alert').allTextContents()).toEqual([])
    await logInAgain(page)
    await expect.poll(stored).toBe('The sea. It is deep.')
    // A friend who has had the text open all along writes on after the words are stored. If their
    // page held an older version, its next save would take Ana's sentence away.
    await friend.keyboard.type(' Look!')
    await expect.poll(stored).toContain('Look!')
    expect(await stored()).toContain(' It is deep.')
  },
)

test.each(['page', 'next page'])(
  'a word whose login ended in the middle of it is whole on the %s after the next, also where friends wrote on',
  async (where) => {
    const page = await write()
    const friend = await story.edit()
    await page.keyboard.type(' It is de')
    // The first half of the word has to be on the friend's page before the line is cut. So `It is
    // de` is shared, and `ep.` exists only on Ana's page.
    await expect.poll(() => textOn(friend)).toBe('The sea. It is de')
    wire.cut()
    await page.keyboard.type('ep.')
    await here.admin.post('authors/ana/_logout', { token: ana.credentials.token })
    wire.mend()
    const password = page.getByRole('dialog').getByRole('textbox')
    await password.waitFor()
    await friend.keyboard.type(' Look!')
    if (where === 'page') {
      await logInAgain(page)
    } else {
      // The login is renewed behind the open question, and the page is then loaded anew with words
      // still waiting. It may ask before it leaves, and the listener says yes.
      listenToQuestions(page)
      await logIn(page, await login(here.server.url, 'authors/ana', 'secret'))
      await page.reload()
    }
    // Takes both orders, `It is deep. Look!` and `It is Look! deep.`, as the friend writes at the
    // same place. A torn word such as `de Look!ep.` doesn't match, and the anchors allow nothing
    // before or after.
    const whole = /^The sea\. It is( deep\.| Look!){2}$/
    await expect.poll(stored).toMatch(whole)
    await wait(1000) // nothing comes a second time
    for (const text of [stored(), textOn(page), textOn(friend)]) expect(await text).toMatch(whole)
  },
)

test.each([
  ['page', 'along with their project'],
  ['slow page', 'along with their project'],
  ['next page', 'along with their project'],
  ['slow page', 'back to their writer, whose right has ended'],
])(
  'words that wait for a login on the %s go %s, and not into another project at its address',
  async (where, whither) => {
    const is_hidden = whither.startsWith('back')
    // Ana may write only because she is named here. In the case where her right ends, a later
    // change takes her off this list.
    const fields = { $status: 'private', $admins: ['authors/admin', 'authors/ana'] }
    const project = await here.makeProject(fields)
    const text = await addTask(here, project)
    await here.admin.post('spaces/_create', { title: 'There', requested_slug: 'there', $status: 'public' })
    const address = wire.url + addressOf(project, { type: 'notes_todo' })
    const page = await here.browser.newPage()
    listenToQuestions(page)
    await page.goto(wire.url)
    await logIn(page, ana)
    await page.goto(address)
    await page.getByRole('article').getByRole('button', { name: 'Open' }).click()
    await beginToWrite(page)
    wire.cut()
    await page.keyboard.type(' It is deep.')
    await here.admin.post('authors/ana/_logout', { token: ana.credentials.token })
    const password = page.getByRole('dialog').getByRole('textbox')
    if (where !== 'next page') {
      wire.mend()
      // The open pages get their line back and ask for the login. The next page is left while the
      // wire is still cut, so its words wait in the browser's storage.
      await password.waitFor()
    } else await page.goto('about:blank')
    // what it asks without a login is answered after the next one
    if (where === 'slow page')
      await page.route(`**/_api2/${project}`, async (route) => {
        // The answer is fetched at once, while the project is still at its old address, and only
        // its delivery is held up. A request without Ana's login waits until a new login is stored
        // and 300 ms longer, so the outdated answer arrives after it.
        const response = await route.fetch()
        if (!route.request().headers().authorization?.includes('ana')) {
          await page.waitForFunction(() => localStorage.getItem('tokenpath'))
          await wait(300)
        }
        await route.fulfill({ response })
      })
    const move = { path_to_destination_type: 'spaces/there/projects', remove_source: true }
    // The order matters: the project moves away, Ana's right ends in the one case, and then a new
    // project takes the old address, as the comparison confirms. It gets a task too, so words that
    // followed the address instead of the project would have a text to land in.
    await here.admin.post(`${project}/_copy`, move)
    if (is_hidden) await here.admin.patch(project.replace('class', 'there'), { $admins: ['authors/admin'] })
    expect(await here.makeProject({ ...fields, requested_slug: lastSegment(project) })).toBe(project)
    await addTask(here, project)
    wire.mend()
    if (is_hidden) {
      // Here the login is followed by a dialog with Ana's words. logInAgain would wait for a load
      // first, so the password is entered by hand.
      await password.fill('secret')
      await page.keyboard.press('Enter')
      await page.getByRole('dialog').getByText('The sea. It is deep.').waitFor()
    } else if (where !== 'next page') {
      await logInAgain(page)
    } else {
      await page.goto(`${wire.url}/_api2/authors`)
      await logIn(page, await login(here.server.url, 'authors/ana', 'secret'))
      await page.goto(address)
    }
    const end = is_hidden ? '' : ' It is deep.'
    // The moved text has the same path but for its space, hence the replaced `class`. It gets the
    // words, or stays as it was if Ana may no longer write there.
    await expect.poll(() => stored(text.replace('class', 'there'))).toBe(`The sea.${end}`)
    expect(await stored(text)).toBe('The sea.')
    // the page may just be asking for something
    await page.unrouteAll({ behavior: 'ignoreErrors' })
  },
)

test('whoever stays for words that a full server refused at their logout can go on', async () => {
  const page = await write()
  // Only PATCH requests are refused, with the error code of a full disk. Everything else goes
  // through, so the page itself works on.
  await page.route('**/_api2/**', (route) =>
    route.request().method() === 'PATCH'
      ? route.fulfill({ status: 500, json: { code: 'ENOSPC' } })
      : route.continue(),
  )
  await page.keyboard.type(' It is deep.')
  await page.getByRole('banner').getByTitle('ana').click()
  // The click brings up a question of the browser, so waiting for it starts beforehand. Dismissing
  // it means to stay.
  const question = page.waitForEvent('dialog')
  await page.getByRole('button', { name: 'log out', exact: true }).click()
  await (await question).dismiss()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await textOn(page)).toContain('It is deep.')
})

test('words of a text that was removed before the next login can be copied after it', async () => {
  const page = await write()
  await loseLogin(page)
  // The text goes while the page is asking for the login, so afterwards there is no place left to
  // store the words in.
  await here.admin.delete(story.text)
  await page.getByRole('dialog').getByRole('textbox').fill('secret')
  await page.keyboard.press('Enter')
  const words = page.getByRole('dialog').getByText('The sea. It is deep.')
  await words.waitFor()
  await wait(3000) // who has logged in gets the page anew
  // Had the page been loaded anew within those three seconds, the dialog would be gone. It has to
  // be the only one, and to stay until it is closed.
  expect([await words.isVisible(), await page.getByRole('dialog').count()]).toEqual([true, 1])
  const is_back = page.waitForEvent('load')
  await page.keyboard.press('Escape')
  await is_back
  // After the load that follows Escape, the words are not offered a second time.
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
})

test('a refusal from before the login that comes after it takes no words away', async () => {
  const page = await write()
  // Stands between the page and the server. With a handler for the server's close, Playwright no
  // longer passes it on, so the last line does that. A refusal is held back until a new login is
  // stored and a second longer, so it comes late; other closings pass at once.
  await page.routeWebSocket(/path_to_meta/, (line) =>
    line.connectToServer().onClose(async (code, reason) => {
      if (code === closings.not_allowed) {
        await page.waitForFunction(() => localStorage.getItem('tokenpath'))
        await wait(1000)
      }
      await line.close({ code, reason })
    }),
  )
  // The route holds only for connections that are opened after it, so the page has to connect
  // anew.
  await page.reload()
  await beginToWrite(page)
  const friend = await story.edit()
  await page.keyboard.type(' It is deep.')
  await here.admin.post('authors/ana/_logout', { token: ana.credentials.token })
  await logInAgain(page)
  await expect.poll(stored).toBe('The sea. It is deep.')
  await friend.keyboard.type(' Look!')
  // Both sentences are expected in either order, as the friend's caret may stand before or after
  // Ana's words.
  await expect.poll(stored).toMatch(/^The sea\.( It is deep\.| Look!){2}$/)
})

test('words whose login has ended are not stored by somebody else who logs in there', async () => {
  const page = await write()
  let refused = 0
  // Counts the closed connections of this kind. Each new attempt opens a connection of its own, so
  // the number tells how often the page was turned away.
  page.on('websocket', (line) => line.url().includes('path_to_meta') && line.on('close', () => refused++))
  wire.cut()
  await page.keyboard.type(' It is deep.')
  await here.admin.post('authors/ana/_logout', { token: ana.credentials.token })
  // one that began before the line was back may be the first to get through
  refused = 0
  wire.mend()
  await page.getByRole('dialog').getByRole('textbox').waitFor()
  // first with the login that has ended, then without one
  await expect.poll(() => refused).toBeGreaterThan(1)
  await logIn(page, await signUp(here.server.url, 'ben'))
  await page.reload({ waitUntil: 'networkidle' })
  expect(await stored()).toBe('The sea.')
  await logIn(page, await login(here.server.url, 'authors/ana', 'secret'))
  await page.reload()
  await expect.poll(stored).toBe('The sea. It is deep.')
})

test('whoever closes the question for a login reads that their words are not saved', async () => {
  const page = await write()
  // The page's clock is installed before the login is lost, so the test can move its timers on.
  await page.clock.install()
  await loseLogin(page)
  await page.keyboard.press('Escape')
  const notice = page.locator('._toast', { hasText: 'You must register or log in' })
  // Each try moves the page's clock on by a second and then counts, so a notice that comes after a
  // delay needs no real waiting. It must be there exactly once.
  await expect.poll(async () => (await page.clock.runFor(1000), notice.count())).toBe(1)
})

test('whose login ends where everybody may write goes on as a visitor', async () => {
  // The right to write is given before Ana begins, so she still has it as a visitor when her login
  // ends.
  await here.admin.patch(`pages/${story.place}`, { $admins: 'everyone' })
  const page = await write()
  await loseLogin(page)
  await page.keyboard.press('Escape')
  // The question is closed without an answer, and the words are stored all the same.
  await expect.poll(stored).toBe('The sea. It is deep.')
  const friend = await story.edit()
  await friend.keyboard.type(' Look!')
  // Ana goes to the start of the text while the friend's words stand at its end, so the expected
  // sentence shows both sides still writing into one text.
  await page.keyboard.press('Control+Home')
  await page.keyboard.type('Oh! ')
  await expect.poll(stored).toBe('Oh! The sea. It is deep. Look!')
  expect(await page.getByRole('alert').allTextContents()).toEqual([])
})

test('whoever closes a question writes on where they were', async () => {
  await here.admin.patch(`pages/${story.place}`, { $admins: 'everyone' })
  const page = await write()
  await loseLogin(page)
  await page.keyboard.press('Escape')
  // The focus must come back by itself, as nothing is clicked before typing. ` Look!` ends up last
  // only if the caret is also where it was.
  await page.locator('.ql-editor:focus').waitFor()
  await page.keyboard.type(' Look!')
  await expect.poll(stored).toBe('The sea. It is deep. Look!')
})

test('who comes back from a dialog goes on between the same letters, though a friend wrote before them', async () => {
  const [page, friend] = [await write(), await story.edit()]
  // Four steps to the left from the end put the caret before `sea.`, four letters from the start.
  for (const _letter of 'sea.') await page.keyboard.press('ArrowLeft')
  await page.getByRole('button', { name: 'emoji' }).click()
  await page.getByRole('dialog').waitFor()
  await friend.keyboard.press('Home')
  await friend.keyboard.type('Look! ', { delay: 100 })
  // The friend's six letters must have arrived while the dialog is open. The caret then belongs at
  // place 10; one put back at place 4 would split `Look!`.
  await expect.poll(() => textOn(page)).toBe('Look! The sea.')
  await page.keyboard.press('Escape')
  await page.locator('.ql-editor:focus').waitFor()
  await page.keyboard.type('deep ')
  await expect.poll(stored).toBe('Look! The deep sea.')

  // a long press on a tablet chooses a word, and gives the text the focus by that
  const chosen = await page.evaluate(`(() => {
    document.activeElement.blur()
    getSelection().setBaseAndExtent(...[0, 4].flatMap((at) => [document.querySelector('.ql-editor p').firstChild, at]))
    return String(getSelection())
  })()`)
  expect(chosen).toBe('Look')
})

test('what a script changes in a text stays beside the words of a visitor whose login has ended, and of friends', async () => {
  await here.admin.patch(`pages/${story.place}`, { $admins: 'everyone' })
  const page = await write()
  await loseLogin(page)
  // Does what a script would do: reads the text, adds a sentence and sends it with the content it
  // started from. Any status but 200 lets the poll call it again, and each call reads anew, so it
  // never builds on outdated content.
  const addStorm = async () => {
    const { $content } = (await here.admin.get(story.text)).body
    const changed = { $content: $content.replace('</p>', ' A storm.</p>') }
    return (await here.admin.patch(story.text, changed, { $content })).status
  }
  await expect.poll(addStorm).toBe(200)
  await page.keyboard.press('Escape')
  const friend = await story.edit()
  await friend.keyboard.type(' Look!')
  // The three sentences may stand in any order. They have 12, 9 and 6 letters with their spaces,
  // and the 27 at the end leaves no room for a repeated one or for anything else.
  const whole = /^The sea\.(?=.* It is deep\.)(?=.* A storm\.)(?=.* Look!).{27}$/
  for (const text of [stored, () => textOn(page), () => textOn(friend)])
    await expect.poll(text).toMatch(whole)
})

test('a break that mends itself rings no alarm', async () => {
  const page = await write()
  await page.clock.install()
  wire.cut()
  await page.keyboard.type(' It is deep.')
  // Twelve seconds pass on the page's clock while the wire is cut. Neither then nor after the
  // mending may a notice show.
  await page.clock.runFor(12_000)
  expect(await page.locator('._toast').count()).toBe(0)
  wire.mend()
  await expect.poll(stored).toBe('The sea. It is deep.')
  expect(await page.locator('._toast').count()).toBe(0)
})

test.each(['page', 'project'])(
  'who may not write in a %s any more since they were away reads it once, and can copy their words',
  async (kind) => {
    let [folder, text] = [`pages/${story.place}`, story.text]
    let page: Page
    if (kind === 'page') page = await write()
    else {
      // Ana is a contributor here and not an admin, so the project case takes away another kind of
      // right. The change below clears both lists to cover either.
      folder = await here.makeProject({ $admins: ['authors/admin'], $contributors: ['authors/ana'] })
      text = await addTask(here, folder)
      page = await writeNote(here, folder, ana, wire.url)
    }
    wire.cut()
    await page.keyboard.type(' It is deep.')
    await here.admin.patch(folder, { $admins: ['authors/admin'], $contributors: [] })
    wire.mend()
    const dialog = page.getByRole('dialog')
    await dialog.getByText('You can no longer work here').waitFor()
    await dialog.getByText('The sea. It is deep.').waitFor()
    // Gives a notice time to appear beside the dialog. What she can no longer do should be told
    // once, in the dialog alone.
    await wait(1000)
    expect(await page.locator('._toast').allTextContents()).toEqual([])
    expect(await stored(text)).toBe('The sea.')
  },
)

test.each([0, 400])(
  'who writes without a pause is saved all the same, though answers take %i ms',
  async (delay) => {
    const page = await here.browser.newPage()
    await page.routeWebSocket(new RegExp(relay_path), (line) => {
      const relay = line.connectToServer()
      // Only messages from the server to the page are delayed; the other way stays quick. The
      // delay is the same for each, so their order is kept.
      relay.onMessage((message) => void setTimeout(() => line.send(message), delay))
    })
    await page.goto(`${here.server.url}/p/${story.place}`)
    await logIn(page, ana)
    await page.reload()
    await beginToWrite(page)
    // Fifty letters with 200 ms between them make at least ten seconds of writing. A save that
    // waited for a longer pause would not come before the end.
    for (let letter = 0; letter < 50; letter++) {
      await page.keyboard.type('a')
      await wait(200)
    }
    // Read once, right after the last letter: polling would also count what is saved when the
    // typing is over. More than 20 of the 50 letters must have been stored by then.
    expect((await stored()).length).toBeGreaterThan('The sea.'.length + 20)
  },
)

test.each(['ana', 'ben'])(
  'what ana typed in a field and in a chat until her login ended is hers when %s logs in',
  async (next) => {
    const project = await here.makeProject()
    // The title is the project's path, which gives the button for the talk a name of its own.
    const talk = { title: project, requested_slug: 'talk', $status: 'public', linked_project_path: project }
    await here.admin.post('chats/_create', { ...talk, $admins: 'everyone' })
    const page = await here.visit('/')
    listenToQuestions(page)
    await logIn(page, ana)
    await page.goto(here.server.url + addressOf(project, { type: 'chats' }))
    const openTalk = () => page.getByRole('button', { name: project }).click()
    await openTalk()
    await page.locator('._messageInput .ql-editor').click()
    await page.keyboard.type('Who feeds the hens?')
    await page.getByRole('button', { name: 'Add', exact: true }).first().click()
    await page.locator('[role=dialog] .ql-editor:focus').waitFor()
    // Ana now has words in two places at once, a message that isn't sent and a description that
    // isn't saved.
    await page.keyboard.type('All about our hens.')

    // A second page of the same context shares the storage. Taking the login away there ends it
    // for the first page too, which has to notice by itself.
    const other = await page.context().newPage()
    await other.goto(`${here.server.url}/_api2/authors`)
    await other.evaluate(() => localStorage.removeItem('tokenpath'))
    await page.getByText('You are no longer logged in').waitFor()
    const is_back = page.waitForEvent('load')
    await logIn(other, next === 'ana' ? ana : await signUp(here.server.url, next))
    await is_back
    // Read once after the load, so a description that belongs to Ana must be stored by then. The
    // poll below repeats only the look at the chat's field.
    const { description } = (await here.admin.get(project)).body
    await openTalk()
    const message = page.locator('._messageInput .ql-editor')
    // Ana gets both texts back. Ben finds an empty field, and nothing of hers is stored under his
    // login.
    const expected = next === 'ana' ? ['<p>All about our hens.</p>', 'Who feeds the hens?'] : [undefined, '']
    await expect.poll(async () => [description, (await message.innerText()).trim()]).toEqual(expected)
  },
)
