/*
 * Drives the capture pane in a touch browser of phone size and checks what then lies on the
 * server: films, sound recordings and photos, with their authors. A typical test makes a project,
 * opens the pane on it, records or takes a photo by tapping, saves, and reads the stored record
 * back as admin through mediaOf. Where the microphone, the camera or the recorder has to behave in
 * a special way, a script replaces the browser's own function and the page is loaded again so that
 * the pane starts with the replacement. The last test leaves the pane out and runs the colour
 * effects on a painted canvas.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { ContentPath, Fields, FileRecord } from '../../common/records.ts'
import { createEffects } from '../../client/src/capture/effects/effects.ts'
import { fresh, signUp } from '../support/api.ts'
import { addressOf, useClass } from '../support/class.ts'
import { addModule } from '../support/in-browser.ts'

/**
 * Shared by the tests of the file. Those that open a camera make a project of their own, which
 * keeps their media apart, because mediaOf accepts a project with exactly one.
 */
const here = useClass()

const phone = { viewport: { width: 390, height: 844 }, hasTouch: true }
/**
 * Without further fields the pane starts with photos. A field such as mode: 'video' opens it in
 * that mode at once and saves a tap on the tab.
 */
const openCamera = (project: ContentPath, pane: Fields = {}) =>
  here.openPanes(project, [{ type: 'capture', ...pane }], phone)

/**
 * The match is exact because 'Capture' is also a part of 'Close – Capture', and Playwright refuses
 * to act on a name that fits two buttons. tap() needs the hasTouch of the phone settings.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).tap()

/** The one media of a project, once it is there and the server has looked into it. */
async function mediaOf(project: string) {
  const read = async (): Promise<FileRecord[]> => (await here.admin.get(project)).body.$files
  // until then they are an empty record
  await expect.poll(async () => (await read()).map(({ $infos }) => Boolean($infos?.size))).toEqual([true])
  // The poll compares with [true], so a second media in the project fails it just as a missing one
  // does. Once it has passed, the first record exists.
  return (await read())[0]!
}

test('a film outlives its pane, and everybody sees it once it is saved', async () => {
  const project = await here.makeProject()
  const page = await openCamera(project)
  await page.getByTitle('Video', { exact: true }).tap()
  // Taken before the tap, so that the span up to the closed pane is at least as long as the
  // recording.
  const began = Date.now()
  await press(page, 'Record video')
  await page.getByText('3 sec').waitFor()
  await press(page, 'Close – Capture')
  await page.getByText('Choose').waitFor()
  // Upper limit for the film's length in seconds. If 'Choose' shows up 4.2 seconds after the
  // start, the limit is 5.2, and a recording that ran on after its pane was closed would go beyond
  // it.
  const longest = (Date.now() - began) / 1000 + 1

  await press(page, 'Capture')
  await page.locator('.plyr video').waitFor()
  // The duration is NaN until the video has loaded its metadata, and NaN is not greater than 2.5,
  // so the poll below keeps asking until there is a number.
  const length = () => page.evaluate("document.querySelector('.plyr video').duration")
  await expect.poll(length).toBeGreaterThan(2.5)
  // The wait has to begin before the page is asked to close, or the dialog could come unnoticed.
  // Dismissing it keeps the page open, with the unsaved film in it, for the steps that follow.
  const asks = page.waitForEvent('dialog')
  const closing = page.close({ runBeforeUnload: true })
  expect((await asks).type()).toBe('beforeunload')
  await (await asks).dismiss()
  await closing

  // This second page is open before the key saves the film, so the film has to arrive in a list
  // that is already on the screen.
  const other = await here.openPanes(project, [{ type: 'collect' }], phone)
  await page.keyboard.press('Space')
  await other.locator('[data-key]').waitFor()
  const { $type, $origin, $infos } = await mediaOf(project)
  expect({ $type, $origin, width: $infos!.width }).toEqual({
    $type: 'video',
    $origin: 'capture',
    width: 1280,
  })
  expect($infos!.duration).toBeLessThan(longest)
})

