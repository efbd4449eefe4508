/*
 * Starts the program's test server and a second, bare server process, fills the content folder
 * with 500 projects and then takes one measurement after another, printing each figure beside its
 * limit. Most measurements hand compare() two functions, the program's work and the least work
 * that gives the same outcome, and get a ratio back; memory reads a figure of its own. They share
 * both servers and one content folder, so the order of the table counts: the ZIP row reads a
 * gallery that the cold list has copied. Exceeding a limit adds a word to the printed line and
 * changes nothing else.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { createReadStream, readFileSync } from 'node:fs'
import { mkdir, readdir, readFile, truncate, writeFile } from 'node:fs/promises'
import http from 'node:http'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import sharp, { type Raw } from 'sharp'
import type { TaskEnd } from '../../common/notices.ts'
import type { FolderRecord } from '../../common/records.ts'
import { makeImagesFromPath } from '../../server/media/images.ts'
import { film, picture, tone } from '../../server/media/test-media.ts'
import { runtime, type Settings } from '../../server/runtime.ts'
import { listener, visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'
import { compare, quantile, ratio, type Result } from './compare.ts'
import { copyGallery, gallery, makeGallery, makeProjects, makeTopic, photo, space, topic } from './content.ts'
import { homePage, projectPage, requestsOf, slownessOf } from './pages.ts'

/**
 * Measures what the house promises about its speed, each against the bare work that can't be avoided. It judges
 * nothing: machines differ, and so do moments.
 */

interface Bench {
  server: TestServer
  /** The address of the bare server. Absolute paths follow it. */
  bare: string
}

/**
 * The rows run from top to bottom. The limit has no unit of its own: it is read in whatever unit
 * the measurement returns, such as a ratio, megabytes or a number of requests. The text in work is
 * also what the words of the command line are matched against.
 */
const budgets: { work: string; at_most: number; measure: (bench: Bench) => Promise<Result> }[] = [
  { work: 'thumbnails of a 12-megapixel photo', at_most: 1.15, measure: thumbnails },
  { work: 'export of a film', at_most: 1.1, measure: filmExport },
  { work: 'warm list of 500 projects', at_most: 2, measure: warmList },
  { work: 'memory with 500 projects and 100 people', at_most: 400, measure: memory },
  { work: 'cold list of a project with 300 media', at_most: 2, measure: coldList },
  { work: 'cold topic with 5000 messages', at_most: 3, measure: coldTopic },
  { work: 'ZIP of a project', at_most: 1.5, measure: zip },
  { work: 'upload of a 300 MB film', at_most: 2, measure: upload },
  { work: 'download of a 300 MB film', at_most: 1.5, measure: download },
  { work: 'small requests while a class of 30 works', at_most: 5, measure: classroom },
  { work: 'home page on a slow tablet', at_most: 2, measure: slownessOf(homePage) },
  { work: 'home page, requests of the first visit', at_most: 20, measure: requestsOf(homePage, 'first') },
  { work: 'project with 300 photos on a slow tablet', at_most: 2, measure: slownessOf(projectPage) },
  {
    work: 'project page, requests of the second visit',
    at_most: 15,
    measure: requestsOf(projectPage, 'later'),
  },
]

/** Reads an answer to its end without keeping it. */
async function drain(address: string, headers: http.OutgoingHttpHeaders = {}) {
  // A refused connection makes once() reject, so it ends the measurement instead of leaving it
  // waiting.
  const [response] = (await once(http.get(address, { headers }), 'response')) as [http.IncomingMessage]
  // An error can be answered much faster than real work and would pass for a good time.
  if (response.statusCode !== 200) throw new Error(`${address}: ${response.statusCode}`)
  // Without a reader the body would stay unread, and the time would cover little more than the
  // headers.
  for await (const _piece of response);
}

/**
 * Looks at the folder itself and doesn't descend, so the texts of a thumbs folder have to be asked
 * for separately. A folder that doesn't exist makes it reject.
 */
async function textsIn(full_path: string) {
  const names = await readdir(full_path)
  return names.filter((name) => name.endsWith('.txt')).map((name) => path.join(full_path, name))
}

