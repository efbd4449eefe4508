/*
 * Checks the upload queue against a pretended server, then how dropped files and dragged addresses
 * are read. A queue runs inside an effect scope that plays the page, and each request stays open
 * until the test answers it or lets it fail. Tests reach a request by its place in `calls`, which
 * counts repeated attempts too. Logins, moves and connections are played through `api.tokenpath`
 * and `hub`, both shared by the tests. Promises have to be flushed between steps, since the queue
 * goes on only after an answer has passed through them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { flushPromises, mount } from '@vue/test-utils'
import { effectScope, type EffectScope } from 'vue'
import type { FileRecord } from '#common/records.ts'
import { api, http } from '@/core/api.ts'
import type { Patience } from '@/core/api/http.ts'
import { hub } from '@/core/hub.ts'
import { storeWork } from '@/core/page/late.ts'
import { toasts } from '@/core/telling/toasts.ts'
import ImportFileZone from './ImportFileZone.vue'
import { useUploadQueue } from './useUploadQueue.ts'
import { addressOf } from './web-image.ts'

const path = 'spaces/a/projects/b'
/**
 * The size serves as the modification time as well: `photo('b', 4)` has 4 bytes and is sent with
 * `$date_created: 4`.
 */
const photo = (name: string, size = 3) =>
  new File(['x'.repeat(size)], name, { lastModified: size, type: 'image/jpeg' })

let scope: EffectScope
/**
 * The queue registers `onScopeDispose`, so it is made within a scope; stopping that scope is how a
 * test closes the page.
 */
const queueOf = (given: Parameters<typeof useUploadQueue>[0]) => scope.run(() => useUploadQueue(given))!

beforeEach(() => {
  scope = effectScope()
  vi.useFakeTimers()
})
afterEach(() => {
  scope.stop()
  vi.restoreAllMocks()
  vi.useRealTimers()
  // The list is one for the whole module: toasts left in it would count in the next test.
  toasts.length = 0
})

/** A server that answers each upload when the test says so. */
function server() {
  const calls: {
    name: string
    meta?: object
    /**
     * Kept so that a test can call `onWait` and `findArrived` itself, at the moment it wants the
     * line to break.
     */
    patience?: Patience | null
    answer: (slug?: string) => void
    fail: (code: string) => void
  }[] = []
  vi.spyOn(api, 'uploadFile').mockImplementation(
    ({ filename, additional_meta, abort_signal, patience }) =>
      new Promise((resolve, reject) => {
        const fail = (code: string) => reject({ code })
        // Skipping a row or stopping the queue aborts the signal; without this the request would
        // stay open and the queue would wait for it.
        abort_signal!.addEventListener('abort', () => fail('ERR_CANCELED'))
        // The slug may differ from the name that was sent, as when `image.jpg` is stored as
        // `image-1`. The queue takes the meta file name from the end of `$path`.
        const answer = (slug = filename) => {
          const meta_filename = `${slug}.meta.txt`
          resolve({ uploaded_meta: { $path: `${path}/${meta_filename}` }, meta_filename })
        }
        calls.push({ name: filename!, meta: additional_meta, patience, answer, fail })
      }),
  )
  return { calls, names: () => calls.map(({ name }) => name) }
}

test('whoever logs out waits for all photos that are on their way', async () => {
  const { calls } = server()
  queueOf({ files: ['a', 'b', 'c', 'd'].map((name) => photo(name)), path }).run()
  // An upload awaits the current path of its folder before it calls the server, so `calls` is
  // still empty until this has passed.
  await flushPromises()
  const leave = vi.fn()
  storeWork().then(leave)
  await flushPromises()
  // Files go one at a time, so `calls[1]` exists only once `calls[0]` is answered. The next upload
  // has to begin before the finished one lets the logout go on, else `leave` would be called after
  // the first photo.
  for (const place of [0, 1, 2, 3]) {
    expect(leave).not.toHaveBeenCalled()
    calls[place]!.answer()
    await flushPromises()
  }
  expect(leave).toHaveBeenCalled()
})

