import { existsSync, writeFileSync } from 'node:fs'
import { copyFile, mkdir, readdir, readFile, rm, stat, utimes, writeFile, truncate } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { MediaType } from '#common/records.ts'
import { runExitCleanup } from '../../exit-handler.ts'
import { threads } from '../../store/disk/aside.ts'
import { limited, workFor } from '../../store/disk/queues.ts'
import { lookAtFiles } from '../../store/file.ts'
import { useMediaMaker } from '../../store/media-maker.ts'
import { getPathToUserContent } from '../../store/paths.ts'
import { makeTestContent } from '../../store/testing/content.ts'
import { inner } from '../../store/transfer/network.ts'
import { mediaMaker } from '../media-maker.ts'
import { getPageMetadata, makeLinkScreenshot } from './links.ts'
import { makeOnce } from './thumb-files.ts'
import { colourAt, film, pdf, photo, picture, tone } from '../test-media.ts'

const names = vi.hoisted(() => ({ lookup: undefined as ((host: string) => Promise<object[]>) | undefined }))
vi.mock('node:dns/promises', async (load) => {
  const dns = await load<typeof import('node:dns/promises')>()
  const lookup = (host: string, options: object) => (names.lookup ?? dns.lookup)(host, options)
  return { ...dns, lookup }
})

const path_to_folder = 'spaces/atelier/projects/masks'
const at = (name: string) => getPathToUserContent(path_to_folder, name)
const thumb = (name: string) => getPathToUserContent('thumbs', path_to_folder, name)
const media = (media_type: MediaType, media_filename: string) => ({
  media_type,
  media_filename,
  path_to_folder,
})

let clean: () => Promise<void>
beforeAll(async () => {
  clean = await makeTestContent()
  await mkdir(getPathToUserContent(path_to_folder), { recursive: true })
  await mkdir(getPathToUserContent('authors/ada'), { recursive: true })
})
afterAll(() => clean())

const version = /\?v=\d+$/
const named = (names: string[]) => names.map((name) => name.replace(version, ''))

test('a picture has a thumbnail of each size, made once', async () => {
  await photo(at('a.jpg'), { width: 400, height: 300, orientation: 6 })
  const [one, other] = await Promise.all(
    [1, 2].map(() => mediaMaker.makeThumbForMedia(media('image', 'a.jpg'))),
  )
  expect(one).toEqual(other)
  expect(Object.keys(one!)).toEqual(['50', '220', '440', '1600'])
  const names = Object.values<string>(one as Record<number, string>)
  expect(named(names)).toEqual([50, 220, 440, 1600].map((size) => `a.jpg.${size}.jpeg`))

  const { mtimeMs } = await stat(thumb('a.jpg.220.jpeg'))
  expect(names[1]).toBe(`a.jpg.220.jpeg?v=${Math.floor(mtimeMs)}`)
  expect(await sharp(thumb('a.jpg.220.jpeg')).metadata()).toMatchObject({ width: 165, height: 220 })
  await mediaMaker.makeThumbForMedia(media('image', 'a.jpg'))
  expect((await stat(thumb('a.jpg.220.jpeg'))).mtimeMs).toBe(mtimeMs)
})

test('a list is there before the thumbnails of its pictures, which take all cores', async () => {
  useMediaMaker(mediaMaker)
  const path_to_folder = 'spaces/atelier/projects/imported'
  const folder = getPathToUserContent(path_to_folder)
  const thumbs = getPathToUserContent('thumbs', path_to_folder)
  await mkdir(folder)
  const numbers = Array.from({ length: 60 }, (_, number) => number)
  for (const number of numbers) {
    await photo(join(folder, `${number}.jpg`))
    await writeFile(
      join(folder, `${number}.jpg.meta.txt`),
      `"$type" = "image"\n"$media_filename" = "${number}.jpg"`,
    )
  }
  const made = () => numbers.filter((number) => existsSync(join(thumbs, `${number}.jpg.50.jpeg`))).length
  const files = await lookAtFiles(path_to_folder)
  expect(made()).toBe(0)
  expect(files.every(({ $infos }) => $infos?.width)).toBe(true)
  await expect.poll(made, { timeout: 30_000 }).toBe(numbers.length)
})

