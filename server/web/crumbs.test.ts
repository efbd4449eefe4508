/*
 * Sends bodies in tiny chunks to servers that use `RequestWithoutCrumbs`, and checks that they
 * arrive whole, are joined early and are cut off when there are too many. Most tests write raw
 * HTTP to a socket, which fixes the length of each chunk. What is left of a household's allowance
 * is kept by the module, so it carries over from one test to the next.
 */
import { once } from 'node:events'
import { createServer, request, type IncomingMessage } from 'node:http'
import { connect, Socket, type AddressInfo } from 'node:net'
import { duplexPair } from 'node:stream'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { RequestWithoutCrumbs } from './crumbs.ts'

const head = 'POST / HTTP/1.1\r\nHost: x\r\nTransfer-Encoding: chunked\r\n\r\n'

test('a body may come line by line', async () => {
  const server = createServer({ IncomingMessage: RequestWithoutCrumbs }, async (request, response) => {
    response.end(await text(request).catch(() => ''))
  })
  await once(server.listen(0), 'listening')
  async function send(pieces: string[]) {
    const { port } = server.address() as AddressInfo
    const sent = request({ port, method: 'POST' })
    for (const piece of pieces) sent.write(piece)
    sent.end()
    const [answer] = await once(sent, 'response')
    return text(answer)
  }
  // From 3 bytes to more than 150, so that pieces on both sides of the limit of 100 follow one
  // another and a wrong order would show. Cut to 20 below, they are crumbs throughout.
  const lines = Array.from({ length: 5000 }, (_, n) => `${n};${'x'.repeat(n % 150)}\n`)
  for (const pieces of [['a'], lines, lines.map((line) => line.slice(0, 20))])
    expect((await send(pieces)) === pieces.join('')).toBe(true)
  server.close()
})

test('crumbs that come together are kept as one piece until somebody reads them', async () => {
  const server = createServer({ IncomingMessage: RequestWithoutCrumbs })
  await once(server.listen(0), 'listening')
  const socket = connect((server.address() as AddressInfo).port, 'localhost')
  socket.write(`${head}${'1\r\nx\r\n'.repeat(5000)}0\r\n\r\n`)
  const [request] = (await once(server, 'request')) as [IncomingMessage]
  // The whole body has to be there before anybody reads, or the pieces would be handed on as they
  // come.
  await expect.poll(() => request.complete).toBe(true)
  const pieces: Buffer[] = []
  request.on('data', (piece: Buffer) => pieces.push(piece))
  await once(request, 'end')
  expect(Buffer.concat(pieces)).toHaveLength(5000)
  // Joined by 300, 5000 crumbs make 16 full pieces and one of 200. A few more may arise when they
  // arrive in several rounds.
  expect(pieces.length).toBeLessThan(20)
  socket.destroy()
  server.close()
})

test('crumbs are joined before all have come: those of a thousand connections may arrive at once', () => {
  const request = new RequestWithoutCrumbs(new Socket())
  // No `setImmediate` can run during this loop, so just the count joins them: after 16 times 300,
  // 4800 bytes are readable and 200 still wait.
  for (let n = 0; n < 5000; n++) request.push(Buffer.from('x'))
  expect(request.readableLength).toBeGreaterThan(4000)
})

test('a household can bring no endless crumbs, however many connections share them, and still sends whole pieces', async () => {
  let taken = 0
  class Counted extends RequestWithoutCrumbs {
    constructor(socket: Socket) {
      super(socket)
      // The parent sets `push` on the request itself, where it would hide a method of this class.
      // So it is wrapped here, after `super`, to count what the parser hands over.
      const { push } = this
      this.push = (piece) => {
        taken++
        return push(piece)
      }
    }
  }
  const server = createServer({ IncomingMessage: Counted }, async (request, response) => {
    response.end(await text(request).catch(() => ''))
  })
  await once(server.listen(0), 'listening')
  const { port } = server.address() as AddressInfo
  const crumbs = `${head}${'1\r\nx\r\n'.repeat(9000)}0\r\n\r\n`
  const send = async (body: string) => {
    const socket = connect(port, 'localhost').on('error', () => {})
    socket.end(body)
    return text(socket).catch(() => '')
  }
  await Promise.all(Array.from({ length: 40 }, () => send(crumbs)))
  // Of 360,000 crumbs sent, the free 100,000 may pass, and some more until the connections are
  // cut.
  expect(taken).toBeLessThan(150_000)
  // One crumb per request never reaches the count of 300 at which the allowance is asked, so these
  // pass although it is used up.
  for (let n = 0; n < 40; n++) expect(await send(`${head}3\r\nsea\r\n0\r\n\r\n`)).toMatch(/sea/)
  server.close()
})

test('whoever comes just after endless crumbs and an upgrade brings a whole body', async () => {
  const bodies: string[] = []
  const server = createServer({ IncomingMessage: RequestWithoutCrumbs }, async (request) => {
    const body = await text(request).catch(() => '')
    if (request.url === '/next') bodies.push(body)
  })
  // The new connection begins within the upgrade itself, when it may get the parser that the old
  // one has just let go. If that parser still took no body, `sea` would be lost and noted as an
  // empty text.
  server.on('upgrade', (_request, socket) => {
    socket.destroy()
    const [near, far] = duplexPair()
    server.emit('connection', near)
    far.write('POST /next HTTP/1.1\r\nHost: x\r\nContent-Length: 3\r\n\r\nsea')
  })
  await once(server.listen(0), 'listening')
  const { port } = server.address() as AddressInfo
  const upgrade = 'GET / HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n'
  const send = async () => {
    const socket = connect(port, 'localhost').on('error', () => {})
    socket.end(`${head}${'1\r\nx\r\n'.repeat(9000)}0\r\n\r\n${upgrade}`)
    await text(socket).catch(() => '')
  }
  await Promise.all(Array.from({ length: 40 }, send))
  expect(bodies).not.toContain('')
  server.close()
})
