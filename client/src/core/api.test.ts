/*
 * Runs the client's API layer against a fake server and checks what goes out, what comes back and
 * what is remembered in between. A test hands over a table from method and path to an answer,
 * which may be plain data, a refusal or a function that decides at the time of the request. Calls
 * made on the returned api leave their traces in the recorded requests, the hub's events, the
 * toasts and localStorage, and these are what the tests look at. Since the table stays open to
 * change, several tests swap an answer halfway to play a server that changes its mind.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { HttpError } from './api/http.ts'
import { http } from './api.ts'
import { app_infos } from './page/app-infos.ts'
import { fakeServer, Refusal } from './fake-server.ts'
import { explain } from './telling/explain.ts'
import { toasts } from './telling/toasts.ts'

// The storage, the toasts and the instance's settings are shared by all tests here, so what one
// leaves behind would decide the outcome of the next. The toasts are emptied in place because the
// imported array itself has to stay the same one.
beforeEach(() => {
  localStorage.clear()
  toasts.length = 0
  app_infos.instance_meta.has_general_password = false
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

describe('who asks', () => {
  it('goes with every request, in letters that a header can carry', async () => {
    const { api, requests } = fakeServer({ 'GET spaces': [], 'GET _authCheck': {} })
    await api.getFolders({ path: 'spaces' })
    expect(requests[0]!.authorization).toBe(
      '{"token":"","token_path":"","general_password":"","sessionID":null}',
    )

    // The accent, the euro sign and the emoji can't stand in a header as they are. The pattern
    // below demands printable ASCII throughout, and parsing the header must still give back the
    // same password, so the letters have to be escaped rather than dropped.
    await api.submitGeneralPassword({ password: 'clé €🔑' })
    // The table has no answer for this path. The request is made just for the header it carries,
    // so its failure is swallowed.
    await api.getFolders({ path: 'authors' }).catch(() => {})
    const header = requests.at(-1)!.authorization
    expect(header).toMatch(/^[\x20-\x7e]+$/)
    expect(JSON.parse(header).general_password).toBe('clé €🔑')
  })

  // A path that is itself a whole address must end up below the page's own origin. Otherwise the
  // authorization that goes with requests would leave for the site that the link names.
  it('is told to no other site, whatever path a link names', () => {
    const url = 'https://example.org/authors/ana/_resetPassword'
    expect(http.addressOf({ url })).toBe(`${location.origin}/_api2/${url}`)
  })

  // Both folders exist on purpose: with a bare question mark the rest would count as a query, and
  // the server would answer with the other folder instead of an error. Deleting that way would hit
  // the wrong thing.
  it('opens and removes the very thing that was meant, whatever its name', async () => {
    const why = { $path: 'spaces/s/projects/why?' }
    const { api, names } = fakeServer({
      'GET spaces/s/projects/why%3F': why,
      'GET spaces/s/projects/why': { $path: 'spaces/s/projects/why' },
    })
    expect(await api.getFolder({ path: why.$path })).toEqual(why)
    await api.deleteItem({ path: 'spaces/s/projects/p/?50% #1.jpg.meta.txt' }).catch(() => {})
    // The question mark, the percent sign and the hash are escaped to %3F, %25 and %23, while the
    // slashes still part the folders. The first name is skipped because it belongs to the reading
    // above.
    expect(names().slice(1)).toEqual(['DELETE spaces/s/projects/p/%3F50%25 %231.jpg.meta.txt'])
  })

  it('hears that a film is too large before it has gone', async () => {
    const { api, answers, names } = fakeServer({ 'GET ': { upload_max_file_size_in_mo: 100 } })
    const film = new Blob()
    // The size is faked, so no film of that length has to be held in memory. With a limit of 100,
    // the largest size allowed is 100 × 1,048,576 = 104,857,600 bytes; this is one byte more, and
    // the exact limit passes below.
    const size = vi.spyOn(film, 'size', 'get').mockReturnValue(100 * 1_048_576 + 1)
    const upload = () => api.uploadFile({ path: 'spaces/s/projects/p', file: film })
    await expect(upload()).rejects.toMatchObject({ code: 'file_size_limit_exceeded' })
    size.mockReturnValue(100 * 1_048_576)
    Object.assign(answers, {
      'POST spaces/s/projects/p/_upload': {
        uploaded_meta: { $path: 'spaces/s/projects/p/film.mp4.meta.txt' },
      },
    })
    await upload()
    // Both uploads asked for the limit, but only the second led to a POST: the film that is too
    // large was turned down before anything of it was sent.
    expect(names()).toEqual(['GET ', 'GET ', 'POST spaces/s/projects/p/_upload'])

    // This refusal has a page of HTML for a body and no code in it, so the caller's code has to be
    // derived from the status 413.
    const by_proxy = Object.assign(new Refusal(413, ''), { body: '<h1>413 Request Entity Too Large</h1>' })
    answers['POST spaces/s/projects/p/_upload'] = by_proxy
    await expect(upload()).rejects.toMatchObject({ code: 'too_large_for_proxy' })
  })

  it('is restored at the next visit, and forgotten only when the server refuses it', async () => {
    const stored = JSON.stringify({ token: 'abc', token_path: 'authors/ana' })
    const cases: [answer: unknown, kept: boolean][] = [
      [{}, true],
      [new Refusal(401, 'token_expired'), false],
      [new Refusal(401, 'token_path_mismatch'), false],
      [() => Promise.reject(new Error('no network')), true],
    ]
    // Each round stores the login again and makes a new api, as a refused round has removed it. A
    // failed connection says nothing about the token, so the login must outlast it.
    for (const [answer, kept] of cases) {
      localStorage.setItem('tokenpath', stored)
      const { api } = fakeServer({ 'GET _tokenCheck': answer })
      await api.init()
      expect(localStorage.getItem('tokenpath')).toBe(kept ? stored : null)
      expect(api.tokenpath.token).toBe(kept ? 'abc' : '')
    }
  })

  it('reads the account while the server looks at its login', async () => {
    localStorage.setItem('tokenpath', JSON.stringify({ token: 'abc', token_path: 'authors/ana' }))
    // The login check is answered only once the account has been asked for. If init waited for the
    // check before reading the account, the two would wait for each other and the test would run
    // out of time.
    let begin: (answer: object) => void
    const is_read = new Promise<object>((resolve) => (begin = resolve))
    const { api, requests } = fakeServer({
      'GET _tokenCheck': () => is_read,
      'GET authors/ana': () => {
        begin({})
        return { $path: 'authors/ana', name: 'Ana' }
      },
    })
    await api.init()
    expect(api.store['authors/ana']).toMatchObject({ name: 'Ana' })
    // The early request must already carry the token, and its answer must be used: a second
    // reading after the check would show up in the rest of this list.
    const [asked, ...again] = requests.filter(({ name }) => name === 'GET authors/ana')
    expect(JSON.parse(asked!.authorization)).toMatchObject({ token: 'abc' })
    expect(again).toEqual([])
  })

  it('loses its login with the first request that finds it expired', async () => {
    const { api } = fakeServer({
      'POST authors/ana/_login': { token: 'abc' },
      'GET authors/ana': { $path: 'authors/ana', name: 'Ana' },
      'GET spaces': new Refusal(401, 'token_expired'),
    })
    await api.loginToFolder({ path: 'authors/ana', password: 'secret' })
    expect(api.store['authors/ana']).toMatchObject({ name: 'Ana' })
    // The refusal comes from a request that has nothing to do with logging in. It still has to
    // clear the login both in the api and in the storage, or the next visit would restore a dead
    // token.
    await expect(api.getFolders({ path: 'spaces' })).rejects.toMatchObject({ code: 'token_expired' })
    expect(api.tokenpath).toEqual({ token: '', token_path: '' })
    expect(localStorage.getItem('tokenpath')).toBeNull()
  })

  it('is asked for the instance password when the remembered one is refused', async () => {
    app_infos.instance_meta.has_general_password = true
    localStorage.setItem('general_password', 'old')
    localStorage.setItem('tokenpath', JSON.stringify({ token: 'abc', token_path: 'authors/ana' }))
    const { api, hub, socket, answers } = fakeServer({
      'GET _authCheck': new Refusal(401, 'submitted_general_password_is_wrong'),
      'GET _tokenCheck': {},
    })
    const asked = vi.fn()
    hub.on('app.prompt_general_password', asked)
    await api.init()
    expect(asked).toHaveBeenCalled()
    expect(localStorage.getItem('general_password')).toBeNull()

    Object.assign(answers, {
      'GET _authCheck': {},
      'GET authors': [{ $path: 'authors/ana' }],
      'GET authors/ana': { $path: 'authors/ana', name: 'Ana' },
    })
    // Forgets what was sent during init, so that the room found below must have been joined after
    // the password was accepted.
    socket.sent.length = 0
    await api.submitGeneralPassword({ password: 'new', remember_on_this_device: true })
    // The screens that come now ask at once what this person may do.
    expect(api.store.authors).toHaveLength(1)
    expect(api.store['authors/ana']).toMatchObject({ name: 'Ana' })
    expect(socket.sent).toContain('joinRoom authors')
    expect(localStorage.getItem('general_password')).toBe('new')
  })

  it('knows the instance password still after a link with a wrong one', async () => {
    app_infos.instance_meta.has_general_password = true
    localStorage.setItem('general_password', 'right')
    history.replaceState(null, '', '?general_password=former')
    const refused = new Refusal(401, 'submitted_general_password_is_wrong')
    // The answer depends on the password in the latest request: the one from the link is refused,
    // the remembered one is accepted. Init therefore has to try both, and the second event tells
    // that the question raised by the first is settled.
    const { api, hub, requests } = fakeServer({
      'GET _authCheck': () => (requests.at(-1)!.authorization.includes('right') ? {} : refused),
    })
    const heard: string[] = []
    hub.on('app.prompt_general_password', () => heard.push('asked'))
    hub.on('app.password_changed', () => heard.push('answered'))
    await api.init()
    // Takes the password out of the address again, which the reset before each test doesn't touch.
    history.replaceState(null, '', '?')
    expect(heard).toEqual(['asked', 'answered'])
    expect(localStorage.getItem('general_password')).toBe('right')
  })
})

it('asks once whether a login still counts when changes are refused, and says which of the two it is', async () => {
  const { api, hub, names, answers } = fakeServer({
    'POST authors/ana/_login': { token: 'abc' },
    'PATCH spaces/a': new Refusal(403, 'not_allowed'),
    'GET _tokenCheck': {},
  })
  const [ended, refused] = [vi.fn(), vi.fn()]
  hub.on('app.login_ended', ended)
  hub.on('app.notify_error', refused)
  await api.loginToFolder({ path: 'authors/ana', password: 'secret' })
  const change = () => api.updateMeta({ path: 'spaces/a', new_meta: {} }).catch(({ code }) => code)
  expect(await change()).toBe('not_allowed')
  expect([ended, refused].map((heard) => heard.mock.calls.length)).toEqual([0, 1])

  // the server starts anew at that moment
  answers['GET _tokenCheck'] = () => {
    // The next answer is put in place before this one fails, and the connection is announced from
    // a timer, so it comes after the failure has been thrown. Whoever waits for the server then
    // asks again and learns that the token is gone.
    answers['GET _tokenCheck'] = new Refusal(401, 'token_does_not_exist')
    setTimeout(() => hub.emit('socketio.connect', {}))
    throw new HttpError('ERR_NETWORK')
  }
  expect(await Promise.all([change(), change()])).toEqual(['token_does_not_exist', 'token_does_not_exist'])
  expect([ended, refused].map((heard) => heard.mock.calls.length)).toEqual([1, 1])
  // One check for the first change, one that failed on the network and one after the reconnection
  // make three. The two simultaneous changes shared the last two; asking separately would give
  // five.
  expect(names().filter((name) => name === 'GET _tokenCheck')).toHaveLength(3)
  expect(api.tokenpath.token).toBe('')
})

it('leaves the login of another tab alone when its own has ended', async () => {
  const { api } = fakeServer({
    'POST authors/ana/_login': { token: 'abc' },
    'GET spaces': new Refusal(401, 'token_does_not_exist'),
  })
  await api.loginToFolder({ path: 'authors/ana', password: 'secret' })
  const newer = JSON.stringify({ token: 'def', token_path: 'authors/ben' })
  // Stands for a login made in another tab. A window gets no storage event for its own writes, so
  // the api still holds the old token, and ending that one must not erase an entry that is no
  // longer its own.
  localStorage.setItem('tokenpath', newer)
  await api.getFolders({ path: 'spaces' }).catch(() => {})
  expect(api.tokenpath.token).toBe('')
  expect(localStorage.getItem('tokenpath')).toBe(newer)
})

it('knows who has logged in in another tab, once its own login has ended', async () => {
  const { api } = fakeServer({
    'POST authors/ana/_login': { token: 'abc' },
    'GET authors/ben': { $path: 'authors/ben' },
  })
  await api.loginToFolder({ path: 'authors/ana', password: 'secret' })
  api.endLogin()
  const newValue = JSON.stringify({ token: 'def', token_path: 'authors/ben' })
  localStorage.setItem('tokenpath', newValue)
  // Browsers send this event only to the other documents of a site, so it is dispatched by hand.
  // Nothing returns a promise for the loading that follows, hence the polling below.
  window.dispatchEvent(new StorageEvent('storage', { key: 'tokenpath', newValue }))
  await vi.waitFor(() => expect(api.store['authors/ben']).toBeDefined())
})

describe('a failure', () => {
  it('becomes a record with its code, and does what the code asks', async () => {
    const { api, hub, answers } = fakeServer()
    const notified = vi.fn()
    hub.on('app.notify_error', notified)
    const cases = [
      [new Refusal(403, 'not_allowed'), { code: 'not_allowed' }],
      [new Refusal(500, 'ENOENT'), { code: 'folder_is_missing' }],
      [new Refusal(500, 'unique_field_taken', 'title'), { code: 'unique_field_taken', err_infos: 'title' }],
    ]
    for (const [answer, record] of cases) {
      answers['PATCH spaces/a'] = answer
      await expect(api.updateMeta({ path: 'spaces/a', new_meta: {} })).rejects.toEqual(record)
    }
    // Of the three failures just this one is announced on the hub; the other two reach their
    // caller alone.
    expect(notified.mock.calls).toEqual([['not_allowed']])
  })

  it('tells why a download was refused, although the answer comes as a file', async () => {
    // The body is a Blob, as for a download that succeeds, so the code can be known only after its
    // text has been read and parsed.
    const why = new Blob(['{"code":"not_allowed"}'])
    const refused = Object.assign(new Refusal(403, ''), { body: why })
    const { api } = fakeServer({ 'GET spaces/a.zip': refused })
    await expect(api.downloadFolder({ path: 'spaces/a' })).rejects.toMatchObject({ code: 'not_allowed' })
  })
})

it('removes any number of files, a hundred at a time, and tells which stayed', async () => {
  // Answers every batch with its first file as failed. For 230 files that makes batches of 100,
  // 100 and 30, so 3 stay and 227 go, and the one toast must count all three instead of appearing
  // per batch.
  const { api, requests } = fakeServer({
    'POST spaces/a/_removefiles': ({ meta_filenames }: { meta_filenames: string[] }) => ({
      success: meta_filenames.slice(1),
      failed: [{ meta_filename: meta_filenames[0], code: 'EBUSY' }],
    }),
  })
  const meta_filenames = Array.from({ length: 230 }, (_, i) => `${i}.jpg.meta.txt`)
  const { success, failed } = await api.deleteItems({ path: 'spaces/a', meta_filenames })
  expect(requests.map(({ data }) => (data as { meta_filenames: string[] }).meta_filenames.length)).toEqual([
    100, 100, 30,
  ])
  expect([success.length, failed.length]).toEqual([227, 3])
  expect(toasts.map(({ message }) => message)).toEqual([
    `3 file(s) could not be deleted.\n${explain('EBUSY')}`,
  ])
})

// A missing choice becomes true for an export and false for an optimized file. The explicit false
// in the second call must survive, so the default may fill a gap but not replace a value.
it('says whether an export goes to the folder above, unless its caller did', async () => {
  const { api, requests } = fakeServer({
    'POST p/_export': { task_id: '1' },
    'POST p/m/_optimize': { task_id: '2' },
  })
  await api.exportFolder({ path: 'p', instructions: {} })
  await api.exportFolder({ path: 'p', instructions: { export_to_parent_folder: false } })
  await api.optimizeFile({ path: 'p/m', instructions: {} })
  expect(requests.map(({ data }) => data)).toEqual([
    { export_to_parent_folder: true },
    { export_to_parent_folder: false },
    { export_to_parent_folder: false },
  ])
})