test('nobody waits for all that somebody else has sent, into however many folders, by however many accounts', async () => {
  const [one_by_one, made] = [limited(1), [] as string[]]
  const make = (household: string, person: string, folder: string) =>
    workFor([household, person], () =>
      makeOnce(getPathToUserContent('thumbs', 'spaces/atelier/projects', folder, 'a.jpg.sizes'), () =>
        one_by_one(async () => made.push(person)),
      ),
    )
  const many = Array.from({ length: 20 }, (_, number) => number)
  await Promise.all([
    ...many.map((number) => make('school', 'eve', `hers-${number}`)),
    ...many.map((number) => make('elsewhere', `visitor ${number}`, `visited-${number}`)),
    make('school', 'ben', 'his'),
  ])
  expect(made.indexOf('ben')).toBeLessThan(5)
})

test('a thumbnail that a crash left empty is made again', async () => {
  await photo(at('b.png'))
  await mediaMaker.makeThumbForMedia(media('image', 'b.png'))
  await writeFile(thumb('b.png.50.png'), '')
  await mediaMaker.makeThumbForMedia(media('image', 'b.png'))
  expect((await sharp(thumb('b.png.50.png')).metadata()).width).toBe(50)
})

test('films, sounds and documents are shown by stills', async () => {
  await film(at('clip.webm'), ...picture('320x180', 2), '-c:v', 'libvpx')
  await film(at('song.mp3'), ...tone())
  await pdf(at('letter.pdf'))

  const clip = await mediaMaker.makeThumbForMedia(media('video', 'clip.webm'))
  expect(Object.keys(clip)).toEqual(['0', '50pc'])
  expect(await sharp(thumb('clip.webm.50pc.jpeg')).metadata()).toMatchObject({ width: 320, height: 180 })
  const [first, middle] = await Promise.all(
    ['0', '50pc'].map((kind) => readFile(thumb(`clip.webm.${kind}.jpeg`))),
  )
  expect(first!.equals(middle!)).toBe(false)

  const song = await mediaMaker.makeThumbForMedia(media('audio', 'song.mp3'))
  expect(song).toMatchObject({
    waveform: { 50: expect.stringMatching(/^song\.mp3\.waveform\.png\.50\.png\?v=/) },
  })

  const letter = await mediaMaker.makeThumbForMedia(media('pdf', 'letter.pdf'))
  expect(Object.keys(letter)).toEqual(['page-1'])
  expect(await colourAt(thumb('letter.pdf.page-1.png.220.png'), 100, 90)).toEqual([255, 0, 0])
  // no larger than it is shown, whatever the page measures
  expect((await sharp(thumb('letter.pdf.page-1.png')).metadata()).width).toBe(1600)
})