/**
 * Both sides start from the same JPEG on disk and get the same four target paths.
 */
async function thumbnails({ server }: Bench): Promise<Result> {
  const full_path = path.join(server.folder, 'photo.jpg')
  await writeFile(full_path, await photo(4000, 3000))
  const sizes = [50, 220, 440, 1600].map((resolution) => ({
    resolution,
    new_path: path.join(server.folder, `photo.${resolution}.jpeg`),
  }))
  return compare(
    () => makeImagesFromPath({ full_path, sizes }),
    async () => {
      // The bare way decodes the photo once and takes the small copies from the largest one: 4000
      // × 3000 becomes 1600 × 1200, and from these pixels come 440 × 330, 220 × 165 and so on.
      const largest = sharp(full_path).autoOrient().resize(1600, 1600, { fit: 'inside' })
      // Raw pixels don't tell their own width, height and channels, so info has to travel with
      // them to the next sharp() call.
      const { data, info } = await largest.raw().toBuffer({ resolveWithObject: true })
      for (const { resolution, new_path } of sizes) {
        const copy = sharp(data, { raw: info as Raw }).resize(resolution, resolution, { fit: 'inside' })
        await copy.jpeg({ quality: 90 }).toFile(new_path)
      }
    },
  )
}

/** From the request to the film in its folder, with its thumbnails. */
async function filmExport({ server }: Bench): Promise<Result> {
  const project = `${space}/projects/project-0`
  const source = path.join(server.content, project, 'class.mp4')
  await film(
    source,
    ...picture('1280x720', 60, 30),
    ...tone(60),
    '-preset',
    'ultrafast',
    '-pix_fmt',
    'yuv420p',
  )
  // The film is put into the folder directly instead of being uploaded, so its meta file is
  // written by hand. The request below names the film by this file.
  await writeFile(`${source}.meta.txt`, '"$media_filename" = "class.mp4"\n"$type" = "video"\n')
  // Fits the picture into the frame and centres it on a padded ground. For this source both steps
  // change nothing: (1280 - 1280) / 2 gives an offset of 0.
  const size = 'scale=1280:720:force_original_aspect_ratio=decrease,pad=1280:720:(ow-iw)/2:(oh-ih)/2'
  const options = ['-vf', `${size},setsar=1,fps=30,format=yuv420p`, '-preset', 'fast', '-crf', '23']
  options.push(
    '-maxrate',
    '2000k',
    '-bufsize',
    '4000k',
    '-c:a',
    'aac',
    '-b:a',
    '192k',
    '-movflags',
    '+faststart',
  )
  // The size and the bitrate repeat the numbers in the bare options above, 1280 × 720 and 2000k.
  // Changing them in one place alone would compare two different films.
  const wish = { image_width: 1280, image_height: 720, video_bitrate: 2000, recipe: 'optimize_media' }
  return compare(
    async () => {
      const instructions = { ...wish, base_media_path: `${project}/class.mp4` }
      const { body } = await visitor(server.url).post(`${project}/class.mp4.meta.txt/_optimize`, instructions)
      // The room to listen in is named after the task, whose id comes with the answer to the
      // order.
      const follower = await listener(server.url, [`task_${body.task_id}`])
      const { event } = await new Promise<TaskEnd>((ended) => follower.socket.once('taskEnded', ended))
      follower.close()
      // A task that failed early would otherwise count as a very fast export.
      if (event !== 'completed') throw new Error('The film was not exported')
    },
    () => film(path.join(server.folder, 'export.mp4'), '-i', source, ...options),
    3,
  )
}

/** A file is sent as it is, while lists are packed for slow lines: so the bare work packs it, too. */
async function warmList({ server }: Bench): Promise<Result> {
  const address = `${server.url}/_api2/${space}/projects`
  // This first reading warms the list up before anything is timed, and its text becomes the file
  // that the bare side sends.
  const list = await (await fetch(address)).text()
  await writeFile(path.join(server.content, 'list.json'), list)
  const headers = { 'accept-encoding': 'gzip' }
  return compare(
    () => drain(address, headers),
    async () => {
      await drain(`${server.url}/list.json`, headers)
      await promisify(gzip)(list, { level: 1 })
    },
    31,
  )
}

