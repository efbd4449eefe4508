/*
 * Drives a browser through what people do with single medias: adapting a photo's format, playing a
 * film, blurring, cropping, previewing a 3D model and dragging a photo into a story. Except for
 * the model, a test makes a project of its own, uploads through `here.admin`, opens panes and
 * presses the buttons a person would press. It then looks at what the server has stored or at what
 * the page shows. Such results arrive some time after the press, so they are polled or waited for.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { FileRecord } from '../../common/records.ts'
import { film, picture } from '../../server/media/test-media.ts'
import { useClass } from '../support/class.ts'

const here = useClass()

/**
 * Reads the project anew at every call, so that `expect.poll` can wait for a media to be added.
 */
const mediasOf = async (project: string): Promise<FileRecord[]> => (await here.admin.get(project)).body.$files

/**
 * Without `exact`, Playwright accepts any button whose name contains the words, in whatever case.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

test('two presses put a photo that browsers show in the place of a phone’s own', async () => {
  const project = await here.makeProject()
  const photo = await readFile(new URL('../../server/media/formats/phone.heic', import.meta.url))
  await here.admin.upload(`${project}/_upload`, 'IMG_1.HEIC', photo, { caption: 'Us' })
  // The cast to a tuple of one holds because the project is new and has had a single upload.
  const [{ $path }] = (await mediasOf(project)) as [FileRecord]
  const focus = $path.split('/').at(-1)
  const page = await here.openPanes(project, [{ type: 'collect', focus }])
  await press(page, 'Adapt format for viewing')
  await press(page, 'Replace original media')
  await expect.poll(async () => (await mediasOf(project)).length).toBe(1)
  // Path and caption have to be those of the upload: the new photo takes the old one's place
  // instead of lying beside it.
  expect((await mediasOf(project))[0]).toMatchObject({ $path, $type: 'image', caption: 'Us' })
  await expect
    .poll(() => page.getByRole('dialog', { name: 'Media 1' }).locator('img').first().getAttribute('src'))
    .toMatch(/\.jpe?g/)
})

test('a film plays though its first request failed, and only one that is none can’t be played', async () => {
  const project = await here.makeProject()
  const films = path.join(here.server.content, project)
  // The film has to run for more than a second, since the test waits for a `currentTime` above 1.
  await film(path.join(films, 'bee.webm'), ...picture('320x180', 2), '-c:v', 'libvpx')
  const bee = await readFile(path.join(films, 'bee.webm'))
  for (const [name, content] of [
    ['bee.webm', bee],
    ['odd.webm', 'no film'],
  ] as const) {
    const { body } = await here.admin.upload(`${project}/_upload`, name, content)
    const page = await here.openPanes(project, [{ type: 'collect', focus: body.meta_filename }])
    // With `times: 1` the route answers one request with 503 and then steps aside, so a second try
    // reaches the server.
    await page.route('**/*.webm*', (route) => route.fulfill({ status: 503 }), { times: 1 })
    await page.locator('video').waitFor()
    // `play()` gives a promise that rejects when the source fails. The `catch` takes that up, and
    // `void` keeps `evaluate` from waiting for it.
    await page.evaluate('void document.querySelector("video").play().catch(() => {})')
    if (name === 'odd.webm') await page.getByText("This device can't play this video").waitFor()
    else await page.waitForFunction('document.querySelector("video").currentTime > 1')
    await page.close()
  }
})

test('what a finger painted over can’t be read in the large picture either, and the rest stays sharp', async () => {
  const project = await here.makeProject()
  // Lines as fine as those of writing, in a picture three times as wide as the screen.
  const stripes = Array.from({ length: 100 }, (_, n) => `<rect x="${n * 36}" width="18" height="2700"/>`)
  // The stripes begin at 0, 36 and so on up to 3564, 18 black and 18 white in turn, and so fill
  // the width of 3600. Half black and half white means a standard deviation of about 127, on which
  // the limits at the end rest.
  const drawing = `<svg width="3600" height="2700"><rect width="100%" height="100%" fill="white"/>${stripes.join('')}</svg>`
  await here.admin.upload(
    `${project}/_upload`,
    'lines.png',
    await sharp(Buffer.from(drawing)).png().toBuffer(),
  )
  const panes = [{ type: 'collect', focus: 'lines.png.meta.txt' }]
  const page = await here.openPanes(project, panes, { hasTouch: true })
  await press(page, 'Toolbox 4')
  await press(page, 'Blur/anonymize')
  const canvas = page.locator('canvas')
  await page.locator('button:enabled', { hasText: 'Next' }).waitFor()
  const { x, y, width, height } = (await canvas.boundingBox())!
  // Playwright's own touchscreen can tap but not draw a line, so the stroke is sent as raw events
  // over the DevTools protocol, which needs a Chromium browser.
  const finger = await page.context().newCDPSession(page)
  // `part` is a share of the canvas's width, at half its height. Left out, it gives the empty list
  // of points that `touchEnd` requires.
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', part?: number) =>
    finger.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: part === undefined ? [] : [{ x: x + width * part, y: y + height / 2 }],
    })
  // From 0.3 to 0.7 of the width is from 1080 to 2520 in the full picture, at row 1350. The strip
  // that is measured later, from 1300 to 2300, lies within it.
  await touch('touchStart', 0.3)
  for (const part of [0.4, 0.5, 0.6, 0.7]) await touch('touchMove', part)
  await touch('touchEnd')
  // A tablet that is turned meanwhile.
  await page.setViewportSize({ width: 800, height: 1100 })
  await press(page, 'Next')
  await press(page, 'Save as new media')
  await expect.poll(async () => (await mediasOf(project)).length).toBe(2)

  const made = (await mediasOf(project)).find(({ $processing }) => $processing?.includes('blurred'))!
  const file = await fetch(`${here.server.url}/${project}/${made.$media_filename}`)
  const picture = sharp(Buffer.from(await file.arrayBuffer()))
  const { width: full_width, height: full_height } = await picture.metadata()
  expect([full_width, full_height]).toEqual([3600, 2700])
  const contrast = async (top: number) => {
    // The strip is written to a buffer and read again because sharp's `stats()` looks at the input
    // and would pass over `extract`. `clone` lets one picture be cut twice.
    const area = picture.clone().extract({ left: 1300, top, width: 1000, height: 20 })
    return (await sharp(await area.toBuffer()).stats()).channels[0]!.stdev
  }
  // Rows 1340 to 1360 lie around the finger's row 1350, where the stripes have to melt into an
  // even tone. Rows 400 to 420 are far above it and must keep nearly all of their 127.
  expect(await contrast(1340)).toBeLessThan(8)
  expect(await contrast(400)).toBeGreaterThan(100)
})

