/*
 * Yields two measures taken on one throwaway school and one server. A lone visitor's small
 * requests are timed first on the idle server, then again while 30 simulated pupils upload, patch
 * and read projects. Once the pupils are done, 100 sockets connect and the resident memory of the
 * server process is read. The order counts: the idle time has to be taken before the first pupil
 * starts.
 */
import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { io, type Socket } from 'socket.io-client'
import { visitor } from '../../tests/support/api.ts'
import { startTestServer } from '../../tests/support/server.ts'
import type { Measure } from '../bench.ts'
import { full_project, makeSchool, projects } from './support.ts'

/** What a class of 30 at work does to everybody else, and what a whole school costs in memory. */
export async function* measure(): AsyncGenerator<Measure> {
  const folder = await makeSchool()
  const server = await startTestServer({ folder })
  const pupil = visitor(server.url)
  const sockets: Socket[] = []
  try {
    const ask = () => pupil.get(`${projects}/project-1?no_files=true`)
    const idle = await slowest(ask, 300)
    const photo = new Blob([await readFile(path.join(folder, 'photo.jpg'))])
    let is_working = true
    const pupils = Array.from({ length: 30 }, async (_, place) => {
      const project = `${projects}/project-${place}`
      while (is_working) {
        const form = new FormData()
        form.append('file', photo, 'image.jpg')
        await pupil.post(`${project}/_upload`, form)
        await pupil.patch(project, { description: `Changed at ${Date.now()}` })
        await pupil.get(project)
        await new Promise((rest) => setTimeout(rest, 1000 + Math.random() * 1000))
      }
    })
    const busy = await slowest(ask, 300)
    // A pupil looks at the flag only between rounds, so waiting for them lets running uploads end
    // before memory is measured.
    is_working = false
    await Promise.all(pupils)
    yield {
      work: 'small requests while a class of 30 works',
      against: 'the same requests when idle',
      took: busy,
      other: idle,
      at_most: 5,
    }

    for (let n = 0; n < 100; n++) sockets.push(io(server.url, { transports: ['websocket'], forceNew: true }))
    await Promise.all(sockets.map((socket) => new Promise<void>((done) => socket.once('connect', done))))
    for (const list of [projects, full_project]) await pupil.get(list)
    // Linux gives VmRSS in kB: 409600 kB becomes 400 MB, which is a ratio of exactly 1.
    const status = await readFile(`/proc/${server.child.pid}/status`, 'utf8')
    yield {
      work: 'memory with 500 projects and 100 connected people',
      against: '400 MB',
      took: Number(/VmRSS:\s+(\d+)/.exec(status)![1]) / 1024,
      other: 400,
      at_most: 1,
    }
  } finally {
    for (const socket of sockets) socket.close()
    await server.stop({ keep: true })
    await rm(folder, { recursive: true, force: true })
  }
}

/** 95 % of the requests, sent one after the other, are answered within this time. */
async function slowest(ask: () => Promise<unknown>, times: number): Promise<number> {
  const took: number[] = []
  for (let n = 0; n < times; n++) {
    const start = performance.now()
    await ask()
    took.push(performance.now() - start)
    await new Promise((rest) => setTimeout(rest, 10))
  }
  // With 300 times the index is 285, so 14 answers were slower than the one returned.
  return took.sort((a, b) => a - b)[Math.floor(times * 0.95)]!
}