test.each([
  { with_sound: false, name: 'a film without sound outlives its microphone' },
  { with_sound: true, name: 'a film with sound ends with its microphone, and is kept' },
])('$name', async ({ with_sound }) => {
  const project = await here.makeProject()
  const page = await openCamera(project, { mode: 'video' })
  // Keeps hold of the audio tracks that the page gets, clones included, since a clone lives on
  // when its original is stopped. unplug() then ends them. stop() fires no 'ended' event by
  // itself, so the script sends one, as a pulled cable would. From then on a request for sound
  // fails with NotFoundError, the answer for a device that is not there.
  await page.addInitScript(`
    const { mediaDevices } = navigator
    const sounds = []
    const remember = (track) => (track.kind === 'audio' && sounds.push(track), track)
    const { clone } = MediaStreamTrack.prototype
    MediaStreamTrack.prototype.clone = function () { return remember(clone.call(this)) }
    const open = mediaDevices.getUserMedia.bind(mediaDevices)
    mediaDevices.getUserMedia = async (wanted) => {
      if (wanted.audio && window.is_unplugged) throw new DOMException('', 'NotFoundError')
      const stream = await open(wanted)
      stream.getTracks().forEach(remember)
      return stream
    }
    window.unplug = () => {
      window.is_unplugged = true
      for (const track of sounds) {
        track.stop()
        track.dispatchEvent(new Event('ended'))
      }
    }
  `)
  // An added script runs in documents that are loaded afterwards, and the pane was opened before
  // it was added.
  await page.reload()
  // Sound is switched on at the start, so this tap turns it off for the film.
  if (!with_sound) await page.getByText('With sound').tap()
  await press(page, 'Record video')
  await page.getByText('2 sec').waitFor()
  await page.evaluate('unplug()')
  // With sound the recording has to end by itself, so nothing presses stop in that case. Without
  // sound it must run on to 4 seconds although the microphone has gone.
  if (!with_sound) {
    await page.getByText('4 sec').waitFor()
    await press(page, 'Stop recording')
  }
  await press(page, 'Save')
  const { $type, $infos } = await mediaOf(project)
  expect($type).toBe('video')
  // Half a second below the moment when the recording ended: at 2 seconds with sound, at 4
  // without.
  expect($infos!.duration).toBeGreaterThan(with_sound ? 1.5 : 3.5)
})

test('whoever records without a line can watch the film before it is saved', async () => {
  const page = await openCamera(await here.makeProject())
  await page.getByTitle('Video', { exact: true }).tap()
  // The pane has to be there before the line is cut. Whatever the recording and the player need
  // must have been loaded by then.
  await page.getByRole('button', { name: 'Record video' }).waitFor()
  await page.context().setOffline(true)
  await press(page, 'Record video')
  await page.getByText('1 sec').waitFor()
  await press(page, 'Stop recording')
  await page.locator('.plyr video').waitFor()
})

