/*
 * Lets two accounts with equal rights try to reach what belongs to one of them: words in a private
 * topic, pictures in a film, removed messages and marks of what was read. Content can leave by
 * many ways, such as reading, copying, covers, exports, plain file addresses and live notices, and
 * each has to apply the same rights. An administrator joins in where even that role sees less or
 * more. The server is shared, so each try makes a topic of its own.
 */
import { readFile } from 'node:fs/promises'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { listener, login, signUp, type Visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
let ana: Visitor
let ben: Visitor

beforeAll(async () => {
  server = await startTestServer()
  ;[ana, ben] = (await Promise.all([signUp(server.url, 'ana'), signUp(server.url, 'ben')])) as [
    Visitor,
    Visitor,
  ]
})
afterAll(() => server.stop())

/** Each try has a topic of its own. */
let count = 0

test('private words stay among those who may open the topic, whichever way others try', async () => {
  const topic = `chats/secret-${++count}`
  await ana.post('chats/_create', {
    title: `Secret ${count}`,
    requested_slug: `secret-${count}`,
    $status: 'private',
    $admins: ['authors/ana'],
    $contributors: [],
  })
  await ana.upload(`${topic}/_upload`, 'message-1.txt', 'a surprise for Ben')
  const message = `${topic}/message-1.txt.meta.txt`
  expect((await ben.get(message)).status).toBe(401)
  // Ben may write to his own folder, so a copy, a cover or a film made there would hand him the
  // message unless the source is checked too.
  const own = { path_to_destination_folder: 'authors/ben' }
  expect((await ben.post(`${message}/_copy`, own)).status).toBe(401)
  expect((await ben.patch('authors/ben?cover', { path_to_meta: message })).status).toBe(401)
  const film = { recipe: 'video_assemblage', montage: [{ path: `/${topic}/message-1.txt`, type: 'image' }] }
  expect((await ben.post('authors/ben/_export', film)).status).toBe(401)
  // The caption only looks like a path. It is plain text, so the export must not be refused
  // because of it.
  const words = { recipe: 'stopmotion', additional_meta: { caption: 'chats/chiens/lapins' } }
  expect((await ben.post('authors/ben/_export', words)).status).toBe(200)
  // The words are replaced, not lost: the earlier version moves to the archives, which ana and the
  // administrator still see.
  await ana.patch(message, { $content: 'message_removed' })

  const admin = await login(server.url)
  expect((await ana.get(message)).body.$archives).toHaveLength(1)
  expect((await admin.get(message)).body.$archives).toHaveLength(1)
  // Now Ben may open the topic, yet he gets the present text alone, without the archives.
  await ana.patch(topic, { $contributors: ['authors/ben'] })
  const { body } = await ben.get(message)
  expect([body.$content, body.$archives]).toEqual(['message_removed', undefined])
  // Both are asked for as plain files without a login, since rights in the API would be worth
  // little if the files themselves were served.
  for (const file of [`${topic}/message-1.txt`, `archives/${topic}/message-1`])
    expect((await fetch(`${server.url}/${file}`)).status, file).toBe(403)
})

test('a film shows nothing of a topic that closes while it is made', async () => {
  const { body } = await ana.post('chats/_create', { title: `Open ${++count}`, $admins: ['authors/ana'] })
  const topic = `chats/${body.new_folder_slug}`
  await ana.patch(topic, { $status: 'public' })
  const red = { create: { width: 60, height: 40, channels: 3, background: 'red' } } as const
  await ana.upload(`${topic}/_upload`, 'red.png', await sharp(red).png().toBuffer())
  const film = { recipe: 'video_assemblage', montage: [{ path: `/${topic}/red.png`, type: 'image' }] }
  // The export is accepted because the topic is still public. It closes right afterwards, so the
  // rights must be looked at again while the film is made.
  const { task_id } = (await ben.post('authors/ben/_export', film)).body
  await ana.patch(topic, { $status: 'private', $contributors: [] })
  const window = await listener(server.url, [`task_${task_id}`])
  const lastWord = () => window.heard.at(-1)
  // Accepting the task says nothing about its outcome, so this waits for its last notice, which
  // must name the closed topic as the reason.
  await vi.waitUntil(() => lastWord()?.name === 'taskEnded', { timeout: 60_000 })
  expect(lastWord()!.notice).toMatchObject({ event: 'failed', message: { code: 'folder_private' } })
  window.close()
})

test('removed words of a removed topic stay with those who look after topics', async () => {
  const { body } = await ana.post('chats/_create', { title: `Gone ${++count}`, $admins: ['authors/ana'] })
  const slug = body.new_folder_slug
  await ana.upload(`chats/${slug}/_upload`, 'message-1.txt', 'a surprise for Ben')
  await ana.delete(`chats/${slug}/message-1.txt.meta.txt`)
  await ana.delete(`chats/${slug}`)
  // The message was removed before its topic, so it lies in the topic's bin, which in turn lies in
  // the bin of all topics.
  const message = `chats/_bin/${slug}/_bin/message-1.txt.meta.txt`
  // Reading from the disk proves that the message is at this path. Otherwise a mistaken address
  // would also give an answer without content, and the test would pass for nothing.
  expect((await readFile(`${server.content}/${message}`, 'utf8')).length).toBeGreaterThan(0)
  expect((await ben.get(message)).body).not.toHaveProperty('$content')
  expect((await ben.post(`${message}/_copy`, { path_to_destination_folder: 'authors/ben' })).status).toBe(404)
})

test('what somebody has read is for them alone, also in notices', async () => {
  // Both listen to the same folder and differ only in their login, so any difference between the
  // notices comes from who receives them.
  const windows = await Promise.all(
    [ana, ben].map(({ credentials }) => listener(server.url, ['authors/ana'], credentials)),
  )
  const chat_read_indexes = { 'chats/secret': 1 }
  const { body } = await ana.post('authors/ana/_upload', {
    chat_read_indexes,
    requested_slug: 'chat-read-index',
  })
  const path = `authors/ana/${body.meta_filename}`
  await ana.patch(path, { chat_read_indexes })

  // The upload and the change make one notice each, hence two for each window.
  const told = await Promise.all(windows.map((window) => window.next(2)))
  const [hers, his] = told.map((notices) => JSON.stringify(notices))
  expect([hers, his].map((notices) => notices!.includes('chats/secret'))).toEqual([true, false])
  for (const [person, sees] of [
    [ana, true],
    [ben, false],
  ] as const)
    for (const address of [path, 'authors/ana'])
      expect(JSON.stringify((await person.get(address)).body).includes('chats/secret'), address).toBe(sees)
  const ways = [
    ana.get('authors/ana/_public'),
    ben.get('authors/ana/_public'),
    ana.post('authors/_getfolders', { folder_slugs: ['ana'] }),
    ben.post('authors/_getfolders', { folder_slugs: ['ana'] }),
  ]
  const answers = (await Promise.all(ways)).map(({ body }) => JSON.stringify(body).includes('chats/secret'))
  // The ways alternate between ana and ben, so she finds her marks in both answers and he in
  // neither.
  expect(answers).toEqual([true, false, true, false])
  // Ben may copy the file, but the marks must stay behind, or he could read them in his own
  // folder.
  const copied = await ben.post(`${path}/_copy`, { path_to_destination_folder: 'authors/ben' })
  expect(JSON.stringify((await ben.get(`authors/ben/${copied.body.meta_filename}`)).body)).not.toContain(
    'secret',
  )
  await ana.delete(path)
  const bins = [ana, await login(server.url)].map((person) => person.get('authors/ana/_bin'))
  const removed = (await Promise.all(bins)).map(({ body }) => body.items[0].chat_read_indexes)
  // In the bin the marks are still there for ana, while even an administrator gets the item
  // without them.
  expect(removed).toEqual([chat_read_indexes, undefined])
  for (const window of windows) window.close()
})
