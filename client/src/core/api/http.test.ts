/*
 * Checks what `createHttp` makes of lost lines, foreign answers, changed logins and moved folders:
 * which requests go out again, in what form, and which failure code the caller gets. Some tests
 * run through `sendByBrowser`; the others pass a `send` of their own that records requests and
 * plays the server. Each test creates its own `http`, so hooks set on it, such as `authorization`
 * or `knownFolder`, don't reach the next one.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { codeOf } from '#common/errors.ts'
import { known_folder_header } from '#common/notices.ts'
import { mark_header } from '#common/request-marks.ts'
import { hub } from '../hub.ts'
import { sendByBrowser } from './browser-sender.ts'
import { createHttp, HttpError } from './http.ts'

afterEach(() => vi.unstubAllGlobals())

// An answer counts as the server's own only when its data is an object. The HTML pages with 502
// and 200 therefore both end as `ERR_NETWORK`, while the JSON refusal with 403 keeps its status
// and data for the caller.
it.each([
  ['nothing answers', () => Promise.reject(new TypeError('Failed to fetch')), { code: 'ERR_NETWORK' }],
  [
    'something on the way answers in its place',
    async () => new Response('<h1>Bad gateway</h1>', { status: 502 }),
    { code: 'ERR_NETWORK' },
  ],
  [
    'a hotel shows its own page',
    async () => new Response('<h1>Welcome</h1>', { status: 200 }),
    { code: 'ERR_NETWORK' },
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
  // A request with `onUploadProgress` goes through `XMLHttpRequest`, so the sender has to report a
  // cancellation on that way as well.
  const upload = { ...given_up, onUploadProgress: () => {} }
  await expect(http.post('spaces', {}, upload)).rejects.toMatchObject({ code: 'ERR_CANCELED' })
})

// Each one would leave `pages/`, or be read differently by a browser: encoded dots, backslashes, a
// tab between two dots, a trailing space. In `..?x` the query is cut off first, which leaves
// `pages/..`. The check applies only with a base address that isn't empty.
it.each(['..', '%2e%2E\\chats\\x', 'x/../../chats/x', 'a\\b', '.\t./chats', '.. ', '..?x'])(
  'sends nothing for a page at %j, which browsers take for a detour',
  async (slug) => {
    const send = vi.fn()
    const http = createHttp({ base_url: '/_api2', send })
    await expect(http.post(`pages/${slug}`)).rejects.toMatchObject({
      response: { data: { code: 'not_found' } },
    })
    expect(send).not.toHaveBeenCalled()
  },
)

it.each([401, 403, 404])(
  'asks again when a login or a password has changed since its refusal: %i',
  async (refused) => {
    const http = createHttp({
      base_url: '/_api2',
      async send(_address, { headers }) {
        // The status is settled before the login changes in the next line. So the first request
        // carries `old` and is refused, `http` then finds its header outdated and asks again with
        // `new`. Without that change, the refusal would go to the caller.
        const status = headers?.Authorization === 'new' ? 200 : refused
        http.authorization = () => 'new'
        return { status, headers: {}, data: {} }
      },
    })
    http.authorization = () => 'old'
    expect((await http.get('spaces')).status).toBe(200)
  },
)

it('sends a patient request until it is answered, always with one mark', async () => {
  // Three failures in a row: the 502 with text counts as a lost line, just like the two errors.
  // Once the list is empty, `send` answers 200.
  const answers = [
    new HttpError('ERR_NETWORK'),
    { status: 502, headers: {}, data: 'Bad gateway' },
    new HttpError('ERR_NETWORK'),
  ]
  // A set, so that its size stays 1 only if every try carried the same mark. A new mark would make
  // the server take a repeated change for another one.
  const marks = new Set<string | undefined>()
  const http = createHttp({
    base_url: '/_api2',
    async send(_address, { headers }) {
      marks.add(headers?.[mark_header])
      const answer = answers.shift() ?? { status: 200, headers: {}, data: { status: 'ok' } }
      if (answer instanceof HttpError) throw answer
      return answer
    },
  })
  const waits: number[] = []
  // Called after each failed try with its number, counted from 0: three failures give 0, 1, 2, and
  // the fourth try succeeds.
  http.connectionBack = async ({ tries }) => void waits.push(tries)
  expect((await http.post('spaces', {}, { patience: {} })).data).toEqual({ status: 'ok' })
  expect([waits, marks.size]).toEqual([[0, 1, 2], 1])

  answers.push(new HttpError('ERR_NETWORK'))
  // After the one failure `findArrived` returns something, which becomes the data of the answer.
  // The request isn't sent a second time.
  const found = { patience: { findArrived: async () => 'found' } }
  expect((await http.post('spaces', {}, found)).data).toBe('found')

  // Far more failures than are ever used: even a patient request throws at try number 10, after 11
  // sends.
  answers.push(...Array(100).fill({ status: 502, headers: {}, data: 'Bad gateway' }))
  const refused = http.post('spaces', {}, { patience: {} })
  await expect(refused, 'what never passes a proxy').rejects.toMatchObject({ code: 'ERR_NETWORK' })
})

it('asks again when a proxy has waited for long enough, and gives up when it always has', async () => {
  const marks: (string | undefined)[] = []
  const tired = { status: 504, headers: {}, data: '<h1>Gateway Time-out</h1>' }
  let left = 2
  const http = createHttp({
    base_url: '/_api2',
    async send(_address, { headers }) {
      marks.push(headers?.[mark_header])
      // With `left` at 2, two tries get the 504 and the third gets 200, hence three marks of one
      // value. A 504 is repeated without `patience`, unlike a 502.
      return left-- > 0 ? tired : { status: 200, headers: {}, data: {} }
    },
  })
  await http.post('spaces/a/projects/_removefolders')
  expect([marks.length, new Set(marks).size]).toEqual([3, 1])
  left = 100
  await expect(http.post('spaces')).rejects.toMatchObject({ code: 'ERR_NETWORK' })
  // The second request stops after 11 sends, which makes 14 marks with the 3 from before.
  expect(marks.length).toBeLessThan(20)
})

it('sends what was meant for a folder after it when that has moved, but never removes it there', async () => {
  const [from, moved_to] = ['a/old/b/c', 'a/new/b/c']
  const sent: [url: string, known: unknown, data: unknown][] = []
  const http = createHttp({
    base_url: '',
    async send(_address, { url, headers, data }) {
      // The header holds encoded JSON. Where no folder is known it is absent, and `null` is
      // recorded.
      sent.push([url, JSON.parse(decodeURIComponent(headers?.[known_folder_header] ?? 'null')), data])
      if (!url.startsWith(from)) return { status: 200, headers: {}, data: {} }
      const moved = { path_to_folder: from, moved_to, heard: 7 }
      return { status: 404, headers: {}, data: { code: 'not_found', err_infos: { moved } } }
    },
  })
  const known = new Map([[from, 3]])
  http.knownFolder = (url) => {
    const path = [...known.keys()].find((path) => url.startsWith(path))
    return path === undefined ? undefined : { path, heard: known.get(path)! }
  }
  // The new place is known from here on with the number 7 from the notice.
  http.onMoved = ({ moved_to, heard }) => void known.set(moved_to!, heard)
  // Paths count with or without a leading slash, but only at a whole name: `a/old/b/cat` merely
  // begins like `a/old/b/c`, and the title `a/old` is the folder above. Both must stay as they
  // are.
  const body = { cover: `${from}/x.jpg`, list: [{ media: `/${from}/y` }, 'a/old/b/cat'], title: 'a/old' }
  await http.patch(`${from}?cover`, body)
  // The first entry holds the caller's own object, so this also shows that renaming works on a
  // copy.
  expect(sent).toEqual([
    [`${from}?cover`, { path: from, heard: 3 }, body],
    [
      `${moved_to}?cover`,
      { path: moved_to, heard: 7 },
      { cover: `${moved_to}/x.jpg`, list: [{ media: `/${moved_to}/y` }, 'a/old/b/cat'], title: 'a/old' },
    ],
  ])
  // `delete` sets `stays`, so the 404 goes to the caller and only one more request is recorded.
  await expect(http.delete(from)).rejects.toMatchObject({ code: 'ERR_BAD_REQUEST' })
  expect(sent).toHaveLength(3)
})

it('sends nothing after a publication that names medias of the project which that has left', async () => {
  const [from, moved_to] = ['s/a/projects/p/publications/b', 's/a/projects/q/publications/b']
  const sent: string[] = []
  const http = createHttp({
    base_url: '',
    async send(_address, { url }) {
      sent.push(url)
      if (!url.startsWith(from)) return { status: 200, headers: {}, data: {} }
      const moved = { path_to_folder: from, moved_to, heard: 7 }
      return { status: 404, headers: {}, data: { code: 'not_found', err_infos: { moved } } }
    },
  })
  // The name of this field is what holds the request back. Medias are named relative to the
  // project, and `a.jpg.meta.txt` in project `q` could be another picture than in `p`.
  const source_medias = [{ meta_filename_in_project: 'a.jpg.meta.txt' }]
  await expect(http.patch(`${from}/m`, { source_medias })).rejects.toMatchObject({ code: 'ERR_BAD_REQUEST' })
  await http.patch(`${from}/m`, { caption: 'Hens' })
  // The first patch went out once and stopped at its 404. The second names no media, so it was
  // sent again at the new place.
  expect(sent).toEqual([`${from}/m`, `${from}/m`, `${moved_to}/m`])
})

it('gives up an upload that doesn’t move any more once the connection was renewed', async () => {
  vi.useFakeTimers()
  const aborted = vi.fn()
  vi.stubGlobal(
    'XMLHttpRequest',
    class {
      upload = {}
      onabort?: () => void
      open() {}
      setRequestHeader() {}
      send() {}
      abort() {
        aborted()
        // The stub has to report the abort itself, as a browser would, or the request would stay
        // pending.
        this.onabort?.()
      }
    },
  )
  const http = createHttp({ base_url: '', send: sendByBrowser })
  // `catch` is attached at once, so that the rejection is handled while the timers are still being
  // moved on.
  const upload = http.post('spaces', {}, { onUploadProgress: () => {} }).catch(codeOf)
  // Ten minutes of silence alone don't end an upload; only a renewed connection starts the shorter
  // wait.
  await vi.advanceTimersByTimeAsync(600_000)
  expect(aborted).not.toHaveBeenCalled()
  // Two rounds, since a change is sent once more after a lost line: the first abort leads to a
  // second upload, the second abort to `ERR_NETWORK`.
  for (let times = 1; times <= 2; times++) {
    hub.emit('socketio.connect', {})
    await vi.advanceTimersByTimeAsync(11_000)
    expect(aborted).toHaveBeenCalledTimes(times)
  }
  expect(await upload).toBe('ERR_NETWORK')
  vi.useRealTimers()
})