test('a film goes on when the tablet is turned, and plays everywhere', async () => {
  const project = await here.makeProject()
  const page = await openCamera(project, { mode: 'video' })
  // A canvas plays the camera: 640 by 360 and blue at first, 360 by 640 and red once turn() has
  // run, two seconds after the recorder starts. Setting the size of a canvas wipes it, so draw()
  // repeats every 30 milliseconds, and its square of 640 covers both shapes. Sound still comes
  // from the real function. The recorder is asked for Opus wherever the page names AAC, and the
  // page is told that its own wish is supported.
  await page.addInitScript(`
    const camera = Object.assign(document.createElement('canvas'), { width: 640, height: 360 })
    const draw = () => {
      const context = camera.getContext('2d')
      context.fillStyle = camera.width > 600 ? 'blue' : 'red'
      context.fillRect(0, 0, 640, 640)
    }
    setInterval(draw, 30)
    const turn = () => Object.assign(camera, { width: 360, height: 640 })
    const { mediaDevices } = navigator
    const open = mediaDevices.getUserMedia.bind(mediaDevices)
    mediaDevices.getUserMedia = async ({ video, audio }) => {
      const sound = audio ? (await open({ audio })).getTracks() : []
      const picture = video ? camera.captureStream(30).getTracks() : []
      for (const track of picture) track.getSettings = () => ({})
      return new MediaStream([...sound, ...picture])
    }
    // this Chromium writes H.264, and no AAC
    const known = (type) => type?.replace('mp4a.40.2', 'opus')
    const Recorder = MediaRecorder
    window.MediaRecorder = class extends Recorder {
      static isTypeSupported = (type) => Recorder.isTypeSupported(known(type))
      constructor(stream, options) { super(stream, { ...options, mimeType: known(options.mimeType) }) }
      start(piece) {
        super.start(piece)
        // by the page's own clock: from outside it may come two seconds late
        setTimeout(turn, 2000)
      }
    }
  `)
  await page.reload()
  await press(page, 'Record video')
  await page.getByText('6 sec').waitFor()
  await press(page, 'Stop recording')
  await press(page, 'Save')
  const { $media_filename, $infos } = await mediaOf(project)
  // The stored size is the one after the turn, though the film began 640 wide.
  expect($infos).toMatchObject({ width: 360, height: 640 })
  const bytes = await readFile(path.join(here.server.content, project, $media_filename!))
  // 'avc1' marks H.264 pictures. 'moof' heads a fragment in an MP4 that is written piece by piece,
  // so its absence shows that the stored file is no longer in fragments.
  expect([bytes.includes('avc1'), bytes.includes('moof')]).toEqual([true, false])
  // Looks at the film at 0.2 seconds, before the turn, and at 4, well after it. The picture is
  // squeezed to 300 by 150, the default size of a canvas, and its middle point is read. The
  // threshold of 200 leaves room for what compression does to the colours.
  const shown = await page.evaluate(`(async () => {
    const film = Object.assign(document.createElement('video'), { src: '/${project}/${$media_filename}' })
    const canvas = document.createElement('canvas')
    const colourAt = async (seconds) => {
      film.currentTime = seconds
      await new Promise((resolve) => (film.onseeked = resolve))
      canvas.getContext('2d').drawImage(film, 0, 0, 300, 150)
      const [red, , blue] = canvas.getContext('2d').getImageData(150, 75, 1, 1).data
      return red > 200 ? 'red' : blue > 200 ? 'blue' : 'black'
    }
    return [await colourAt(0.2), await colourAt(4)]
  })()`)
  expect(shown).toEqual(['blue', 'red'])
})

test('a photo that the server refuses is still there', async () => {
  const project = await here.makeProject()
  const page = await openCamera(project)
  const refusal = { status: 500, json: { code: 'ENOSPC' } }
  // With times: 1 the route answers a single upload, and the next one reaches the server.
  await page.route('**/_upload', (route) => route.fulfill(refusal), { times: 1 })
  await press(page, 'Take a photo')
  await press(page, 'Save')
  await page.getByText('It is still here').waitFor()
  // The second attempt. The first Save was refused, so the one stored media must come from this
  // button, which also has to set fav.
  await press(page, 'Add to favorites')
  const { $type, fav, $media_filename } = await mediaOf(project)
  expect([$type, fav]).toEqual(['image', true])
  // The button had to wait for the camera's first picture.
  const { channels } = await sharp(path.join(here.server.content, project, $media_filename!)).stats()
  // The green channel runs from 0 to 255, and a wholly black picture would have a mean of 0.
  expect(channels[1]!.mean).toBeGreaterThan(50)
})