test('files of one name go one after another, each with its own fields', async () => {
  const { calls } = server()
  const queue = queueOf({
    files: [photo('image.jpg'), photo('image.jpg', 4)],
    path,
    additional_meta: { $origin: 'collect' },
  })
  queue.run()
  await flushPromises()
  expect(calls).toHaveLength(1)
  calls[0]!.answer('image')
  await flushPromises()
  expect(queue.uploads.value.map(({ status }) => status)).toEqual(['sent', 'sending'])
  expect(calls[1]!.meta).toEqual({ $origin: 'collect', $date_created: 4 })
  calls[1]!.answer('image-1')
  await flushPromises()
  expect(queue.added).toEqual(['image.meta.txt', 'image-1.meta.txt'])
})

test('skipping the file on its way starts the next, and hiding one passes none over', async () => {
  const { calls, names } = server()
  const queue = queueOf({ files: ['a', 'b', 'c', 'd'].map((name) => photo(name)), path })
  queue.run()
  await flushPromises()
  queue.remove(queue.uploads.value[0]!)
  await flushPromises()
  calls[1]!.answer()
  await flushPromises()
  // Now the first row is `b`, which has been sent: there is nothing left to abort, and `c` stays
  // on its way.
  queue.remove(queue.uploads.value[0]!)
  calls[2]!.answer()
  await flushPromises()
  expect(names()).toEqual(['a', 'b', 'c', 'd'])
  queue.stop()
  await flushPromises()
  expect(queue.added).toEqual(['b.meta.txt', 'c.meta.txt'])
  // The one left is `d`: stopping cut it off but kept its row. The row of `a` is gone, so it no
  // longer counts.
  expect(queue.left_to_send.value).toBe(1)
})

test('what is on its way when its project moves goes on there, though its page has closed', async () => {
  const { calls, names } = server()
  const queue = queueOf({ files: [photo('a'), photo('b')], path })
  queue.run()
  await flushPromises()
  const moved_to = 'spaces/c/projects/b'
  hub.emit('folder.removed', { path, moved_to })
  scope.stop()
  calls[0]!.answer()
  await flushPromises()
  expect(names()).toEqual(['a', 'b'])
  // The path is asked for anew at each transfer: `a` had set out for the old one, `b` begins after
  // the move.
  expect(vi.mocked(api.uploadFile).mock.lastCall![0].path).toBe(moved_to)

  // Another project may have its former name by now.
  scope = effectScope()
  queueOf({ files: [photo('c')], path }).run()
  await flushPromises()
  expect(vi.mocked(api.uploadFile).mock.lastCall![0].path).toBe(path)
  calls[1]!.answer()
  await flushPromises()
})

test('files whose sender’s login ends wait for the next one, though the page of their project has closed', async () => {
  const { calls, names } = server()
  api.tokenpath.token_path = 'authors/ana'
  queueOf({ files: [photo('a'), photo('b')], path }).run()
  await flushPromises()
  scope.stop()
  api.tokenpath.token_path = ''
  // With nobody logged in, the refusal puts `a` back to waiting without a toast, and the queue
  // ends its round before `b`.
  calls[0]!.fail('not_allowed')
  await flushPromises()
  expect([names(), toasts.length]).toEqual([['a'], 0])
  api.tokenpath.token_path = 'authors/ana'
  hub.emit('socketio.connect', {})
  await flushPromises()
  calls[1]!.answer()
  await flushPromises()
  // This time the sender is logged in, so a login can't help: `b` becomes an error with a toast,
  // and the next connection doesn't send it again.
  calls[2]!.fail('not_allowed')
  await flushPromises()
  expect([names(), toasts.length]).toEqual([['a', 'a', 'b'], 1])
  hub.emit('socketio.connect', {})
  await flushPromises()
  expect(names()).toHaveLength(3)
  // `afterEach` leaves the login alone, so a test that sets it empties it again at its end.
  api.tokenpath.token_path = ''
})

