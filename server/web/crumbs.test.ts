import { once } from 'node:events'
import { createServer, request, type IncomingMessage } from 'node:http'
import { connect, Socket, type AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { RequestWithoutCrumbs } from './crumbs.ts'

test('a body may come line by line, and not endlessly letter by letter', async () => {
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
  const lines = Array.from({ length: 5000 }, (_, n) => `${n};${'x'.repeat(n % 150)}\n`)
  for (const pieces of [['a'], lines, lines.map((line) => line.slice(0, 20))])
    expect((await send(pieces)) === pieces.join('')).toBe(true)
  await expect(send(Array(20_000).fill('a'))).rejects.toThrow()
  server.close()
})

test('crumbs that come together are kept as one piece until somebody reads them', async () => {
  const server = createServer({ IncomingMessage: RequestWithoutCrumbs })
  await once(server.listen(0), 'listening')
  const socket = connect((server.address() as AddressInfo).port, 'localhost')
  const head = 'POST / HTTP/1.1\r\nHost: x\r\nTransfer-Encoding: chunked\r\n\r\n'
  socket.write(`${head}${'1\r\nx\r\n'.repeat(5000)}0\r\n\r\n`)
  const [request] = (await once(server, 'request')) as [IncomingMessage]
  await expect.poll(() => request.complete).toBe(true)
  const pieces: Buffer[] = []
  request.on('data', (piece: Buffer) => pieces.push(piece))
  await once(request, 'end')
  expect(Buffer.concat(pieces)).toHaveLength(5000)
  expect(pieces.length).toBeLessThan(20)
  socket.destroy()
  server.close()
})

test('crumbs are joined before all have come: those of a thousand connections may arrive at once', () => {
  const request = new RequestWithoutCrumbs(new Socket())
  for (let n = 0; n < 5000; n++) request.push(Buffer.from('x'))
  expect(request.readableLength).toBeGreaterThan(4000)
})