test.each(['Login', 'Create an account'])('a photo is kept while whoever took it uses "%s"', async (way) => {
  const name = fresh(way === 'Login' ? 'noa' : 'lou')
  // To log in, the account has to exist beforehand. The other way creates it in the form, and
  // making it here would take the name.
  if (way === 'Login') await signUp(here.server.url, name)
  const project = await here.makeProject()
  const page = await openCamera(project)
  const questions: string[] = []
  // Notes the browser's dialogs and accepts them, since an unanswered one would block the page.
  // The list must stay empty: logging in may not ask whether to leave the page.
  page.on('dialog', (question) => {
    questions.push(question.type())
    question.accept()
  })
  await press(page, 'Take a photo')
  await page.getByRole('button', { name: 'Save', exact: true }).waitFor()
  await page.getByRole('banner').getByRole('button', { name: 'Login' }).tap()
  await page.getByRole('dialog').getByText(way, { exact: true }).first().tap()
  await page.getByLabel('Name or nickname').fill(name)
  if (way === 'Login') await page.getByRole('dialog').getByRole('button', { name }).tap()
  // In the 'Login' case this has to be the password that signUp gives to its accounts.
  await page.getByLabel('Password', { exact: true }).fill('secret')
  await page.keyboard.press('Enter')
  await page.getByRole('banner').getByTitle(name).waitFor()
  // While the dialog is open it could catch the tap that is meant for Save.
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await press(page, 'Save')
  const { $authors } = await mediaOf(project)
  // Nobody was logged in when the photo was taken, so it gets the account that logged in before it
  // was saved.
  expect([$authors, questions]).toEqual([[expect.stringMatching(/^authors\/(noa|lou)/)], []])
})

test.each([
  { ends: false, took: 'a photo' },
  { ends: true, took: 'a film that still runs' },
])('whoever logs out with $took on the page can still save it', async ({ ends }) => {
  const project = await here.makeProject()
  const name = fresh('mia')
  const mia = await signUp(here.server.url, name)
  const page = await here.visit(addressOf(project, { type: 'capture' }), mia, phone)
  if (ends) await page.getByTitle('Video', { exact: true }).tap()
  await press(page, ends ? 'Record video' : 'Take a photo')
  // Shows that the photo is taken, or that the film is running, before the log out begins.
  await page.getByRole('button', { name: ends ? 'Stop recording' : 'Save', exact: true }).waitFor()
  await page.getByRole('banner').getByTitle(name).tap()
  await press(page, 'log out')
  if (ends) await press(page, 'Stop recording')
  await press(page, 'Save')
  // At the time of saving nobody is logged in, and the author is still the account that was there
  // when the capture began.
  expect((await mediaOf(project)).$authors).toEqual([mia.credentials.token_path])
})

test('a photo is by whoever took it, though somebody else logs in on the tablet before it is saved', async () => {
  const project = await here.makeProject()
  const names = [fresh('mia'), fresh('ben')] as const
  // Both accounts are made, but the login of the first is enough here: the second one logs in by
  // hand further down.
  const [mia] = await Promise.all(names.map((name) => signUp(here.server.url, name)))
  const page = await here.visit(addressOf(project, { type: 'capture' }), mia, phone)
  await press(page, 'Take a photo')
  await page.getByRole('button', { name: 'Save', exact: true }).waitFor()
  await page.getByRole('banner').getByTitle(names[0]).tap()
  await press(page, 'log out')
  await page.getByRole('banner').getByRole('button', { name: 'Login' }).tap()
  await page.getByLabel('Name or nickname').fill(names[1])
  await page.getByRole('dialog').getByRole('button', { name: names[1] }).tap()
  await page.getByLabel('Password', { exact: true }).fill('secret')
  await page.keyboard.press('Enter')
  await page.getByRole('banner').getByTitle(names[1]).waitFor()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await press(page, 'Save')
  // Unlike a photo taken by nobody in particular, this one has an author already, and a later
  // login doesn't replace it.
  expect((await mediaOf(project)).$authors).toEqual([mia!.credentials.token_path])
})

test('a photo waits for its decision while another window logs out and in again', async () => {
  const project = await here.makeProject()
  const mia = await signUp(here.server.url, fresh('mia'))
  const page = await here.visit(addressOf(project, { type: 'capture' }), mia, phone)
  await press(page, 'Take a photo')
  await page.getByRole('button', { name: 'Save', exact: true }).waitFor()
  const other = await page.context().newPage()
  // A plain text file of the same origin shares localStorage with the camera page without running
  // the app a second time. The browser reports a change of storage to the other windows, not to
  // the one that makes it.
  await other.goto(`${here.server.url}/robots.txt`)
  const ended = page.getByRole('dialog', { name: 'You are no longer logged in' })
  await other.evaluate(() => localStorage.removeItem('tokenpath'))
  await ended.waitFor()
  // Puts back the same credentials as JSON. The dialog has to close without a tap, and the photo
  // must still be waiting behind it.
  await other.evaluate((login) => localStorage.setItem('tokenpath', login), JSON.stringify(mia.credentials))
  await ended.waitFor({ state: 'detached' })
  await press(page, 'Save')
  expect((await mediaOf(project)).$authors).toEqual([mia.credentials.token_path])
})

