import { afterEach, expect, it, vi } from 'vitest'
import { sendByBrowser } from './browser-sender.ts'
import { createHttp } from './http.ts'

afterEach(() => vi.unstubAllGlobals())

it.each([
  ['nothing answers', () => Promise.reject(new TypeError('Failed to fetch')), { code: 'ERR_NETWORK' }],
  [
    'something on the way answers in its place',
    async () => new Response('<h1>Bad gateway</h1>', { status: 502 }),
    { code: 'ERR_BAD_RESPONSE' },
  ],
  [
    'the server says no',
    async () => new Response('{"code":"not_allowed"}', { status: 403 }),
    { code: 'ERR_BAD_REQUEST', response: { status: 403, data: { code: 'not_allowed' } } },
  ],
])('tells when %s', async (_what, fetch, failure) => {
  vi.stubGlobal('fetch', fetch)
  const http = createHttp({ base_url: '/_api2', send: sendByBrowser })
  await expect(http.get('spaces')).rejects.toMatchObject(failure)
})

it('tells a request that was given up from one that was lost', async () => {
  const http = createHttp({ base_url: '/_api2', send: sendByBrowser })
  const given_up = { signal: AbortSignal.abort() }
  await expect(http.get('spaces', given_up)).rejects.toMatchObject({ code: 'ERR_CANCELED' })
  const upload = { ...given_up, onUploadProgress: () => {} }
  await expect(http.post('spaces', {}, upload)).rejects.toMatchObject({ code: 'ERR_CANCELED' })
})

it('asks again when it was refused for a password that has changed meanwhile', async () => {
  const http = createHttp({
    base_url: '/_api2',
    async send(_address, { headers }) {
      const status = headers?.Authorization === 'new' ? 200 : 401
      http.authorization = () => 'new'
      return { status, headers: {}, data: '' }
    },
  })
  http.authorization = () => 'old'
  expect((await http.get('spaces')).status).toBe(200)
})
