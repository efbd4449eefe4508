/*
 * Captures and prints pages in a real browser and checks the files, errors and progress steps that
 * come out. One small HTTP server, started before the tests, answers from a table of pages that
 * tests may extend while they run. Its address is set as the home URL, while the same server under
 * the name `localhost` plays another site. Pages tell their state by an event, and tests control
 * the rest through shared limits for time and memory, abort signals, and spies on browser launch,
 * disk and memory. The limits are put back after each test; spies are restored by the tests that
 * set them.
 */
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import type { StatsFs } from 'node:fs'
import disk, { readdir, readFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import sharp from 'sharp'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { runtime } from '../runtime.ts'
import { workFor } from '../store/disk/queues.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { inner } from '../store/transfer/network.ts'
import { endingWith } from './aside.ts'
import { memory, patience } from './headless-capture.ts'
import { runProcess } from './run-process.ts'
import { colourAt } from './test-media.ts'
import { turns } from './turns.ts'
import { captureScreenshot, exportToPDFOrImage } from './webpreview.ts'

/**
 * Gives the script statement by which a page says whether it is ready. Without an error,
 * `JSON.stringify` drops the key, so the detail is just `{"ready":true}`. The text holds double
 * quotes and ends with a semicolon: inside an attribute the quotes must be swapped, and inside an
 * expression the last character must be cut off.
 */
const signal = (ready: boolean, error?: string) =>
  `dispatchEvent(new CustomEvent('READY_FOR_EXPORT', { detail: ${JSON.stringify({ ready, error })} }));`

/**
 * Maps a request's path, query included, to the HTML it gets. It is read anew at each request, so
 * a test can add a page, or change an answer, while a browser is already open. A path that isn't
 * here gets an empty body, not a 404.
 */
const sites: Record<string, string> = {
  '/slow': `<body style="background: red"><script>${signal(false)}
    setTimeout(() => { document.body.style.background = 'lime'; ${signal(true)} }, 1000)</script>`,
  '/book': `<style>section { height: 100vh; break-after: page } @media print { body { background: blue } }</style>
    <section>Hello</section><section></section><section></section><section></section><script>${signal(true)}</script>`,
  '/wordless': '<body style="background: blue">',
  // Ready for a moment, before a late picture sets it anew.
  '/long': `<body><script>${signal(false)} ${signal(true)} ${signal(false)}
    setTimeout(() => { document.body.style.background = 'blue'; ${signal(true)} }, 16_000)</script>`,
  '/endless': `<script>fetch('/asked'); ${signal(false)}</script>`,
  '/noise': `<canvas width="300" height="300"></canvas><script>
    const canvas = document.querySelector('canvas').getContext('2d')
    const noise = canvas.createImageData(300, 300)
    for (let at = 0; at < noise.data.length; at++) noise.data[at] = Math.random() * 256
    canvas.putImageData(noise, 0, 0)
    ${signal(true)}</script>`,
  '/refused': `<script>${signal(false, 'folder_not_public')}</script>`,
}

let clean: () => Promise<void>
let site: Server
let address: string

beforeAll(async () => {
  clean = await makeTestContent()
  site = createServer((request, answer) =>
    answer.setHeader('Content-Type', 'text/html').end(sites[request.url!] ?? ''),
  )
  // Port 0 lets the system choose a free one, so the address is known only after the server
  // listens.
  await new Promise<void>((ready) => site.listen(0, '127.0.0.1', ready))
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  runtime.appInfos = { ...runtime.appInfos, homeURL: address }
})
/**
 * A copy, since tests write into the shared object itself; keeping only a reference would keep
 * their changes, too.
 */
const usual = { ...patience }
const { most_kilobytes } = memory
// Writes the old values back into the same objects, because the code under test holds references
// to them. Without this, a shortened wait or a limit of one kilobyte would reach the tests that
// follow.
afterEach(() => {
  Object.assign(patience, usual)
  Object.assign(memory, { most_kilobytes })
})
afterAll(async () => {
  site.close()
  await clean()
})

test('a page is captured once it says that it is ready', async () => {
  const full_path_to_thumb = join(runtime.pathToCache, 'page.jpeg')
  await captureScreenshot({ url: `${address}/slow`, full_path_to_thumb })
  expect(await sharp(full_path_to_thumb).metadata()).toMatchObject({
    format: 'jpeg',
    width: 1600,
    height: 1600,
  })
  // JPEG is lossy, so the colour is compared with bounds. A capture made before the page's second
  // signal would show red, for it turns lime only after a second.
  const [red, green] = await colourAt(full_path_to_thumb, 800, 800)
  expect([red! < 50, green! > 200]).toEqual([true, true])
})

test('whoever wants pictures of pages that take a minute leaves a place to others', async () => {
  let ended = 0
  const capture = (person: string, page: string) => {
    const wish = {
      url: `${address}/${page}`,
      full_path_to_thumb: join(runtime.pathToCache, `${person}.jpeg`),
    }
    // Counts a capture when it settles, whether it succeeded or failed.
    return workFor(['school', person], () => captureScreenshot(wish)).finally(() => ended++)
  }
  const end = new AbortController()
  // Not awaited here, since these two pages never become ready. `allSettled` keeps their
  // rejections, which come with the abort further down, from failing the test.
  const long = endingWith(end.signal, () =>
    Promise.allSettled([capture('ben', 'endless'), capture('ben', 'endless')]),
  )
  await capture('mia', 'slow')
  // The one that ended is mia's: had she been queued behind ben's two captures, the line above
  // would not have come back while they were still waiting.
  expect(ended).toBe(1)
  end.abort()
  await long
})

test('pages of other sites lead to nothing on this machine', async () => {
  const full_path_to_thumb = join(runtime.pathToCache, 'inner.jpeg')
  // The same server under another host name, so that it no longer matches the home URL.
  const elsewhere = address.replace('127.0.0.1', 'localhost')
  await expect(captureScreenshot({ url: `${elsewhere}/wordless`, full_path_to_thumb })).rejects.toThrow(
    'ERR_',
  )
  // With the check answering false, a page from the very same host is captured. This shows that
  // the refusal above came from the check and not from a name that doesn't resolve.
  const check = vi.spyOn(inner, 'check').mockReturnValue(false)
  await captureScreenshot({ url: `${elsewhere}/slow`, full_path_to_thumb })
  check.mockRestore()
})

test('no page calls what listens on this machine', async () => {
  const phone = createSocket('udp4').bind(0, '127.0.0.1')
  await once(phone, 'listening')
  const ring = vi.fn()
  phone.on('message', ring)
  // The socket is named as the STUN server, so gathering addresses would send it a packet. The
  // data channel is needed because a connection with nothing to carry gathers nothing. The page
  // says it is ready only when gathering is complete, so a packet would have been sent by then.
  sites['/caller'] = `<body><script>${signal(false)}
    const call = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${phone.address().port}' }] })
    call.onicegatheringstatechange = () => { if (call.iceGatheringState === 'complete') ${signal(true)} }
    call.createDataChannel('any')
    call.setLocalDescription()</script>`
  await captureScreenshot({
    url: `${address}/caller`,
    full_path_to_thumb: join(runtime.pathToCache, 'call.jpeg'),
  })
  phone.close()
  expect(ring).not.toHaveBeenCalled()
})

test('a page that leads on, and calls whatever it finds, is captured and ends nothing else', async () => {
  // Calls each global function whose name begins with `_` or `tell` with a senseless argument,
  // then moves on after 300 ms. The next page forbids inline scripts by its policy and says
  // nothing itself, so the export has to go on after the shortened silence. Lime proves that the
  // second page was pictured, not the red first one.
  sites['/hostile'] = `<body style="background: red"><script>
    for (const name of Object.getOwnPropertyNames(window))
      if (/^_|^tell/.test(name)) try { window[name]('no sense') } catch {}
    setTimeout(() => location.replace('/strict'), 300)</script>`
  sites['/strict'] =
    `<meta http-equiv="Content-Security-Policy" content="script-src 'self'"><body style="background: lime">`
  patience.silence = 2000
  const path = await exportToPDFOrImage({ ...book().print, url: `${address}/hostile`, recipe: 'png' })
  expect(await colourAt(path, 300, 300)).toEqual([0, 255, 0])
})

test('a frame in a page of ours leads to nothing else on this machine', async () => {
  const secret = vi.fn((_request, answer) => answer.end())
  const inner_site = createServer(secret).listen(0, '127.0.0.1')
  await once(inner_site, 'listening')
  const { port } = inner_site.address() as AddressInfo
  // The load event of a page waits for its frames, so by the time it says ready, the request to
  // the inner server would have been made. The quotes are swapped because the script stands in an
  // attribute with double quotes.
  sites['/frame'] =
    `<iframe src="http://127.0.0.1:${port}"></iframe><body onload="${signal(true).replaceAll('"', "'")}">`
  const path = await exportToPDFOrImage({ ...book().print, url: `${address}/frame`, recipe: 'png' })
  inner_site.close()
  expect(await readFile(path)).not.toHaveLength(0)
  expect(secret).not.toHaveBeenCalled()
})

/**
 * Each call makes its own list of steps, so prints of different tests don't mix. Tests above may
 * use it as well, since their bodies run only after the whole module has been read.
 */
const book = () => {
  const steps: number[] = []
  const size = { layout_mode: 'print', document_width: 100, document_height: 150 } as const
  return {
    steps,
    print: { url: `${address}/book`, ...size, reportProgress: (step: number) => steps.push(step) },
  }
}

test('the wanted pages are printed in the size of the document', async () => {
  const { steps, print } = book()
  const path = await exportToPDFOrImage({ ...print, recipe: 'pdf', pages: '1-2,4-4' })
  const document = await readFile(path, 'latin1')
  // Pages 1, 2 and 4 make three. The word boundary leaves out `/Type /Pages`, the node that holds
  // the page tree.
  expect(document.match(/\/Type \/Page\b/g)).toHaveLength(3)
  // with notes about each of its words, a book is ten times as large
  expect(document).not.toContain('/StructTreeRoot')
  // The box is in points, 72 to an inch of 25.4 mm: 100 mm are about 283.5 points, and rounding
  // takes up what the printer cut off.
  const [, width, height] = /\/MediaBox \[0 0 ([\d.]+) ([\d.]+)\]/.exec(document)!
  const mm = [width, height].map((points) => Math.round((Number(points) / 72) * 25.4))
  expect(mm).toEqual([100, 150])
  expect(steps).toEqual([5, 10, 30, 45, 70, 100])
})

test('a picture of a page has two pixels for each of its own, and looks as in print', async () => {
  const path = await exportToPDFOrImage({ ...book().print, recipe: 'png' })
  // 100 mm × 3.7952 is 379.52, floored to 379 and doubled to 758; 150 mm gives 569.28, so 569 and
  // 1138. The blue checked below is set only for print media.
  expect(await sharp(path).metadata()).toMatchObject({ format: 'png', width: 758, height: 1138 })
  expect(await colourAt(path, 300, 300)).toEqual([0, 0, 255])
})

test('a picture of a huge page has no more pixels than the memory takes', async () => {
  const size = { layout_mode: 'screen', document_width: 6000, document_height: 6000 } as const
  const path = await exportToPDFOrImage({ ...book().print, ...size, recipe: 'png' })
  // At two pixels for each of its own, the picture would be 12000 wide and hold 144 million
  // pixels. 5477 × 5477 is just under 30 million, and one more on each side would pass that.
  expect(await sharp(path).metadata()).toMatchObject({ width: 5477, height: 5477 })
})

test('a page that says "not ready" is waited for beyond the usual limit, and the progress moves meanwhile', async () => {
  const { print, steps } = book()
  // a busy machine takes seconds until the page has said its first word
  patience.print = 15_000
  const path = await exportToPDFOrImage({ ...print, url: `${address}/long`, recipe: 'png' })
  // The page turns blue only after 16 seconds, one more than the limit set above. Blue therefore
  // shows that the wait outlasted the limit, and that the short-lived first "ready" was not taken
  // for the last word.
  expect(await colourAt(path, 300, 300)).toEqual([0, 0, 255])
  expect(steps.filter((step) => step > 45 && step < 70).length).toBeGreaterThan(1)
})

test('a page that says nothing is printed after a moment', async () => {
  Object.assign(patience, { silence: 1000 })
  const path = await exportToPDFOrImage({ ...book().print, url: `${address}/wordless`, recipe: 'png' })
  expect(await colourAt(path, 300, 300)).toEqual([0, 0, 255])
})

test('a print that fills the disk leaves nothing there', async () => {
  const before = await readdir(runtime.pathToCache)
  // A disk of 500 MiB with 99 MiB left. The page printed here is random noise, which hardly
  // compresses, so the file has some weight.
  const full = { blocks: 500, bavail: 99, bsize: 1_048_576 } as StatsFs
  const statfs = vi.spyOn(disk, 'statfs').mockResolvedValue(full)
  const printing = exportToPDFOrImage({ ...book().print, url: `${address}/noise`, recipe: 'pdf' })
  await expect(printing).rejects.toMatchObject({ code: 'ENOSPC' })
  statfs.mockRestore()
  // Compared with the earlier listing, not with an empty folder, because other tests leave their
  // files there.
  expect(await readdir(runtime.pathToCache)).toEqual(before)
})

test('a page that can not show its publication fails instead of being printed', async () => {
  const printing = exportToPDFOrImage({ ...book().print, url: `${address}/refused`, recipe: 'pdf' })
  await expect(printing).rejects.toThrow('folder_not_public')
})

test('a page that nobody needs any more is left at once', async () => {
  const end = new AbortController()
  // The page asks for this address from its script, so the abort comes when it is loaded and
  // running, not while the browser still starts.
  site.on('request', ({ url }) => url === '/asked' && end.abort())
  const wish = { ...book().print, url: `${address}/endless`, recipe: 'pdf' as const }
  await expect(endingWith(end.signal, () => exportToPDFOrImage(wish))).rejects.toThrow()
})

test.runIf(process.platform === 'linux')(
  'however many threads a page starts, they leave the processor to others',
  async () => {
    // The spy still launches the real browser and only records what was returned, which lets the
    // test reach a browser that the exporter keeps to itself.
    const launch = vi.spyOn(chromium, 'launch')
    const end = new AbortController()
    let priorities: string[] = []
    async function look() {
      const session = await (await launch.mock.results[0]!.value).newBrowserCDPSession()
      const { processInfo } = await session.send('SystemInfo.getProcessInfo')
      const { id } = processInfo.find(({ type }: { type: string }) => type === 'browser')
      // With `-L`, a line is printed for each thread instead of each process, and `ni=` leaves out
      // the header, so the output is nothing but nice values.
      const { stdout } = await runProcess({ command: 'ps', args: ['-L', '-o', 'ni=', '-g', `${id}`] })
      priorities = stdout.trim().split(/\s+/)
    }
    // The first request proves that the browser runs. The abort follows even if looking fails, as
    // the page would never end by itself; the priorities then stay empty and the last check fails.
    site.once('request', () => look().finally(() => end.abort()))
    const wish = { ...book().print, url: `${address}/endless`, recipe: 'png' as const }
    await expect(endingWith(end.signal, () => exportToPDFOrImage(wish))).rejects.toThrow()
    launch.mockRestore()
    expect(new Set(priorities)).toEqual(new Set(['10']))
  },
)

test('a page that crashes is given up at once', async () => {
  const launch = vi.spyOn(chromium, 'launch')
  const crash = async () => {
    const [context] = (await launch.mock.results[0]!.value).contexts()
    const session = await context.newCDPSession(context.pages()[0])
    await session.send('Page.crash')
  }
  // The crash may also cut off the session that asked for it, so that rejection is swallowed;
  // unhandled, it would fail the test run.
  site.on('request', ({ url }) => url === '/asked' && crash().catch(() => {}))
  const printing = exportToPDFOrImage({ ...book().print, url: `${address}/endless`, recipe: 'pdf' })
  // what the library says of it depends on whether the page was still loading
  await expect(printing).rejects.toThrow(/closed|crashed/)
  launch.mockRestore()
})

test('the token of an address stays out of its failure', async () => {
  const printing = exportToPDFOrImage({
    ...{ ...book().print, recipe: 'png' },
    url: 'http://127.0.0.1:9/x?superadmintoken=secret',
  })
  // The lookahead refuses a message that contains the token's value, while the rest demands that
  // the address and the parameter's name are still there to be read.
  await expect(printing).rejects.toThrow(/^(?!.*secret).*\/x\?superadmintoken=/)
})

test.runIf(process.platform === 'linux')(
  'a page of ours may take much memory where enough is left, and is given up at once where it is not',
  async () => {
    // A browser always takes more than one kilobyte, so from here on only the memory reported as
    // left decides.
    memory.most_kilobytes = 1
    const left = vi.spyOn(process, 'availableMemory').mockReturnValue(Infinity)
    await exportToPDFOrImage({ ...book().print, recipe: 'png' })
    left.mockReturnValue(0)
    const printing = exportToPDFOrImage({ ...book().print, url: `${address}/long`, recipe: 'png' })
    await expect(printing).rejects.toThrow(/closed/)
    left.mockRestore()
  },
)

test.runIf(process.platform === 'linux')(
  'of two prints that leave little memory, one gives way and begins anew',
  async () => {
    memory.most_kilobytes = 1
    let begun = 0
    function reportProgress(step: number) {
      // Counts beginnings. The fourth count opens the gate for which both pages ask every 100 ms;
      // until then the answer is empty and neither becomes ready.
      if (step === 10 && ++begun === 4) sites['/all-begun'] = 'yes'
    }
    // on a busy machine, one might be done before the other begins
    sites['/patient'] = `<body><script>${signal(false)}
      setInterval(async () => (await (await fetch('/all-begun')).text()) && ${signal(true).slice(0, -1)}, 100)</script>`
    // Once both prints have begun, the count is 2 and the next look finds no memory. Raising it to
    // 3 at once makes this happen a single time, so only one print gives way; its new beginning
    // makes 4.
    const left = vi.spyOn(process, 'availableMemory').mockImplementation(() => {
      if (begun !== 2) return Infinity
      begun++
      return 0
    })
    const inTurn = turns(3)
    const print = (page: string) =>
      inTurn(() =>
        exportToPDFOrImage({ ...book().print, url: `${address}/${page}`, recipe: 'png', reportProgress }),
      )
    await Promise.all([print('patient'), print('patient')])
    expect(begun).toBe(4)
    left.mockRestore()
  },
)