test('tablets that know no WebM record as well', async () => {
  const project = await here.makeProject()
  const page = await openCamera(project, { mode: 'audio' })
  // Denies the types that contain 'webm' and passes the others to the browser, so that the page
  // has to choose another format.
  await page.addInitScript(`
    const knows = MediaRecorder.isTypeSupported
    MediaRecorder.isTypeSupported = (type) => !type.includes('webm') && knows(type)
  `)
  await page.reload()
  await press(page, 'Record audio')
  await page.getByText('2 sec').waitFor()
  await press(page, 'Stop recording')
  await press(page, 'Save')
  const { $media_filename, $type, $infos } = await mediaOf(project)
  expect([$media_filename!.split('.').at(-1), $type]).toEqual(['m4a', 'audio'])
  expect($infos!.duration).toBeGreaterThan(1.5)
  // Players that find no index don't know the length of what was written piece by piece.
  const file = await readFile(path.join(here.server.content, project, $media_filename!))
  // 'mvex' announces fragments, and 'stts' is the table of sample times. Both are searched in the
  // first 2000 bytes, where a player begins to read: a table found at 700 counts, one at 90000
  // doesn't, and neither does -1 for a missing one.
  expect(['mvex', 'stts'].map((list) => file.indexOf(list) > 0 && file.indexOf(list) < 2000)).toEqual([
    false,
    true,
  ])
})

test('Back leads out of the camera', async () => {
  const page = await here.openPanes(await here.makeProject(), [], phone)
  await press(page, 'Capture')
  await page.getByTitle('Video', { exact: true }).tap()
  await page.getByRole('button', { name: 'Record video' }).waitFor()
  // Changing to video is a step of its own in the history. The first Back returns to photos, the
  // second closes the pane.
  await page.goBack()
  await page.getByRole('button', { name: 'Take a photo' }).waitFor()
  await page.goBack()
  await page.getByText('Choose').waitFor()
})

test('effects on colours leave white and black what they are', async () => {
  // Gives a page of the server's origin without the app, into which the module is loaded on its
  // own.
  const page = await here.visit('/robots.txt')
  await addModule(page, 'client/src/capture/effects/surface.ts')
  const effects = createEffects()
  // A fifth of the colour circle, or 72 degrees. Red at 0 becomes a yellowish green with full
  // green and 0.8 of red, and 0.8 × 255 is the 204 expected below. White and black have no hue to
  // turn.
  effects.filters.hue = 0.2
  // Three patches, each 30 wide, are read at their middles: 15, 45 and 75. The painting repeats
  // because a canvas stream sends a picture when the canvas is painted, and play() waits for one.
  const shown = await page.evaluate(`(async () => {
    const source = Object.assign(document.createElement('canvas'), { width: 90, height: 30 })
    const context = source.getContext('2d')
    const paint = () =>
      ['white', 'black', 'red'].forEach((colour, place) => {
        context.fillStyle = colour
        context.fillRect(30 * place, 0, 30, 30)
      })
    const painting = setInterval(paint, 30)
    const video = Object.assign(document.createElement('video'), { srcObject: source.captureStream(10) })
    await video.play()
    const surface = tested.createSurface()
    surface.draw(video, ${JSON.stringify(effects)})
    clearInterval(painting)
    context.drawImage(surface.canvas, 0, 0)
    return [15, 45, 75].map((x) => context.getImageData(x, 15, 1, 1).data.slice(0, 3).join())
  })()`)
  expect(shown).toEqual(['255,255,255', '0,0,0', '204,255,0'])
})