test('a film that the next pupil may not add is sent once with their login, and waits for its maker', async () => {
  const { calls, names } = server()
  api.tokenpath.token_path = 'authors/ana'
  queueOf({ files: [photo('a')], path }).run()
  await flushPromises()
  api.tokenpath.token_path = 'authors/ben'
  calls[0]!.fail('not_allowed')
  await flushPromises()
  hub.emit('socketio.connect', {})
  await flushPromises()
  calls[1]!.fail('not_allowed')
  await flushPromises()
  void storeWork()
  await flushPromises()
  hub.emit('socketio.connect', {})
  await flushPromises()
  // The second attempt noted `authors/ben` in `sent_as`. While that login lasts, the queue passes
  // over the file of `authors/ana`, and neither the logout nor the new connection sends it a third
  // time.
  expect(names()).toHaveLength(2)
  api.tokenpath.token_path = 'authors/ana'
  hub.emit('socketio.connect', {})
  await flushPromises()
  expect(names()).toHaveLength(3)
  calls[2]!.answer()
  await flushPromises()
  api.tokenpath.token_path = ''
})

test('files wait for the new password of the place, also those that are tried again meanwhile', async () => {
  const { calls, names } = server()
  const queue = queueOf({ files: [photo('a'), photo('b')], path })
  queue.run()
  await flushPromises()
  calls[0]!.fail('failed_to_save_file')
  await flushPromises()
  queue.retry(queue.uploads.value[0]!)
  for (const place of [1, 2, 3]) {
    await flushPromises()
    calls[place]!.fail('submitted_general_password_is_wrong')
  }
  await flushPromises()
  // `calls[1]` is `b`, `calls[2]` the retry of `a`. That retry starts the queue again, which sends
  // `a` once more as `calls[3]` and ends when it is refused. The single toast comes from
  // `failed_to_save_file`; a wrong password only makes files wait.
  expect([names(), toasts.length]).toEqual([['a', 'b', 'a', 'a'], 1])
  hub.emit('socketio.connect', {})
  for (const place of [4, 5]) {
    await flushPromises()
    calls[place]!.answer()
  }
  await flushPromises()
  expect(queue.left_to_send.value).toBe(0)
})

test('a photo bears the name of whoever chose it, though somebody else has logged in since', async () => {
  const { calls } = server()
  api.tokenpath.token_path = 'authors/ana'
  queueOf({ files: [photo('a'), photo('b')], path }).run()
  await flushPromises()
  api.tokenpath.token_path = 'authors/ben'
  calls[0]!.answer()
  await flushPromises()
  // The author is noted when the upload is created, so `b` keeps it although it is sent under the
  // login of `authors/ben`.
  expect(calls.map(({ meta }) => meta)).toMatchObject([
    { $authors: ['authors/ana'] },
    { $authors: ['authors/ana'] },
  ])
  api.tokenpath.token_path = ''
})

test('a refused file waits for its own retry while the queue goes on', async () => {
  const { calls, names } = server()
  const queue = queueOf({ files: [photo('a'), photo('b')], path })
  queue.run()
  await flushPromises()
  calls[0]!.fail('file_size_limit_exceeded')
  await flushPromises()
  expect(toasts.map(({ delay }) => delay)).toEqual([6000])
  calls[1]!.answer()
  await flushPromises()
  // The queue takes up rows that are waiting, and `a` is an error by now: only its retry makes the
  // third call.
  expect(names()).toEqual(['a', 'b'])
  queue.retry(queue.uploads.value[0]!)
  await flushPromises()
  calls[2]!.answer()
  await flushPromises()
  expect(queue.left_to_send.value).toBe(0)
})

test('a file whose answer got lost is found, unless it came by another upload', async () => {
  const { calls } = server()
  // What has arrived is remembered by path for as long as the module lives, so a record that is to
  // be found needs a name with which no earlier test answered.
  const files = [
    { $path: `${path}/hen.meta.txt`, $infos: { size: 5 }, $date_created: new Date(5).toISOString() },
    // of a classmate's phone that names its photos by the second
    {
      $path: `${path}/cow.meta.txt`,
      $media_filename: 'cow',
      $infos: { size: 7 },
      $date_created: new Date(6),
    },
  ]
  vi.spyOn(api, 'getFolder').mockImplementation(async () => ({ $path: path, $files: files as FileRecord[] }))
  const queue = queueOf({ files: [photo('hen', 5), photo('cow', 6), photo('hen', 5)], path })
  queue.run()
  await flushPromises()
  calls[0]!.patience!.onWait!()
  expect(queue.uploads.value[0]!.status).toBe('waiting')
  const found = { meta_filename: 'hen.meta.txt' }
  expect(await calls[0]!.patience!.findArrived!()).toMatchObject(found)
  calls[0]!.answer()
  await flushPromises()
  // The dates agree at 6, but the record tells 7 bytes and the photo has 6: it is another's.
  expect(await calls[1]!.patience!.findArrived!()).toBeUndefined()
  calls[1]!.answer()
  await flushPromises()
  // The same size and date as the first `hen`, whose record was claimed by the answer above: this
  // one has to be sent.
  expect(await calls[2]!.patience!.findArrived!()).toBeUndefined()
})

