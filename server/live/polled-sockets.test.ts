/*
 * Checks polling lines over plain HTTP: each test starts a server on a free port that lets
 * everybody in, but whose `open` callback never resumes the socket, so messages pile up as early
 * ones.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished } from 'vitest'
import { polled_path } from '#common/shared-texts.ts'
import { onPolledSocket } from './polled-sockets.ts'

const opened = async () => {
  const server = createServer()
  onTestFinished(() => void server.close())
  onPolledSocket(
    server,
    async () => undefined,
    () => {},
  )
  await once(server.listen(0), 'listening')
  const { port } = server.address() as AddressInfo
  return `http://localhost:${port}${polled_path}/?EIO=4&transport=polling`
}

it('keeps few messages of somebody who is not let in yet', async () => {
  const address = await opened()
  const { sid } = JSON.parse((await (await fetch(address)).text()).slice(1))
  const body = Array.from({ length: 90 }, () => '4').join('\x1e')
  // The first 90 fit under `most_messages` (100). The 101st, within the second request, ends the
  // line, so the third finds its `sid` unknown and gets 400.
  const send = async () => (await fetch(`${address}&sid=${sid}`, { method: 'POST', body })).status
  expect(await send()).toBe(200)
  await send()
  expect(await send()).toBe(400)
})

it('gives no line to the scripts of another site', async () => {
  // With `j` still in the query, the engine would wrap the packet in a script call, and the answer
  // would not begin with `0{`.
  const answer = await fetch(`${await opened()}&j=0`)
  expect(await answer.text()).toMatch(/^0{/)
})
