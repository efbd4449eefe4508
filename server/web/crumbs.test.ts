import { once } from 'node:events'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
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
