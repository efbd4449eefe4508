/*
 * Times the real server against simpler ways of moving the same bytes. Both the server and a bare
 * one, which only streams files, work on the same content folder, so each pair of requests touches
 * the same data. The first server measures a warm list, a ZIP, a download and an upload. A second
 * one, started on that folder without its content cache, then measures a cold list against plain
 * file reads. The folder is removed only after the second server has stopped.
 */
import { execFile } from 'node:child_process'
import { createReadStream, createWriteStream, openAsBlob } from 'node:fs'
import { appendFile, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { startTestServer } from '../../tests/support/server.ts'
import type { Measure } from '../bench.ts'
import { compare, full_project, makeSchool, projects } from './support.ts'

/** Lists, ZIP archives and large files through the real server. */
export async function* measure(): AsyncGenerator<Measure> {
  const folder = await makeSchool()
  const content = path.join(folder, 'content')
  const bare = await startBareServer(content)
  const server = await startTestServer({ folder })
  try {
    const list = `${server.url}/_api2/${projects}`
    // The answer is saved inside the content folder, so that the server can hand out the very same
    // bytes as a file. Fetching it here also means that the list has been asked for once before
    // timing starts.
    await writeFile(path.join(content, 'list.json'), await (await fetch(list)).text())
    yield {
      work: 'warm list of 500 projects',
      against: 'serving the same bytes as a static file',
      ...(await compare(
        () => drain(list),
        () => drain(`${server.url}/list.json`),
      )),
      at_most: 2,
    }
    const zip = `${server.url}/_api2/${full_project}.zip`
    yield {
      work: 'ZIP of a project',
      against: 'copying the same files through one stream',
      ...(await compare(
        () => drain(zip),
        () => drain(`${bare.url}/${full_project}`),
      )),
      at_most: 1.5,
    }
    const film = path.join(content, 'film.mp4')
    await makeFilm(film, 300)
    yield {
      work: 'download of a 300 MB film',
      against: 'one bare stream',
      ...(await compare(
        () => drain(`${server.url}/film.mp4`),
        () => drain(`${bare.url}/film.mp4`),
        5,
      )),
      at_most: 1.5,
    }
    yield {
      work: 'upload of a 300 MB film',
      against: 'one bare stream',
      ...(await compare(
        () => send(film, `${server.url}/_api2/${projects}/project-1/_upload`),
        () => send(film, `${bare.url}/upload`),
        5,
      )),
      at_most: 2,
    }
  } finally {
    await server.stop({ keep: true })
    bare.stop()
  }

  // The setting cannot be changed on the first server from here, so a new one starts on the folder
  // that the first left in place.
  const forgetful = await startTestServer({ folder, settings: { cache_content: false } })
  try {
    const names = (await readdir(path.join(content, full_project))).filter((name) =>
      name.endsWith('.meta.txt'),
    )
    // Two files are read for a medium: "a.jpg.meta.txt" in the project and "a.jpg.infos.txt" under
    // thumbs. With 300 media that makes 600 reads.
    const files = names.flatMap((name) => [
      path.join(content, full_project, name),
      path.join(content, 'thumbs', full_project, name.replace('.meta.txt', '.infos.txt')),
    ])
    yield {
      work: 'cold list of a project with 300 media',
      against: 'reading the same files in parallel and nothing else',
      ...(await compare(
        () => drain(`${forgetful.url}/_api2/${full_project}`),
        () => Promise.all(files.map((file) => readFile(file))),
      )),
      at_most: 2,
    }
  } finally {
    await forgetful.stop({ keep: true })
    await rm(folder, { recursive: true, force: true })
  }
}

/** A short film that is made as large as a long one by a box that players skip. */
async function makeFilm(file: string, size_in_mo: number) {
  const picture = 'testsrc2=size=1280x720:rate=30:duration=5'
  await promisify(execFile)('ffmpeg', ['-y', '-f', 'lavfi', '-i', picture, '-pix_fmt', 'yuv420p', file])
  // The filler is what the clip lacks: 300 MB are 314,572,800 bytes, so a clip of 2,000,000 gets a
  // box of 312,572,800. A clip larger than the wanted size would make the length negative, and
  // alloc would throw.
  const box = Buffer.alloc(size_in_mo * 1_048_576 - (await stat(file)).size)
  // An MP4 box starts with its own length in four bytes, header included, followed by four letters
  // for its type. The length has to stay below 4 GiB to fit.
  box.writeUInt32BE(box.length)
  box.write('free', 4)
  await appendFile(file, box)
}

async function drain(url: string) {
  const answer = await fetch(url)
  if (!answer.ok) throw new Error(`${url} answered ${answer.status}`)
  // The body is read to its end and thrown away, because fetch resolves as soon as the headers are
  // there and the transfer would go unmeasured.
  for await (const _chunk of answer.body!);
}

async function send(file: string, url: string) {
  // The blob refers to the file on disk, so 300 MB need not be loaded into memory before sending.
  const film = new File([await openAsBlob(file)], 'film.mp4')
  const body = new FormData()
  body.append('file', film)
  const answer = await fetch(url, { method: 'POST', body })
  if (!answer.ok) throw new Error(`${url} answered ${answer.status}`)
}

/** Sends and receives files and does nothing else. */
async function startBareServer(content: string) {
  const answer = async (req: IncomingMessage, res: ServerResponse) => {
    if (req.method === 'POST') {
      await pipeline(req, createWriteStream(path.join(content, 'received')))
      return res.end()
    }
    const target = path.join(content, req.url!)
    const is_folder = (await stat(target)).isDirectory()
    // A single file becomes a list with one empty name, and joining that to the target gives the
    // target again. One loop thus serves both cases. The recursive listing also names subfolders,
    // which the loop passes over.
    const names = is_folder ? await readdir(target, { recursive: true }) : ['']
    await pipeline(async function* () {
      for (const name of names) {
        const file = path.join(target, name)
        if ((await stat(file)).isFile()) yield* createReadStream(file)
      }
    }, res)
  }
  const server = createServer((req, res) => void answer(req, res))
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    stop() {
      server.close()
      // Closing alone waits for open connections, and fetch keeps its own alive for reuse.
      server.closeAllConnections()
    },
  }
}
