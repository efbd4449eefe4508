import { once } from 'node:events'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { RequestWithoutCrumbs } from './crumbs.ts'

test('a body may come in many pieces, and not letter by letter', async () => {
  const server = createServer({ IncomingMessage: RequestWithoutCrumbs }, async (request, response) => {
    const { length } = await text(request).catch(() => '')
    response.end(String(length))
  })
  await once(server.listen(0), 'listening')
  async function send(piece: string, count: number) {
    const { port } = server.address() as AddressInfo
    const sent = request({ port, method: 'POST' })
    for (let i = 0; i < count; i++) sent.write(piece)
    sent.end()
    const [answer] = await once(sent, 'response')
    return text(answer)
  }
  expect(await send('a', 500)).toBe('500')
  expect(await send('a'.repeat(200), 5000)).toBe('1000000')
  await expect(send('a', 5000)).rejects.toThrow()
  server.close()
})