test('what has no preview is tried again after an hour, or once its thumbnails were removed', async () => {
  await writeFile(at('broken.mp4'), 'no film')
  expect(await mediaMaker.makeThumbForMedia(media('video', 'broken.mp4'))).toEqual({})
  await film(at('broken.mp4'), ...picture())
  expect(await mediaMaker.makeThumbForMedia(media('video', 'broken.mp4'))).toEqual({})
  await mediaMaker.removeFileThumbs({ path_to_folder, media_filename: 'broken.mp4' })
  expect(Object.keys(await mediaMaker.makeThumbForMedia(media('video', 'broken.mp4')))).toHaveLength(2)

  await writeFile(at('torn.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><path')
  expect(await mediaMaker.makeThumbForMedia(media('image', 'torn.svg'))).toBe('no_preview')
  // an archive may bring along any cover
  await copyFile(at('torn.svg'), at('meta_cover.jpeg'))
  await expect(mediaMaker.makeFolderCover({ path_to_folder })).rejects.toThrow()
  await photo(at('meta_cover.jpeg'))
  await expect(mediaMaker.makeFolderCover({ path_to_folder })).rejects.toThrow()
  await mediaMaker.removeFolderCover({ path_to_folder })

  const an_hour_ago = Date.now() / 1000 - 3601
  await writeFile(thumb('busy.svg.no_preview'), '')
  await writeFile(
    at('busy.svg'),
    '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><path d="M0 0h9v9"/></svg>',
  )
  expect(await mediaMaker.makeThumbForMedia(media('image', 'busy.svg'))).toBe('no_preview')
  await utimes(thumb('busy.svg.no_preview'), an_hour_ago, an_hour_ago)
  expect(Object.keys(await mediaMaker.makeThumbForMedia(media('image', 'busy.svg')))).toHaveLength(4)
})

test('a film and a sound that come before the transcoder is installed get everything afterwards', async () => {
  await film(at('early.mp4'), ...picture('320x180', 3))
  await film(at('early.mp3'), ...tone())
  const { platform } = process
  const pretend = (value: string) => Object.defineProperty(process, 'platform', { value })
  // only there, the search path decides whether it is found
  pretend('win32')
  vi.stubEnv('PATH', '')
  try {
    for (const early of [media('video', 'early.mp4'), media('audio', 'early.mp3')]) {
      await expect(mediaMaker.makeThumbForMedia(early)).rejects.toThrow()
      expect(await mediaMaker.getInfosForFile(early)).not.toHaveProperty('duration')
    }
  } finally {
    pretend(platform)
    vi.unstubAllEnvs()
  }
  expect(Object.keys(await mediaMaker.makeThumbForMedia(media('video', 'early.mp4')))).toHaveLength(2)
  expect(Object.keys(await mediaMaker.makeThumbForMedia(media('audio', 'early.mp3')))).toHaveLength(1)
  expect(await mediaMaker.getInfosForFile(media('video', 'early.mp4'))).toMatchObject({ duration: 3 })
})

// one may take 70 seconds of a core
const patience = { timeout: 300_000 }
test('drawings that would never be finished have no preview, and hold nobody up', patience, async () => {
  const blurs = '<rect width="4000" height="4000" filter="url(#b)"/>'.repeat(4000)
  const filter =
    '<filter id="b" x="-1" y="-1" width="3" height="3"><feGaussianBlur stdDeviation="300"/></filter>'
  const svg = (inside: string) =>
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4000 4000">${inside}</svg>`
  for (const name of ['endless.svg', 'other.svg']) await writeFile(at(name), svg(filter + blurs))
  await writeFile(at('red.svg'), svg('<rect width="4000" height="4000" fill="red"/>'))
  const endless = mediaMaker.makeThumbForMedia(media('image', 'endless.svg'))
  const other = mediaMaker.makeThumbForMedia(media('image', 'other.svg')).catch(() => 'given up')
  const red = await Promise.race([endless, other, mediaMaker.makeThumbForMedia(media('image', 'red.svg'))])
  await mediaMaker.removeFileThumbs({ path_to_folder, media_filename: 'other.svg' })
  expect(Object.keys(red)).toEqual(['50', '220', '440', '1600'])
  expect(await colourAt(thumb('red.svg.1600.png'), 800, 800)).toEqual([255, 0, 0])
  expect(await endless).toBe('no_preview')
  expect(await mediaMaker.makeThumbForMedia(media('image', 'endless.svg'))).toBe('no_preview')
})

test('no thumbnails where the schema has no sizes or the media has no picture', async () => {
  await writeFile(at('notes.txt'), 'hello')
  await photo(getPathToUserContent('authors/ada', 'me.png'))
  const portrait = { ...media('image', 'me.png'), path_to_folder: 'authors/ada' }
  expect(await mediaMaker.makeThumbForMedia(portrait)).toBe(false)
  expect(await mediaMaker.makeThumbForMedia(media('text', 'notes.txt'))).toBe(false)
  await expect(mediaMaker.makeThumbForMedia(media('image', 'gone.png'))).rejects.toThrow(
    'Media does not exist',
  )
})

test('thumbnails follow their media under its new name and go with it', async () => {
  await photo(at('c.jpg'))
  await mediaMaker.makeThumbForMedia(media('image', 'c.jpg'))
  await mediaMaker.getInfosForFile(media('image', 'c.jpg'))
  const path_to_destination_folder = 'spaces/atelier/projects/copies'
  const copied = (name: string) => stat(getPathToUserContent('thumbs', path_to_destination_folder, name))
  await mediaMaker.copyThumbFiles({
    ...{ path_to_folder, media_filename: 'c.jpg' },
    ...{ path_to_destination_folder, new_filename: 'c-1.jpg' },
  })
  await copied('c-1.jpg.220.jpeg')
  await copied('c-1.jpg.infos.txt')
  await mediaMaker.removeFileThumbs({ path_to_folder, media_filename: 'c' })
  await stat(thumb('c.jpg.220.jpeg'))

  const making = mediaMaker.makeThumbForMedia(media('image', 'c.jpg'))
  await mediaMaker.removeFileThumbs({ path_to_folder, media_filename: 'c.jpg' })
  await making.catch(() => {})
  await expect(stat(thumb('c.jpg.50.jpeg'))).rejects.toThrow('ENOENT')
})

test('a folder cover has its sizes as JPEG, whatever it holds', async () => {
  await sharp({ create: { width: 80, height: 40, channels: 4, background: '#0000' } })
    .png()
    .toFile(at('meta_cover.jpeg'))
  const cover = await mediaMaker.makeFolderCover({ path_to_folder })
  expect(Object.keys(cover)).toEqual(['50', '320', '640', '2000', 'original'])
  expect(cover.original).toMatch(/^meta_cover\.jpeg\?v=\d+$/)
  expect((await sharp(thumb('meta_cover.jpeg.320.jpeg')).metadata()).format).toBe('jpeg')
  await mediaMaker.removeFolderCover({ path_to_folder })
  await expect(stat(thumb('meta_cover.jpeg.320.jpeg'))).rejects.toThrow('ENOENT')
})

test('a copied folder gets the thumbnails of what it holds', async () => {
  await photo(at('old.jpg'))
  await mediaMaker.makeThumbForMedia(media('image', 'old.jpg'))
  await pause(20)
  const made_before = Date.now()
  await pause(20)
  await photo(at('changed.jpg'))
  await mediaMaker.makeThumbForMedia(media('image', 'changed.jpg'))

  const path_to_destination_folder = 'spaces/atelier/projects/masks-copy'
  const folders = { path_to_source_folder: path_to_folder, path_to_destination_folder }
  await mediaMaker.duplicateThumbFolder({ ...folders, made_before })
  const names = await readdir(getPathToUserContent('thumbs', path_to_destination_folder))
  expect(names).toContain('old.jpg.50.jpeg')
  expect(names).not.toContain('changed.jpg.50.jpeg')
})

test('nobody waits while thousands of thumbnails move with their folder', async () => {
  const [from, to] = ['spaces/atelier/projects/busy', 'spaces/atelier/projects/calm']
  const thumbs = (path: string) => getPathToUserContent('thumbs', path)
  await mkdir(thumbs(from), { recursive: true })
  for (let n = 0; n < 20_000; n++) writeFileSync(join(thumbs(from), `${n}.jpg.50.jpeg`), '')
  const before = process.threadCpuUsage()
  await mediaMaker.moveThumbFolder({ path_to_source_folder: from, path_to_destination_folder: to })
  const { user, system } = process.threadCpuUsage(before)
  expect((user + system) / 1000).toBeLessThan(50)
  expect(await readdir(thumbs(to))).toHaveLength(20_000)
})

test('a folder may go although its thumbnails stay', async () => {
  await writeFile(getPathToUserContent('thumbs/pages'), 'in the way')
  await mediaMaker.removeFolderThumbs({ path_to_folder: 'pages/terms' })
})

test('links show the picture that their page names, or else the page', async () => {
  const banner = await sharp({ create: { width: 60, height: 30, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  const ready = `<script>dispatchEvent(new CustomEvent('READY_FOR_EXPORT', { detail: { ready: true } }))</script>`
  const site = await serve((request, answer) => {
    if (request.url === '/img/banner') return answer.end(banner)
    if (request.url === '/fake') return answer.end('not a picture')
    const image = { '/page': '/img/banner', '/other': '/fake' }[request.url!] ?? 'https://'
    const metas = `<meta name="og:image" content="/fake"><meta property="og:image" content="${image}">`
    answer.setHeader('Content-Type', 'text/html').end(`${metas}<body style="background: blue">${ready}`)
  })
  const seen = async (name: string, page: string) => {
    await writeFile(at(name), site.host + page)
    const link = await mediaMaker.makeThumbForMedia(media('url', name))
    expect(Object.keys(link)).toEqual(['ogimage'])
    return colourAt(thumb(`${name}.ogimage.jpeg.50.jpeg`), 25, 10)
  }
  vi.spyOn(inner, 'check').mockReturnValue(false)
  try {
    expect(await seen('url-1.txt', '/page')).toEqual([254, 0, 0])
    expect(await seen('url-2.txt', '/other')).toEqual([0, 0, 254])
    expect(await seen('url-3.txt', '/unfinished')).toEqual([0, 0, 254])
  } finally {
    vi.restoreAllMocks()
    site.close()
  }
})

test('a link has its picture, however many beside it have names that nobody answers for', async () => {
  await photo(at('banner.jpg'))
  const banner = await readFile(at('banner.jpg'))
  const page = '<meta property="og:image" content="/banner">'
  const site = await serve((request, answer) => answer.end(request.url === '/banner' ? banner : page))
  /** What ends once ten seconds have passed. */
  const late: (() => void)[] = []
  names.lookup = (host) =>
    host === 'good.example'
      ? Promise.resolve([{ address: '127.0.0.1', family: 4 }])
      : new Promise((_, reject) => late.push(reject))
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => {
    const end = new AbortController()
    late.push(() => end.abort())
    return end.signal
  })
  vi.spyOn(inner, 'check').mockReturnValue(false)
  const show = async (host: string) => {
    await writeFile(at(`${host}.txt`), `http://${host}`)
    await makeLinkScreenshot(at(`${host}.txt`), at(`${host}.jpeg`))
  }
  try {
    // as many as are looked up at once for one person
    const dead = Array.from({ length: threads / 2 - 1 }, (_, n) => show(`dead-${n}.example`))
    const all_dead = Promise.allSettled(dead)
    await vi.waitFor(() => expect(late).toHaveLength(2 * dead.length))
    const good = show(`good.example:${site.host.split(':')[1]}`)
    await pause(100)
    for (const end of late.splice(0)) end()
    await good
    await all_dead
  } finally {
    names.lookup = undefined
    vi.restoreAllMocks()
    site.close()
  }
})

test('nobody reads on in a page that opens elements without end', async () => {
  const site = await serve((_request, answer) =>
    answer.end(`<meta name="og:image" content="/early">${'<b>'.repeat(1_000_000)}`),
  )
  vi.spyOn(inner, 'check').mockReturnValue(false)
  try {
    const page = await getPageMetadata({ url: `http://${site.host}`, for_network: false })
    expect(page.image).toBe('/early')
  } finally {
    vi.restoreAllMocks()
    site.close()
  }
})

async function serve(listener: RequestListener) {
  const server = createServer(listener)
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  return { host: `127.0.0.1:${(server.address() as AddressInfo).port}`, close: () => server.close() }
}

test('media tell their size, length and digest', async () => {
  await photo(at('tall.jpg'), { width: 400, height: 300, orientation: 5 })
  expect(await mediaMaker.getInfosForFile(media('image', 'tall.jpg'))).toEqual({
    ...{ width: 300, height: 400, ratio: 1.333 },
    ...{
      size: expect.any(Number),
      mtimems: expect.any(Number),
      hash: expect.stringMatching(/^[0-9a-f]{32}$/),
    },
  })

  // As a browser records: a live stream without a length in its header.
  await film(at('live.webm'), ...picture('320x180', 3), '-c:v', 'libvpx', '-f', 'webm', '-live', '1')
  const live = await mediaMaker.getInfosForFile(media('video', 'live.webm'))
  expect(live).toMatchObject({ width: 320, height: 180, ratio: 0.5625, duration: 3 })

  await film(at('flat.mp4'), ...picture('320x180', 1))
  await film(at('phone.mp4'), '-i', at('flat.mp4'), '-c', 'copy', '-metadata:s:v', 'rotate=90')
  const phone = await mediaMaker.getInfosForFile(media('video', 'phone.mp4'))
  expect(phone).toMatchObject({ width: 180, height: 320, ratio: 1.778 })

  await rm(at('phone.mp4'))
  expect(await mediaMaker.getInfosForFile(media('video', 'phone.mp4'))).toEqual(phone)

  // texts grow
  for (const words of ['Once', 'Once upon a time']) {
    await writeFile(at('tale.txt'), words)
    expect(await mediaMaker.getInfosForFile(media('text', 'tale.txt'))).toMatchObject({ size: words.length })
  }
})

test('nobody waits until a long film was read for its digest, which comes later', async () => {
  const [concert, sports, play] = ['concert.mov', 'sports.mov', 'play.mov'] as const
  for (const name of [concert, sports, play]) {
    await writeFile(at(name), '')
    await truncate(at(name), 300_000_000)
    const infos = await mediaMaker.getInfosForFile(media('other', name))
    expect(Object.keys(infos)).toEqual(['size', 'mtimems'])
  }
  // removed before its turn, it leaves nothing to another film of its name
  await mediaMaker.removeFileThumbs({ path_to_folder, media_filename: sports })
  await writeFile(at(sports), 'another one')
  expect(await mediaMaker.getInfosForFile(media('other', sports))).toMatchObject({ size: 11 })
  await vi.waitFor(
    async () => expect(await mediaMaker.getInfosForFile(media('other', play))).toHaveProperty('hash'),
    30_000,
  )
  expect(await mediaMaker.getInfosForFile(media('other', sports))).toMatchObject({ size: 11 })
})

// The last one here, since nothing takes back the end of a process.
test('what the end of the server interrupts is tried again after the next start', async () => {
  await writeFile(at('interrupted.mp4'), 'as good as unreadable')
  await runExitCleanup()
  await expect(mediaMaker.makeThumbForMedia(media('video', 'interrupted.mp4'))).rejects.toThrow()
  const made = await readdir(thumb('.'))
  expect(made.filter((name) => name.startsWith('interrupted'))).toEqual([])
})

test('whoever has thumbnails removed among thousands, hundreds of times at once, holds up nobody else', async () => {
  const path_to_folder = 'spaces/atelier/projects/thousands'
  const folder = getPathToUserContent('thumbs', path_to_folder)
  await mkdir(folder, { recursive: true })
  for (let n = 0; n < 9000; n++) writeFileSync(join(folder, `${n}.jpg.50.jpeg`), '')
  let done = 0
  const removeFor = (household: string) =>
    workFor([household], () => mediaMaker.removeFileThumbs({ path_to_folder, media_filename: 'a.jpg' }))
  const all = Array.from({ length: 100 }, () => removeFor('10.0.0.1').then(() => done++))
  await removeFor('10.0.0.2')
  expect(done).toBeLessThan(50)
  await Promise.all(all)
})
