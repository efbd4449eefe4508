/*
 * Follows one text whose writer loses the right to write while connected. The key that was sent
 * when the socket opened later lets that text be stored once, without any login, provided the
 * sender knows what the text says now.
 */
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { login, visitor } from '../support/api.ts'
import { startTestServer } from '../support/server.ts'

test('whoever was writing when their right ended stores that text once, on top of what others saved', async () => {
  const server = await startTestServer()
  try {
    const admin = await login(server.url)
    const open = { title: 'Farm', requested_slug: 'farm', $contributors: 'everyone' }
    await admin.post('spaces/_create', open)
    const upload = async (name: string) =>
      (await admin.upload('spaces/farm/_upload', name, 'Hens')).body.uploaded_meta.$path as string
    const [text, other] = [await upload('a.txt'), await upload('b.txt')]

    const key = 'known to one page alone'
    // The key travels as the WebSocket subprotocol, which allows few characters; base64url keeps
    // to them.
    const protocol = Buffer.from(JSON.stringify({ last_words: key })).toString('base64url')
    const address = `${server.url.replace('http', 'ws')}/isSharedb?path_to_meta=${encodeURIComponent(text)}`
    const writer = new WebSocket(address, protocol)
    await once(writer, 'message')
    // Nobody contributes any longer, so the server closes the socket with 4403.
    await admin.patch('spaces/farm', { $contributors: [] })
    expect((await once(writer, 'close'))[0]).toBe(4403)
    await admin.patch(text, { $content: 'Hens, goats' })

    const stranger = visitor(server.url)
    // `known` is the text the sender believes to be stored.
    const store = (path: string, key: string, known: string) =>
      stranger.post(`${path}/_lastWords`, { key, text: 'Old hens, goats' }, { $content: known })
    expect((await store(text, 'a guess that is long enough', 'Hens')).status).toBe(403)
    expect((await store(other, key, 'Hens')).status).toBe(403)
    expect((await stranger.patch(text, { $content: 'x' })).status).toBe(403)
    // The right key with an outdated text gets 412 and the present text, and can be used again.
    expect(await store(text, key, 'Hens')).toMatchObject({ status: 412, body: { err_infos: 'Hens, goats' } })
    expect((await store(text, key, 'Hens, goats')).status).toBe(200)
    expect((await admin.get(text)).body.$content).toBe('Old hens, goats')
    // The key is spent now.
    expect((await store(text, key, 'Old hens, goats')).status).toBe(403)
  } finally {
    await server.stop()
  }
})