async function coldList({ server }: Bench): Promise<Result> {
  await makeGallery(server.content, 300)
  // The first list doesn't wait for the thumbnails, whose making would slow the others.
  while (!(await hasAllThumbs(`${server.url}/_api2/${gallery(0)}`))) await wait(500)
  const rounds = 5
  // Each round needs a gallery that hasn't been read yet, and gallery 0 has been, by the waiting
  // above. Rounds 0 to 5 therefore take the copies 1 to 6.
  for (let number = 1; number <= rounds + 1; number++) await copyGallery(server.content, number)
  return compare(
    (round) => drain(`${server.url}/_api2/${gallery(round + 1)}`),
    async (round) => {
      // The list draws on the texts of the gallery and on those of its thumbnails, so the bare
      // side reads both folders.
      const places = ['', 'thumbs'].map((place) => path.join(server.content, place, gallery(round + 1)))
      const files = (await Promise.all(places.map((place) => textsIn(place)))).flat()
      await Promise.all(files.map((file) => readFile(file, 'utf8')))
    },
    rounds,
  )
}

async function hasAllThumbs(address: string) {
  const { $files } = (await (await fetch(address)).json()) as FolderRecord
  return $files!.every(({ $thumbs }) => $thumbs)
}

async function coldTopic({ server }: Bench): Promise<Result> {
  const rounds = 3
  // A topic that has been listed once is no longer cold, so rounds 0 to 3 get one each.
  for (let number = 0; number <= rounds; number++) await makeTopic(server.content, number, 5000)
  return compare(
    (round) => drain(`${server.url}/_api2/${topic(round)}`),
    async (round) => {
      const files = await textsIn(path.join(server.content, topic(round)))
      await Promise.all(files.map((file) => readFile(file, 'utf8')))
    },
    rounds,
  )
}

async function zip({ server, bare }: Bench): Promise<Result> {
  // The login travels as JSON in the authorization header. It is fetched before compare() starts,
  // so it isn't part of the time.
  const headers = { authorization: JSON.stringify(await adminOf(server)) }
  return compare(
    () => drain(`${server.url}/_api2/${gallery(1)}.zip`, headers),
    () => drain(bare + path.join(server.content, gallery(1))),
  )
}

async function adminOf(server: TestServer) {
  const token_path = 'authors/admin'
  const { body } = await visitor(server.url).post(`${token_path}/_login`, { $password: 'let me in' })
  return { token: body.token, token_path }
}

const megabytes = 300

async function largeFilm(file: string) {
  await film(file, ...picture('1280x720', 10), '-pix_fmt', 'yuv420p')
  // Lengthens the short film with zero bytes to 300 × 2^20, that is 314,572,800 bytes, which
  // spares the encoding of a really long one.
  await truncate(file, megabytes * 2 ** 20) // players skip what follows the film
  return file
}

async function upload({ server, bare }: Bench): Promise<Result> {
  const file = await largeFilm(path.join(server.folder, 'film.mp4'))
  const send = async (address: string, head = '', tail = '', headers: http.OutgoingHttpHeaders = {}) => {
    const request = http.request(address, { method: 'POST', headers })
    // The listener is set before the first byte goes out, so that an early answer or error isn't
    // missed.
    const answered = once(request, 'response')
    request.write(head)
    // The request has to stay open after the file, because the closing boundary still follows it.
    await pipeline(createReadStream(file), request, { end: false })
    request.end(tail)
    const [response] = (await answered) as [http.IncomingMessage]
    for await (const _piece of response);
    if (response.statusCode !== 200) throw new Error(`The upload was refused: ${response.statusCode}`)
  }
  // The header of the one form part, up to the empty line after which the file's bytes begin. Its
  // boundary must match the one in the content type: "bench" there, "--bench" here and "--bench--"
  // at the end. The bare side sends the bytes without this frame.
  const head =
    '--bench\r\ncontent-disposition: form-data; name="file"; filename="film.mp4"\r\ncontent-type: video/mp4\r\n\r\n'
  const headers = { 'content-type': 'multipart/form-data; boundary=bench' }
  return compare(
    () => send(`${server.url}/_api2/${space}/projects/project-1/_upload`, head, '\r\n--bench--\r\n', headers),
    () => send(bare + path.join(server.folder, 'copy.mp4')),
    3,
  )
}