test('a film is found that arrived after this page had last read its folder, once the server tells its size', async () => {
  const { calls } = server()
  const film = (name: string): FileRecord => ({
    $path: `${path}/${name}.meta.txt`,
    $media_filename: name,
    $date_created: new Date(5).toISOString(),
  })
  const of_classmate = { ...film('dog'), $infos: { size: 7 } }
  const own = { ...film('cat'), $infos: { size: 5 } }
  // One entry for each read: the first is taken before the upload starts. In the second no size is
  // known, in the third `dog` turns out to have 7 bytes, and in the fourth `cat` has the 5 that
  // are looked for.
  const reads = [[], [film('dog'), film('cat')], [of_classmate, film('cat')], [of_classmate, own]]
  vi.spyOn(http, 'get').mockImplementation(async () => ({
    status: 200,
    headers: {},
    data: { $path: path, $files: reads.shift() } as never,
  }))
  await api.getFolder({ path })
  queueOf({ files: [photo('dog', 5)], path }).run()
  await flushPromises()
  const found = calls[0]!.patience!.findArrived!()
  await flushPromises()
  // a class that asked without a pause would keep the server from looking
  expect(reads).toHaveLength(2)
  // Long enough for two pauses of 2000 ms: the reads at 2000 and 4000 use up the list.
  await vi.advanceTimersByTimeAsync(5000)
  expect(await found).toMatchObject({ meta_filename: 'cat.meta.txt' })
  calls[0]!.answer()
  await flushPromises()
})

test('a file that is tried again while there is no connection is left to its retry', async () => {
  const { calls, names } = server()
  const queue = queueOf({ files: [photo('a'), photo('b')], path })
  queue.run()
  await flushPromises()
  calls[0]!.fail('failed_to_save_file')
  await flushPromises()
  queue.retry(queue.uploads.value[0]!)
  await flushPromises()
  // The row of `a` says waiting while its request is still open. Judged by the status alone, the
  // queue would send it a second time once `b` is done.
  calls[2]!.patience!.onWait!()
  calls[1]!.answer()
  await flushPromises()
  expect(names()).toEqual(['a', 'b', 'a'])
})

test('empty files are named and left out, whatever way they come in', async () => {
  const zone = mount(ImportFileZone, { global: { stubs: { 'b-icon': true } } })
  await zone.trigger('drop', {
    dataTransfer: { files: [photo('a'), photo('void', 0), photo('b')], types: ['Files'] },
  })
  const given = zone.emitted('update:files_to_import') as [File[]][]
  expect(given[0]![0].map(({ name }) => name)).toEqual(['a', 'b'])
  expect(toasts.map(({ message }) => message)).toEqual(['File void is empty, skipping'])
})

// In turn: comment lines of a list are skipped, `src` is read rather than `data-src` and its
// `&amp;` decoded, plain text helps out when the list holds no address, and mere words give none.
test.each([
  [{ 'text/uri-list': '# from a page\nhttps://a.org/x.png' }, 'https://a.org/x.png'],
  [
    { 'text/html': '<IMG data-src="no" src="https://a.org/y?a=1&amp;b=2" alt="">' },
    'https://a.org/y?a=1&b=2',
  ],
  [{ 'text/uri-list': 'nothing', 'text/plain': 'https://a.org/z' }, 'https://a.org/z'],
  [{ 'text/plain': 'some words' }, undefined],
])('what is dragged from a page leads to its image: %j', (forms: Record<string, string>, address) => {
  // Like a real `DataTransfer`, this gives an empty string for a form that wasn't dragged along.
  expect(addressOf({ getData: (type) => forms[type] ?? '' })?.href).toBe(address)
})