test('a photo that is turned keeps all of itself, also after a look through the proportions, and can be reset', async () => {
  const project = await here.makeProject()
  const create = { width: 400, height: 300, channels: 3, background: 'red' } as const
  await here.admin.upload(`${project}/_upload`, 'red.png', await sharp({ create }).png().toBuffer())
  const page = await here.openPanes(project, [{ type: 'collect', focus: 'red.png.meta.txt' }])
  await press(page, 'Toolbox 4')
  await press(page, 'Crop/adjust')
  await page.locator('button:enabled', { hasText: 'Next' }).waitFor()
  await page.getByRole('button', { name: 'Rotate 90°' }).first().click()
  const kinds = page.getByRole('dialog', { name: 'Crop/adjust' })
  await kinds.getByText('Aspect ratio', { exact: true }).click()
  // Going through the ratios must leave no cut behind: after 'None', 400×300 turned once is the
  // whole 300×400.
  for (const ratio of ['16 / 9', 'A_portrait', '3 / 2']) await kinds.locator('select').selectOption(ratio)
  await kinds.getByText('None', { exact: true }).click()
  await press(page, 'Next')
  await expect.poll(() => kinds.textContent()).toContain('300×400')
  await press(page, 'Previous')
  await page.locator('button:enabled', { hasText: 'Next' }).waitFor()
  // After one more turn the reset has to lead back to the size of the upload, 400×300.
  await page.getByRole('button', { name: 'Rotate 90°' }).first().click()
  await press(page, 'reset crop')
  await press(page, 'Next')
  await expect.poll(() => kinds.textContent()).toContain('400×300')
})

test('the picture of a 3D model is taken when the model is there, however long it takes', async () => {
  const page = await here.browser.newPage()
  let has_come = false
  const answers: [ready: boolean, has_come: boolean][] = []
  await page.exposeFunction('tell', (ready: boolean) => answers.push([ready, has_come]))
  // Both `tell` and this listener have to be set before `goto`. An init script runs ahead of the
  // page's own scripts, so an early event is heard too.
  await page.addInitScript(`addEventListener('READY_FOR_EXPORT', ({ detail }) => tell(detail.ready))`)
  const triangle =
    'facet normal 0 0 1\nouter loop\nvertex 0 0 0\nvertex 1 0 0\nvertex 0 1 0\nendloop\nendfacet'
  // The model is answered here after two seconds, so the server needs no such file. `has_come`
  // turns true just before the answer goes out.
  await page.route('**/bee.stl*', async (route) => {
    await wait(2000)
    has_come = true
    await route.fulfill({ body: `solid bee\n${triangle}\nendsolid bee` })
  })
  await page.goto(`${here.server.url}/_previewmedia?path_to_media=%2Fbee.stl&previewing_for=node`)
  // The whole list is compared, so a `true` that is told before the model was sent, `[true,
  // false]`, fails the test.
  await expect
    .poll(() => answers)
    .toEqual([
      [false, false],
      [true, true],
    ])
  await page.close()
})

test('a photo that is dragged from the library makes a module of a story', async () => {
  const project = await here.makeProject()
  const photo = await sharp({ create: { width: 300, height: 200, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  await here.admin.upload(`${project}/_upload`, 'red.png', photo)
  await here.admin.post(`${project}/publications/_create`, {
    title: 'Story',
    requested_slug: 'story',
    template: 'story_with_sections',
    $admins: 'everyone',
  })
  const page = await here.openPanes(project, [{ type: 'collect' }, { type: 'publish', folder: 'story' }])
  await page.getByRole('button', { name: 'Write' }).waitFor()
  await page.locator('[data-key]').hover()
  await page.locator('[data-key] [draggable=true]').hover()
  await page.mouse.down()
  await page.mouse.move(600, 400, { steps: 3 })
  // `force` skips the check that the target itself receives the pointer, which something lying
  // over it during the drag would fail.
  await page.getByText('Drop here').hover({ force: true })
  await page.mouse.up()
  await expect
    .poll(async () => (await here.admin.get(`${project}/publications/story`)).body.$files?.length)
    .toBeGreaterThan(0)
})