async function download({ server, bare }: Bench): Promise<Result> {
  const file = await largeFilm(path.join(server.content, space, 'projects/project-1/large.mp4'))
  return compare(
    () => drain(`${server.url}/${space}/projects/project-1/large.mp4`),
    () => drain(bare + file),
  )
}

/** Thirty pupils look around, send photos and write captions while somebody asks for small things. */
async function classroom({ server }: Bench): Promise<Result> {
  // Sends 200 requests one after another with a pause of 40 ms and returns the time that 95 % of
  // them keep within. A mean would hide the few slow ones that people notice.
  const small = async () => {
    const times: number[] = []
    for (let count = 0; count < 200; count++) {
      const began = performance.now()
      await drain(`${server.url}/_api2/${space}/projects/project-2`)
      times.push(performance.now() - began)
      await wait(40)
    }
    return quantile(times, 0.95)
  }
  // Has to be measured before the first pupil starts, as it is what the busy time is divided by.
  const idle = await small()

  let over = false
  const camera = await photo(2000, 1500)
  // The pupils begin 100 ms apart, the last after 2.9 seconds, and work in projects 10 to 39. So
  // no two share a project, and none touches project 2, which is being timed.
  const pupils = Array.from({ length: 30 }, async (_, number) => {
    const pupil = visitor(server.url)
    const project = `${space}/projects/project-${number + 10}`
    await wait(number * 100)
    while (!over) {
      const { body } = await pupil.upload(`${project}/_upload`, 'photo.jpg', camera)
      await pupil.get(project)
      await pupil.patch(`${project}/${body.meta_filename}`, { caption: 'Our boat floats' })
      await wait(3000)
    }
  })
  const busy = await small()
  over = true
  // Lets the uploads under way come to an end, so that they don't weigh on the next measurement,
  // and brings up an error that a pupil ran into.
  await Promise.all(pupils)
  return ratio(busy, idle)
}

async function memory({ server }: Bench): Promise<Result> {
  const people = await Promise.all(
    Array.from({ length: 100 }, () => listener(server.url, [`${space}/projects`])),
  )
  await drain(`${server.url}/_api2/${space}/projects`)
  // Must be read while the hundred listeners are still connected. The file exists on Linux and
  // gives kilobytes: 204800 there becomes 200 MB.
  const status = readFileSync(`/proc/${server.child.pid}/status`, 'utf8')
  for (const person of people) person.close()
  const figure = Number(/VmRSS:\s+(\d+)/.exec(status)![1]) / 1024
  return { figure, unit: 'MB', detail: 'resident, with every list read' }
}

const base = JSON.parse(readFileSync(new URL('../../settings_base.json', import.meta.url), 'utf8'))
// The thumbnail measurement calls the image code in this process, not in the server, so the
// settings have to be set here as well.
runtime.settings = base as Settings
const server = await startTestServer()
const bare_server = fork(new URL('bare-server.ts', import.meta.url))
try {
  // The first message of the bare server is its port.
  const [port] = await once(bare_server, 'message')
  const bare = `http://localhost:${port}`
  await mkdir(server.content, { recursive: true })
  await makeProjects(server.content, 500)

  const wanted = process.argv.slice(2)
  for (const { work, at_most, measure } of budgets) {
    // Without words every row runs. With some, a row runs if it contains one of them, capitals
    // included: "film" picks the export, the upload and the download.
    if (wanted.length && !wanted.some((word) => work.includes(word))) continue
    const { figure, unit, detail } = await measure({ server, bare })
    const shown = `${figure.toFixed(unit === '×' ? 2 : 0)} ${unit}`
    // Compares the unrounded figure, so 2.004 against 2 is shown as 2.00 and still marked.
    const mark = figure > at_most ? '  over' : ''
    console.log(`${work.padEnd(44)}${shown.padStart(9)}   at most ${at_most} ${unit}   (${detail})${mark}`)
  }
} finally {
  bare_server.kill()
  await server.stop()
}
