/*
 * Runs the client's live layer against `fakeServer`, whose answers are keyed by method and path
 * and whose socket delivers notices by hand. Tests usually open a page with `connected`, join a
 * room, read a folder or list and keep the object they got. They then send notices, break the line
 * or change an answer, and check that this same object followed in place. An answer has to be
 * replaced before the notice or reconnection that makes the client ask for it, because the client
 * then reads by itself. Events on `hub` show what screens and waiting senders are told.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { isReactive } from 'vue'
import type { KnownFolder } from '#common/notices.ts'
import type { FolderRecord } from '#common/records.ts'
import { HttpError } from '../api/http.ts'
import { fakeServer, Refusal } from '../fake-server.ts'
import { explain } from '../telling/explain.ts'
import { normalizeRoomPath } from './room-name.ts'

/**
 * A project inside the space `spaces/s`. Its parent path, `spaces/s/projects`, is the key of the
 * list that it stands in, so a notice about the project touches two entries: the folder and its
 * record in that list.
 */
const project = 'spaces/s/projects/p'
const photo = { $path: `${project}/photo.jpg.meta.txt`, caption: 'A tree' }

// Several tests make a refetch fail, which `catchUp` reports with `console.warn`. Since
// `console.error` is silenced too, an entry of the wrong kind shows up as an empty result and not
// in the output: assert on what a read returns.
beforeEach(() => {
  localStorage.clear()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

/**
 * The given answers are spread last, so a test can replace the default one for `authors`, a room
 * that the page joins by itself.
 */
async function connected(answers: Record<string, unknown> = {}) {
  const server = fakeServer({ 'GET authors': [], ...answers })
  await server.api.init()
  // Emptied after `init`, so that tests count their own requests and frames from zero. Setting the
  // length keeps the arrays themselves, to which the server object goes on adding.
  server.requests.length = server.socket.sent.length = 0
  return server
}

describe('a folder on screen', () => {
  // With the room joined, an entry stays fresh without a time limit. That is why the last read
  // gives the identical object and the list of requests still holds one name.
  it('follows changes, and answers later readers without a request', async () => {
    const { api, socket, names } = await connected({
      [`GET ${project}`]: { $path: project, title: 'Robots', $files: [photo] },
    })
    api.join({ room: project })
    const shown = await api.getFolder({ path: project })
    // Taken before any notice, to prove that a file's record is changed in place as well, and not
    // just its folder.
    const file = shown.$files![0]!
    socket.receive('folderUpdated', { path_to_folder: project, changed_data: { title: 'Machines' } })
    socket.receive('fileUpdated', { path_to_meta: photo.$path, changed_data: { caption: 'An oak' } })
    socket.receive('fileCreated', { path_to_folder: project, meta: { $path: `${project}/new.txt` } })
    expect(shown.title).toBe('Machines')
    expect(file.caption).toBe('An oak')
    expect(shown.$files).toHaveLength(2)
    // The store finds the folder from the parent of the first path and then compares last
    // segments, so the paths of one such notice have to lie in one folder.
    socket.receive('filesRemoved', { path_to_folder: project, paths_to_meta: [photo.$path] })
    expect(shown.$files).toHaveLength(1)
    expect(await api.getFolder({ path: project })).toBe(shown)
    expect(names()).toEqual([`GET ${project}`])
  })

  // An own change reaches the page twice, as a notice and as an answer. `hasHeard` skips the
  // answer when the shown `$date_modified` is the same or later. These dates are compared as text,
  // which is right for the single digits used here; '10' would sort before '9'.
  it('shows a drawing as the last one left it, however late the first one hears that theirs is stored', async () => {
    const path = `${project}/view.meta.txt`
    const { api, socket, answers } = await connected({
      [`GET ${project}`]: { $path: project, $files: [{ $path: path, $date_modified: '1', shapes: [] }] },
    })
    api.join({ room: project })
    const shown = await api.getFolder({ path: project })
    // Changes are pairs of an id and its new value, and null takes the item out.
    const hear = ($date_modified: string, ...changes: unknown[]) =>
      socket.receive('fileUpdated', {
        path_to_meta: path,
        changed_data: { $date_modified },
        changed_list: { field: 'shapes', changes },
      })
    const draw = (id: string, fields: object) =>
      api.changeList({ path, field: 'shapes', changes: [[id, { id, ...fields }]] })

    // No notice comes here, so the answer has to bring the shape: the shown date '1' is lower than
    // '2', and the change is applied.
    answers[`PATCH ${path}`] = { path_to_meta: path, changed_data: { $date_modified: '2' } }
    await draw('a', { type: 'red' })
    expect(shown.$files![0]!.shapes).toEqual([{ id: 'a', type: 'red' }])

    // The notice overtakes the answer: somebody has already removed shape b again by the time the
    // author hears that it was stored. The shown date is '3' by then, and '3' >= '3' makes the
    // answer count as heard. Applied once more, it would bring b back.
    answers[`PATCH ${path}`] = () => {
      hear('3', ['b', { id: 'b' }], ['b', null])
      return { path_to_meta: path, changed_data: { $date_modified: '3' } }
    }
    await draw('b', {})
    expect(shown.$files![0]!.shapes).toEqual([{ id: 'a', type: 'red' }])

    // Two notices come first, the second of them from a later change. With '5' shown, the answer
    // dated '4' is dropped whole, caption included.
    answers[`PATCH ${path}`] = () => {
      for (const at of ['4', '5'])
        socket.receive('fileUpdated', {
          path_to_meta: path,
          changed_data: { $date_modified: at, caption: at },
        })
      return { path_to_meta: path, changed_data: { $date_modified: '4', caption: '4' } }
    }
    await api.updateMeta({ path, new_meta: { caption: '4' } })
    expect(shown.$files![0]!.caption).toBe('5')
  })

  // For folders an answer that was already heard isn't dropped whole: its personal fields still
  // count, since notices don't carry them. Here '3' >= '2', so `pages` keeps both entries while
  // `general_password` is taken over from the answer.
  it('keeps what somebody else saved after an own change whose answer comes last', async () => {
    const { api, socket, answers } = await connected({
      [`GET ${project}`]: { $path: project, $date_modified: '1' },
    })
    api.join({ room: project })
    const shown = await api.getFolder({ path: project })
    const own = { $date_modified: '2', pages: ['mine'] }
    answers[`PATCH ${project}`] = () => {
      for (const changed_data of [own, { $date_modified: '3', pages: ['mine', 'theirs'] }])
        socket.receive('folderUpdated', { path_to_folder: project, changed_data })
      // which no notice tells to all
      return { path_to_folder: project, changed_data: { ...own, general_password: 'sesame' } }
    }
    await api.updateMeta({ path: project, new_meta: { pages: ['mine'] } })
    expect(shown).toMatchObject({ pages: ['mine', 'theirs'], general_password: 'sesame' })
  })

  // Both the answer and the notice bring the same file. It is matched with the record that is
  // there, so the count stays at one and the object taken in between gets the later caption.
  it('shows an upload once, as soon as it is answered', async () => {
    const { api, socket } = await connected({
      [`GET ${project}`]: { $path: project, $files: [] },
      [`POST ${project}/_upload`]: { uploaded_meta: photo, meta_filename: 'photo.jpg.meta.txt' },
    })
    api.join({ room: project })
    const shown = await api.getFolder({ path: project })
    await api.uploadText({ path: project, filename: 'photo.jpg' })
    const [held] = shown.$files!
    socket.receive('fileCreated', { path_to_folder: project, meta: { ...photo, caption: 'Later' } })
    expect(shown.$files).toHaveLength(1)
    expect(held!.caption).toBe('Later')
  })

  // Covers the `meanwhile` queue of a running fetch: its changes are applied once more after the
  // answer was kept, because the server may have read the folder before they happened.
  it('keeps a change that arrives while the answer is on its way', async () => {
    let answer = (_folder: unknown) => {}
    const { api, socket } = await connected({
      [`GET ${project}`]: () => new Promise((resolve) => (answer = resolve)),
    })
    api.join({ room: project })
    const reading = api.getFolder({ path: project })
    await expect.poll(() => answer).toHaveLength(1)
    await new Promise((resolve) => setTimeout(resolve))
    // Nothing is held for the project yet, so at this moment the notice changes nothing that is
    // shown. It has its effect when it is replayed on the answer, turning 'Old' into 'New'.
    socket.receive('folderUpdated', { path_to_folder: project, changed_data: { title: 'New' } })
    answer({ $path: project, title: 'Old' })
    expect((await reading).title).toBe('New')
  })

  // Removal and creation concern the same path, so their order counts. Replayed the other way
  // round, the removal would take out the new project.
  it('shows what took the place of another one in a list, also when the answer is older', async () => {
    const old = { $path: project, title: 'Old' }
    const list = 'spaces/s/projects'
    let answer = (_list: unknown) => {}
    const { api, socket, answers } = await connected({ [`GET ${list}`]: [old] })
    api.join({ room: list })
    const shown = await api.getFolders({ path: list })
    socket.lose()
    answers[`GET ${list}`] = () => new Promise((resolve) => (answer = resolve))
    answers[`GET ${project}`] = { $path: project }
    socket.connect()
    await expect.poll(() => answer).toHaveLength(1)
    socket.receive('folderRemoved', { path_to_folder: project })
    const meta = { $path: project, title: 'New' }
    socket.receive('folderCreated', { path_to_folder: project, path_to_type: list, meta })
    // This list is older than both notices: it still has the former project, and q. The replayed
    // removal takes out the former one, which leaves q without a title, and the replayed creation
    // puts the new one behind it.
    answer([old, { $path: 'spaces/s/projects/q' }])
    await expect.poll(() => shown.map(({ title }) => title)).toEqual([undefined, 'New'])
  })

  // A broken line says nothing about whether the list still exists. The failed refetch must leave
  // the entry in the store, where a later attempt can fill the array that the screen has.
  it('is read again once the line holds, when it broke right after it had come back', async () => {
    vi.useFakeTimers()
    // Runs also when an expectation fails, so that the fake clock doesn't stay on for the tests
    // that follow.
    onTestFinished(() => void vi.useRealTimers())
    const { api, socket, answers } = await connected({ 'GET spaces': [] })
    api.join({ room: 'spaces' })
    const shown = await api.getFolders({ path: 'spaces' })
    socket.lose()
    answers['GET spaces'] = () => Promise.reject(new HttpError('ERR_NETWORK'))
    socket.connect()
    await vi.advanceTimersByTimeAsync(1000)
    answers['GET spaces'] = [{ $path: 'spaces/a' }]
    await vi.advanceTimersByTimeAsync(10_000)
    expect(shown).toHaveLength(1)
  })

  // A room has to be joined before its entry is read again. In the other order, a change between
  // the read and the join would be neither in the answer nor in a notice.
  it('is brought up to date in place after a lost connection, its room joined first', async () => {
    const { api, socket, answers, names } = await connected({
      'GET spaces': [
        { $path: 'spaces/a', title: 'A' },
        { $path: 'spaces/b', title: 'B' },
      ],
    })
    api.join({ room: 'spaces' })
    const list = await api.getFolders({ path: 'spaces' })
    // Kept to show that a record which stays in the list is the same object afterwards, although a
    // new one was put before it and its neighbour went.
    const [a] = list as [FolderRecord]
    socket.lose()
    answers['GET spaces'] = [{ $path: 'spaces/c' }, { $path: 'spaces/a', title: 'A new' }]
    socket.sent.length = 0
    socket.connect()
    await expect.poll(() => list.map(({ $path }) => $path)).toEqual(['spaces/c', 'spaces/a'])
    expect(a.title).toBe('A new')
    // The pinned room is joined again as well, without any screen asking for it.
    expect(socket.sent).toEqual(['joinRoom authors', 'joinRoom spaces'])
    // One request for the first read and one for catching up: joining again must not cause a
    // third.
    expect(names().filter((name) => name === 'GET spaces')).toHaveLength(2)
  })
})

// The notice and the answer race. If the refusal is handled first, the removal waits in
// `meanwhile` and is replayed on the late answer; if the answer is first, `goneFrom` deletes what
// was just kept. Either way the store ends without the folder.
it('does not show a folder that was removed while the answer was on its way', async () => {
  const read: ((folder: unknown) => void)[] = []
  const { api, socket, answers } = await connected({
    [`GET ${project}`]: () => new Promise((resolve) => read.push(resolve)),
  })
  api.join({ room: project })
  // Which of the two wins decides how this read ends, so its result isn't checked. The catch keeps
  // a rejection from counting as unhandled.
  const reading = api.getFolder({ path: project }).catch(({ code }) => code)
  await expect.poll(() => read).toHaveLength(1)
  // Has to be in place before the notice, since `folderRemoved` doesn't believe it at once but
  // asks the server whether the folder is still there.
  answers[`GET ${project}`] = new Refusal(404, 'not_found')
  socket.receive('folderRemoved', { path_to_folder: project })
  read[0]!({ $path: project })
  await reading
  await new Promise((resolve) => setTimeout(resolve))
  expect(project in api.store).toBe(false)
})

// `lose` tells the two cases apart by the error code and not by the status, which is 404 in both
// rows. A missing folder is reported through `goneFrom`, a private one is dropped and reported as
// closed.
it.each([
  ['removed', 'not_found', 'folder.removed'],
  ['made private', 'folder_private', 'folder.closed'],
] as const)('says so when a folder was %s while this page heard nothing', async (_what, code, event) => {
  const { api, hub, socket, answers } = await connected({ [`GET ${project}`]: { $path: project } })
  api.join({ room: project })
  await api.getFolder({ path: project })
  const told = vi.fn()
  hub.on(event, told)
  socket.lose()
  // The server also refuses the room when the page comes back, so joining alone can't bring the
  // news: the entry has to be read again in spite of it.
  socket.refused.add(project)
  answers[`GET ${project}`] = new Refusal(404, code)
  socket.connect()
  await expect.poll(() => told).toHaveBeenCalledWith(expect.objectContaining({ path: project }))
  expect(api.store).not.toHaveProperty(project)
})

// `lose` refreshes the folder above before it reports the inner one. Somebody who hears first that
// the space is gone is led out of both, instead of being sent from the project into a space that
// isn't there either.
it('says first that a whole space was removed while this page heard nothing, then what it held', async () => {
  const { api, hub, socket, answers } = await connected()
  // The project is opened first, so the expected order can't simply come from the order of
  // opening.
  for (const path of [project, 'spaces/s']) {
    answers[`GET ${path}`] = { $path: path }
    api.join({ room: path })
    await api.getFolder({ path })
  }
  const told: string[] = []
  hub.on('folder.removed', ({ path }) => told.push(path))
  socket.lose()
  for (const path of [project, 'spaces/s']) {
    socket.refused.add(path)
    answers[`GET ${path}`] = new Refusal(404, 'not_found')
  }
  socket.connect()
  await expect.poll(() => told).toEqual(['spaces/s', project])
})

// A room tells on joining when it last changed. Infinity is later than any read, so the folder is
// fetched again and two requests are made. A change at 1 lies long before the read, so 'Old' stays
// with one request, although the server would now say 'New'.
it.each([
  ['reads again what changed before', Infinity, 'New', 2],
  ['doesn’t when nothing did', 1, 'Old', 1],
])('follows a room that opens late, and %s', async (_what, last_change, title, requests) => {
  const { api, socket, answers, names } = await connected({
    [`GET ${project}`]: { $path: project, title: 'Old' },
  })
  let admit = (_last_change: number) => {}
  // Holds back the server's consent to the join until `admit` is called, so that the folder is
  // certainly read before its room is open.
  socket.emitWithAck = () => new Promise<number>((resolve) => (admit = resolve))
  api.join({ room: project })
  const shown = await api.getFolder({ path: project })
  answers[`GET ${project}`] = { $path: project, title: 'New' }
  admit(last_change)
  await expect.poll(() => shown.title).toBe(title)
  // From here on the room keeps the entry fresh, so this read must add nothing to the count below.
  expect(await api.getFolder({ path: project })).toBe(shown)
  expect(names().filter((name) => name === `GET ${project}`)).toHaveLength(requests)
})

// Leaving drops the folder from the store but not from `known`. The next read is therefore still
// taken to mean the former project, and is refused. As no screen shows that one, `fetchAnew`
// forgets it and asks again, now for whatever is there.
it('opens the folder that took a path, and tells what waits for the former one where that went', async () => {
  const { api, hub, answers, socket } = await connected({
    [`GET ${project}`]: { $path: project, title: 'Old' },
  })
  const [told, told_those_who_send]: unknown[][] = [[], []]
  hub.on('folder.removed', (removed) => told.push(removed))
  hub.on('folder.left', (left) => told_those_who_send.push(left))
  api.join({ room: project })
  await api.getFolder({ path: project })
  api.leave({ room: project })

  const moved_to = 'spaces/t/projects/p'
  const moved = { path_to_folder: project, moved_to, heard: 1 }
  const refusals = [new Refusal(404, 'not_found', { moved })]
  // Gives each refusal once and otherwise the new project, so the second attempt within the same
  // read succeeds.
  answers[`GET ${project}`] = () => refusals.shift() ?? { $path: project, title: 'New' }
  expect((await api.getFolder({ path: project })).title).toBe('New')
  // Nobody has the project open, so nothing is said on `folder.removed`. Senders hear two things
  // in this order: where the former one went, with 0 as the highest number this page had known in
  // it, and then that the page no longer knows it at this path.
  expect([told, told_those_who_send]).toEqual([
    [],
    [
      { path: project, moved_to, until: 0, since: 1 },
      { path: project, heard: 0 },
    ],
  ])

  // Whoever has it open hears of a move once it is known where to.
  refusals.push(new Refusal(404, 'not_found', { moved }))
  // The notice arrives twice while a single refusal is left. The screen must be sent along once,
  // not once for each notice.
  for (let rooms = 0; rooms < 2; rooms++) socket.receive('folderRemoved', { path_to_folder: project })
  await expect.poll(() => told).toMatchObject([{ path: project, moved_to }])
})

// After the first move the store still holds the folder under `project`, while `placeNow` already
// gives the next address. The second move must reach that screen although nothing was ever read at
// the address in between.
it('takes a screen along that has just followed a project, when that moves on before it is read', async () => {
  const [next, last] = ['spaces/t/projects/p', 'spaces/u/projects/p']
  const space = 'spaces/t'
  const { api, hub, answers, socket } = await connected({
    [`GET ${space}`]: { $path: space },
    [`GET ${project}`]: { $path: project },
  })
  // The space around the next address is read too. `knownFolder` gives the innermost folder it
  // knows, so it answers with the space until the move has been followed, and with the project
  // from then on.
  for (const path of [space, project]) await api.getFolder({ path })
  const refuse = (path_to_folder: string, moved_to: string, heard: number) =>
    new Refusal(404, 'not_found', { moved: { path_to_folder, moved_to, heard } })
  answers[`GET ${project}`] = refuse(project, next, 1)
  socket.receive('folderRemoved', { path_to_folder: project })
  await expect.poll(() => api.knownFolder(next)).toEqual({ path: next, heard: 1 })
  const told: unknown[] = []
  // A listener that has followed the project at number 1 is concerned by departures up to 1 or
  // later; a missing `until` sets no limit and is counted as 1.
  hub.on('folder.removed', ({ until = 1, moved_to }) => until >= 1 && told.push(moved_to))
  answers[`GET ${next}`] = refuse(next, last, 2)
  // The read fails instead of trying again: a screen still shows this project under its former
  // path, so `fetchAnew` must not take the request for one that means a newcomer.
  await expect(api.getFolder({ path: next })).rejects.toBeTruthy()
  expect(told).toEqual([last])
})

// The number goes up after each read, so the space is known with 0 and the project with 1. When
// the project is found later, the count stands at 2, which is what the page then notes for it.
it('asks for the project that was meant when its space goes, and knows it again where it was found', async () => {
  const space = { $path: 'spaces/s' }
  const { api, hub, answers, departures, socket } = await connected({ [`GET ${space.$path}`]: space })
  answers[`GET ${project}`] = { $path: project }
  for (const path of [space.$path, project]) {
    await api.getFolder({ path })
    departures.count++
  }
  const lost: unknown[] = []
  hub.on('folder.left', (left) => lost.push(left))
  answers[`GET ${space.$path}`] = new Refusal(404, 'not_found')
  socket.receive('folderRemoved', { path_to_folder: space.$path })
  const known = { path: project, heard: 1 }
  // `forgetWithin` goes from the longest path to the shortest. The project is told first, so what
  // waits for it is asked for by its own name before the space around it is given up.
  await expect.poll(() => lost[0]).toEqual(known)

  const words = `${project}/words.txt.meta.txt`
  expect(await api.findPlace({ path: words, known })).toBe(words)
  expect(api.knownFolder(words)).toEqual({ path: project, heard: 2 })
})

describe('a project that took the address of another one, while this page heard nothing', () => {
  const [before, elsewhere] = ['spaces/t/projects/p', 'spaces/u/projects/p']
  const words = 'words.txt.meta.txt'
  const heard = 2

  // Reads the given paths while the count is still 0 and then changes the server behind the page's
  // back, without a notice: the project from `before` now lives at `project`, and the one that was
  // there went `elsewhere`.
  async function visited(...paths: string[]) {
    const server = await connected(Object.fromEntries(paths.map(($path) => [`GET ${$path}`, { $path }])))
    for (const path of paths) await server.api.getFolder({ path })
    const { answers, departures } = server
    departures.count = heard
    const refuse = (path_to_folder: string, moved_to: string) =>
      new Refusal(404, 'not_found', { moved: { path_to_folder, moved_to, heard } })
    answers[`GET ${before}`] = answers[`PATCH ${before}/${words}`] = refuse(before, project)
    // One address, two projects: whoever knew this path before number 2 means the one that went
    // away and is sent after it, others get the newcomer.
    answers[`GET ${project}`] = (_data: unknown, known: KnownFolder) =>
      known.heard < heard ? refuse(project, elsewhere) : { $path: project }
    answers[`GET ${elsewhere}`] = { $path: elsewhere }
    answers[`PATCH ${project}/${words}`] = {}
    return server
  }

  // The page itself had known the other project at that address, with number 0. The path found
  // must be tied to number 2, or later requests for it would be refused as meant for the one that
  // left.
  it('is found by what another page left for it, and meant there from then on', async () => {
    const { api } = await visited(project)
    const found = await api.findPlace({ path: `${before}/${words}`, known: { path: before, heard: 0 } })
    expect([found, api.knownFolder(found)]).toEqual([`${project}/${words}`, { path: project, heard }])
  })

  it('gets what is sent to it, and never the screen of that other one', async () => {
    const { api, hub } = await visited(project, before)
    const told: unknown[] = []
    hub.on('folder.removed', (removed) => told.push(removed))
    await api.updateMeta({ path: `${before}/${words}`, new_meta: { caption: 'New' } })
    // The order is the point. `goneFrom` waits for `know` before it tells anything, so whoever
    // still shows the other project is sent on first, and the move into its place is told after
    // that.
    await expect
      .poll(() => told)
      .toMatchObject([
        { path: project, moved_to: elsewhere },
        { path: before, moved_to: project },
      ])
    await expect.poll(() => api.knownFolder(project)).toEqual({ path: project, heard })
  })
})

// The notice says that the project went, but the server still answers for it. Changes made in
// between weren't told to this page, so each held entry within the project is read again, lists
// included.
it('shows what changed in a project and its lists while it was elsewhere for a moment', async () => {
  const list = `${project}/publications`
  const book = { $path: `${list}/book` }
  const { api, socket, answers } = await connected({
    [`GET ${project}`]: { $path: project },
    [`GET ${list}`]: [],
  })
  for (const room of [project, list]) api.join({ room })
  const [shown, books] = [await api.getFolder({ path: project }), await api.getFolders({ path: list })]
  answers[`GET ${project}`] = { $path: project, $files: [photo] }
  answers[`GET ${list}`] = [book]
  socket.receive('folderRemoved', { path_to_folder: project })
  await expect.poll(() => [shown.$files, books]).toEqual([[photo], [book]])
})

// Both ways of going must end alike. The second row has a move without a destination, which is
// what the server says when the folder went where this page may not see it.
it.each([
  ['was removed', {}],
  ['moved out of sight', { moved: { path_to_folder: 'spaces/s', heard: 1 } }],
])(
  'opens what was made anew, with its space, where a folder %s while no screen showed it',
  async (_how, why) => {
    const { api, hub, answers, departures } = await connected()
    const list = `${project}/publications`
    // The list has no number of its own. For its path `knownFolder` gives the project around it,
    // so a list is refused together with the project that the page remembers.
    const rooms = ['spaces/s', project, list]
    /** Refuses whoever means a former one. */
    const offer = (title: string, heard: number) => {
      departures.count = heard
      for (const $path of rooms)
        answers[`GET ${$path}`] = () =>
          (api.knownFolder($path)?.heard ?? heard) < heard
            ? new Refusal(404, 'not_found', why)
            : $path === list
              ? []
              : { $path, title }
    }
    // The three are asked for at the same time, so one refusal may have cleared what another was
    // about to clear. `isKnown` lets just the first of them do it, and the rest simply ask again.
    const open = () => {
      for (const room of rooms) api.join({ room })
      const folders = ['spaces/s', project].map((path) => api.getFolder({ path }))
      return Promise.all([...folders, api.getFolders({ path: list })])
    }
    offer('Old', 0)
    await open()
    for (const room of rooms) api.leave({ room })

    const left: string[] = []
    // A move out of sight is also told as `folder.left`, marked as hidden. It is skipped here,
    // because what counts is that the former space is given up as well.
    hub.on('folder.left', ({ path, is_hidden }) => is_hidden || left.push(path))
    offer('New', 1)
    expect(await open()).toMatchObject([{ title: 'New' }, { title: 'New' }, []])
    expect(left).toContain('spaces/s')
  },
)

// Once a held folder has moved, its former path means two things: the screen's key in the store,
// and the address of somebody else's project. `heldOf` leaves the key out for notices at that
// address until it is read there anew.
it('tells a page that still shows a folder which has moved nothing of the one that took its path', async () => {
  const stories = `${project}/publications`
  const { api, answers, socket } = await connected({
    [`GET ${project}`]: { $path: project, title: 'Old', $files: [photo] },
    [`GET ${stories}`]: [],
  })
  for (const room of [project, stories]) api.join({ room })
  const shown = await api.getFolder({ path: project })
  const list = await api.getFolders({ path: stories })
  const moved = { path_to_folder: project, moved_to: 'spaces/t/projects/p', heard: 1 }
  answers[`GET ${project}`] = new Refusal(404, 'not_found', { moved })
  socket.receive('folderRemoved', { path_to_folder: project })
  await expect.poll(() => api.store).toHaveProperty(project)
  await new Promise((resolve) => setTimeout(resolve))

  socket.receive('folderUpdated', { path_to_folder: project, changed_data: { title: 'New' } })
  socket.receive('filesRemoved', { path_to_folder: project, paths_to_meta: [photo.$path] })
  // The list inside the project was marked as moved along with it, so a publication made by the
  // newcomer doesn't appear in it either.
  socket.receive('folderCreated', { path_to_type: stories, meta: { $path: `${stories}/new` } })
  expect([shown.title, shown.$files, list]).toEqual(['Old', [photo], []])

  const rename = (title: string) =>
    socket.receive('folderUpdated', { path_to_folder: moved.moved_to, changed_data: { title } })
  // Notices now come under the new address, and `heldOf` leads them back to the entry that is
  // stored under the former one.
  rename('Mine')
  socket.receive('folderRemoved', { path_to_folder: moved.moved_to })
  await new Promise((resolve) => setTimeout(resolve))
  // After the project is gone from its second address too, the screen follows nothing there.
  // Another project that takes the address must not rename what is shown.
  rename('Theirs')
  expect(shown.title).toBe('Mine')

  // Leaving both rooms empties the store, which ends the detour: `moves` counts a former path just
  // while it is held. The next read means the address itself, and notices for it arrive again.
  for (const room of [project, stories]) api.leave({ room })
  answers[`GET ${project}`] = { $path: project, title: 'New' }
  api.join({ room: project })
  const opened = await api.getFolder({ path: project })
  socket.receive('folderUpdated', { path_to_folder: project, changed_data: { title: 'Newest' } })
  expect(opened.title).toBe('Newest')
})

// Screens go on using the paths they had. Whatever is read or told at the new place therefore has
// each `$path` within it turned back to the former one by `asHeldAt`, as when `a` under the new
// address is shown as `a` under the old.
it('keeps whole what a page shows where it was before it moved, also when the line breaks there', async () => {
  const { api, hub, answers, socket } = await connected({
    [`GET ${project}`]: { $path: project, $files: [photo] },
  })
  api.join({ room: project })
  const shown = await api.getFolder({ path: project })
  const moved_to = 'spaces/t/projects/p'
  const named = (...names: string[]) => names.map((name) => ({ $path: `${moved_to}/${name}` }))
  const paths = () => shown.$files!.map(({ $path }) => $path)
  answers[`GET ${project}`] = new Refusal(404, 'not_found', {
    moved: { path_to_folder: project, moved_to, heard: 1 },
  })
  answers[`GET ${moved_to}`] = { $path: moved_to, $files: named('photo.jpg.meta.txt', 'a') }
  socket.receive('folderRemoved', { path_to_folder: project })
  await expect.poll(() => api.placeNow(project)).toBe(moved_to)
  api.join({ room: moved_to })
  await expect.poll(paths).toEqual([photo.$path, `${project}/a`])

  socket.receive('fileCreated', { path_to_folder: moved_to, meta: named('b')[0] })
  expect(paths()).toEqual([photo.$path, `${project}/a`, `${project}/b`])

  socket.lose()
  answers[`GET ${moved_to}`] = { $path: moved_to, $files: named('b', 'c') }
  socket.connect()
  // Catching up covers entries held under a former path as well: the room joined is the new one,
  // the list of files brought up to date is the old one.
  await expect.poll(paths).toEqual([`${project}/b`, `${project}/c`])

  const next = 'spaces/u/projects/p'
  answers[`GET ${moved_to}`] = new Refusal(404, 'not_found', {
    moved: { path_to_folder: moved_to, moved_to: next, heard: 2 },
  })
  answers[`GET ${next}`] = { $path: next, $files: [{ $path: `${next}/d` }] }
  socket.receive('folderRemoved', { path_to_folder: moved_to })
  // The moves don't form a chain. The entry for the first path is itself changed to the latest
  // address, so the second one can be forgotten.
  await expect.poll(() => api.placeNow(project)).toBe(next)
  api.join({ room: next })
  await expect.poll(paths).toEqual([`${project}/d`])

  const closed = vi.fn()
  hub.on('folder.closed', closed)
  answers[`GET ${next}`] = new Refusal(403, 'folder_private')
  socket.refused.add(next)
  socket.receive('roomClosed', { room: next })
  // The event names the path under which the screen holds the folder and not its present address,
  // because that is the key which was dropped.
  await expect.poll(() => closed.mock.lastCall).toEqual([{ path: project, code: 'folder_private' }])
})

describe('a project that has moved while somebody stayed at its former address', () => {
  const moved_to = 'spaces/t/projects/p'
  const settle = () => new Promise((resolve) => setTimeout(resolve, 5))

  async function stayed() {
    const server = await connected({ [`GET ${project}`]: { $path: project } })
    const { api, answers, socket } = server
    // Sets both answers before the notice, since the page looks for the folder as soon as it hears
    // of it. The pause lets that search and the refetch after it finish.
    async function move(from: string, to: string, heard: number) {
      const moved = { path_to_folder: from, moved_to: to, heard }
      answers[`GET ${from}`] = new Refusal(404, 'not_found', { moved })
      answers[`GET ${to}`] = { $path: to, title: `Moved ${heard}` }
      socket.receive('folderRemoved', { path_to_folder: from })
      await settle()
    }
    api.join({ room: project })
    const shown = await api.getFolder({ path: project })
    await move(project, moved_to, 1)
    api.join({ room: moved_to })
    await settle()
    return { ...server, shown, move }
  }

  it('shows there what changed while its room was closed', async () => {
    const { answers, socket, shown } = await stayed()
    answers[`GET ${moved_to}`] = { $path: moved_to, title: 'New' }
    socket.receive('roomClosed', { room: moved_to })
    await expect.poll(() => shown.title).toBe('New')
  })

  // The room at the former address is refused on reconnecting, so it is followed without being
  // joined. That is enough for `goneFrom` to read the entry again when the project returns there,
  // and 'Moved 2' is shown although no notice told of the title.
  it('shows what changed until they heard that it has come back', async () => {
    const { socket, shown, move } = await stayed()
    socket.refused.add(project)
    socket.lose().connect()
    await settle()
    socket.refused.delete(project)
    await move(moved_to, project, 2)
    expect(shown.title).toBe('Moved 2')
  })

  // Unlike a closed folder, a missing one is reported by its present address: `lose` hands the
  // result of `placeNow` to `goneFrom`, so the event names `moved_to` and not the path that the
  // screen has.
  it('goes from there, also while they have no line', async () => {
    const { hub, answers, socket } = await stayed()
    const told = vi.fn()
    hub.on('folder.removed', told)
    socket.lose()
    answers[`GET ${moved_to}`] = new Refusal(404, 'not_found')
    socket.refused.add(moved_to)
    socket.connect()
    await expect.poll(() => told).toHaveBeenCalledWith(expect.objectContaining({ path: moved_to }))
  })

  // The callers name the former address throughout. The destination of a copy is part of the data
  // and not of the request's path, so it needs translating separately.
  it('is where they add and remove things, too', async () => {
    const { api, answers, requests } = await stayed()
    answers['POST spaces/s/projects/q/a/_copy'] = { meta_filename: 'a' }
    await api.copyFile({ path: 'spaces/s/projects/q/a', path_to_destination_folder: project })
    expect(requests.at(-1)!.data).toMatchObject({ path_to_destination_folder: moved_to })
    // a film would be sent twice
    answers[`POST ${moved_to}/_upload`] = { uploaded_meta: { $path: `${moved_to}/film` } }
    await api.uploadFile({ path: project, file: new Blob(['film']) })
    answers[`DELETE ${moved_to}/a`] = {}
    answers[`POST ${moved_to}/_removefiles`] = { success: ['b'], failed: [] }
    await api.deleteItem({ path: `${project}/a` })
    expect((await api.deleteItems({ path: project, meta_filenames: ['b'] })).success).toEqual(['b'])
  })

  // The late answer was read at the former address. If it cleared the note of the move, the screen
  // would hear nothing from the new place, and joining the room there would no longer refresh it.
  it('shows what changes there, though an answer from before comes late', async () => {
    const { api, answers, socket } = await connected({ [`GET ${project}`]: { $path: project } })
    api.join({ room: project })
    const shown = await api.getFolder({ path: project })
    let answer = (_folder: unknown) => {}
    answers[`GET ${project}`] = () => new Promise((resolve) => (answer = resolve))
    socket.lose().connect()
    await settle()
    const moved = { path_to_folder: project, moved_to, heard: 1 }
    answers[`GET ${project}`] = new Refusal(404, 'not_found', { moved })
    socket.receive('folderRemoved', { path_to_folder: project })
    await settle()
    answer({ $path: project })
    await settle()
    answers[`GET ${moved_to}`] = { $path: moved_to, title: 'New' }
    api.join({ room: moved_to })
    await expect.poll(() => shown.title).toBe('New')
  })

  // The server finds the folder where the notice says it has left. The entry to read again is
  // stored under another key, so it is found by where each entry is now.
  it('shows what changed while it was elsewhere and back before this page had asked', async () => {
    const { answers, socket, shown } = await stayed()
    answers[`GET ${moved_to}`] = { $path: moved_to, title: 'Back' }
    socket.receive('folderRemoved', { path_to_folder: moved_to })
    await expect.poll(() => shown.title).toBe('Back')
  })

  // The newcomer's arrival makes the page forget what it knew at that address, but `forgetWithin`
  // spares the note of a move that a screen still depends on. Without it, this change would go to
  // the other project.
  it('is what they change, also once another one that this page has known gets that address', async () => {
    const { api, answers, requests, move } = await stayed()
    const another = 'spaces/u/projects/p'
    answers[`GET ${another}`] = { $path: another }
    api.join({ room: another })
    await api.getFolder({ path: another })
    api.leave({ room: another })
    await move(another, project, 2)
    answers[`PATCH ${moved_to}`] = { path_to_folder: moved_to }
    await api.updateMeta({ path: project, new_meta: { title: 'Ours' } })
    expect(requests.at(-1)!.name).toBe(`PATCH ${moved_to}`)
  })

  // The path is still noted as moved while the new read is under way. As no screen holds it any
  // longer, `heldOf` includes it again, and the notice is queued for the answer instead of being
  // lost.
  it('leaves that to the next one, of which they hear from the start', async () => {
    const { api, answers, socket } = await stayed()
    for (const room of [project, moved_to]) api.leave({ room })
    let answer = (_folder: unknown) => {}
    answers[`GET ${project}`] = () => new Promise((resolve) => (answer = resolve))
    api.join({ room: project })
    const reading = api.getFolder({ path: project })
    await settle()
    socket.receive('folderUpdated', { path_to_folder: project, changed_data: { title: 'Newest' } })
    answer({ $path: project, title: 'New' })
    expect((await reading).title).toBe('Newest')
  })
})

// No room is joined, so an entry is good for 2000 ms: the second read comes at once and costs
// nothing, the one 2100 ms later asks again. Creating a folder marks the list as outdated, which
// brings the third request without any wait. Only `Date` is faked, so promises and timers run as
// usual.
it('asks again for what no room keeps current, after two seconds or a change of our own', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { api, requests } = await connected({
    'GET spaces': [],
    'POST spaces/_create': { new_folder_slug: 'x' },
  })
  const fetches = async () => {
    await api.getFolders({ path: 'spaces' })
    return requests.filter(({ name }) => name === 'GET spaces').length
  }
  expect([await fetches(), await fetches()]).toEqual([1, 1])
  vi.setSystemTime(Date.now() + 2100)
  expect(await fetches()).toBe(2)
  await api.createFolder({ path: 'spaces' })
  expect(await fetches()).toBe(3)
  vi.useRealTimers()
})

// A record that can't be read gets the explanation as its title, and the store looks again after
// 10 seconds. Each look sets the next timer only if the answer still has such a record.
it('looks again for what a program holds on the server, for as long as a screen shows it', async () => {
  const { api, answers, names } = await connected({
    'GET spaces': () => [{ $path: 'spaces/a', $cant_be_read: 'cant_be_read_now' }],
  })
  const fetches = () => names().filter((name) => name === 'GET spaces').length
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  api.join({ room: 'spaces' })
  const shown = await api.getFolders({ path: 'spaces' })
  expect(shown[0]!.title).toBe(explain('cant_be_read_now'))
  await vi.advanceTimersByTimeAsync(10_000)
  expect(fetches()).toBe(2)
  // Leaving removes the note of the last fetch. The waiting timer finds another value than its own
  // there and does nothing, so the count stays at 2 for the whole minute.
  api.leave({ room: 'spaces' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(fetches()).toBe(2)

  api.join({ room: 'spaces' })
  const later = await api.getFolders({ path: 'spaces' })
  answers['GET spaces'] = [{ $path: 'spaces/a', title: 'Atlas' }]
  await vi.advanceTimersByTimeAsync(60_000)
  // The third request is the read above and the fourth the look after 10 seconds. That one finds a
  // readable record and sets no further timer, so the rest of the minute adds none.
  expect([later[0]!.title, fetches()]).toEqual(['Atlas', 4])
  vi.useRealTimers()
})

// A closed room makes the store read its folder again and the page join anew. Had it not joined,
// the last read would depend on the two seconds that an entry is good for without a room.
it('hears on in a room that closed, once the right to it has come back', async () => {
  const { api, socket, answers } = await connected({ [`GET ${project}`]: { $path: project, title: 'Old' } })
  api.join({ room: project })
  const shown = await api.getFolder({ path: project })
  answers[`GET ${project}`] = { $path: project, title: 'New' }
  socket.receive('roomClosed', { room: project })
  await expect.poll(() => shown.title).toBe('New')
  expect(socket.sent).toEqual([`joinRoom ${project}`, `joinRoom ${project}`])
  expect(await api.getFolder({ path: project })).toBe(shown)
})

// The room closes before the page has dealt with being let in. Consent to the first join must not
// count for the second, or the folder would pass for current while nobody tells of its changes.
it('shows what changed until it is back in a room that closed with the very answer that had let it in', async () => {
  const { api, socket, answers } = await connected({ [`GET ${project}`]: { $path: project, title: 'Old' } })
  const admissions: ((last_change: number) => void)[] = []
  socket.emitWithAck = () => new Promise<number>((resolve) => admissions.push(resolve))
  api.join({ room: project })
  const shown = await api.getFolder({ path: project })
  // whoever hears by requests gets both at once
  admissions[0]!(Date.now())
  socket.receive('roomClosed', { room: project })
  await new Promise((resolve) => setTimeout(resolve, 5))
  answers[`GET ${project}`] = { $path: project, title: 'New' }
  // This room last changed now, which is after the reads that the pause above left time for, so
  // the entry is read once more.
  admissions[1]!(Date.now())
  await expect.poll(() => shown.title).toBe('New')
})

it('hears on in a room that was refused, once its folder can be read again', async () => {
  const { api, socket, answers } = await connected({ [`GET ${project}`]: { $path: project, title: 'Old' } })
  // two screens show it, so nobody joins anew
  for (const _screen of [1, 2]) api.join({ room: project })
  const shown = await api.getFolder({ path: project })
  // Reading the folder is what opens the room again here. The join has to be tried after a
  // successful read, not just before it.
  answers[`GET ${project}`] = () => {
    socket.refused.delete(project)
    return { $path: project, title: 'New' }
  }
  socket.refused.add(project)
  socket.receive('roomClosed', { room: project })
  // The first join, the refused one, and the one after the folder could be read.
  await expect.poll(() => socket.sent).toHaveLength(3)
  await expect.poll(() => shown.title).toBe('New')
  expect(await api.getFolder({ path: project })).toBe(shown)
})

// Joins are counted by the normalized path, so both spellings hold the same room and one frame is
// sent. The first leave therefore keeps the entry, and the second drops it. Leaving the pinned
// room sends nothing.
it('leaves a room with its last screen, and pinned ones never', async () => {
  const { api, socket } = await connected({ 'GET spaces': [] })
  api.join({ room: 'spaces' })
  api.join({ room: '/spaces/' })
  await api.getFolders({ path: 'spaces' })
  api.leave({ room: 'spaces' })
  expect(api.store).toHaveProperty('spaces')
  api.leave({ room: 'spaces' })
  api.leave({ room: 'authors' })
  expect(api.store).not.toHaveProperty('spaces')
  expect(socket.sent).toEqual(['joinRoom spaces', 'leaveRoom spaces'])
})

// Answers that come after the last screen has left go to whoever asked, but they aren't kept.
// Stored, they would pass for a folder on screen: the later move would be noted for it, and
// opening the path would lead to the project that went away.
it('opens what is there now in place of a project that was left before any answer came, and has moved', async () => {
  const waiting: ((folder: unknown) => void)[] = []
  const { api, answers, socket } = await connected({
    [`GET ${project}`]: () => new Promise((resolve) => waiting.push(resolve)),
  })
  api.join({ room: project })
  const left = [api.getFolder({ path: project })]
  await expect.poll(() => waiting).toHaveLength(1)
  socket.lose().connect()
  // The break has outdated the first request, so this read doesn't share it and a second one
  // starts.
  left.push(api.getFolder({ path: project }))
  await expect.poll(() => waiting).toHaveLength(2)
  api.leave({ room: project })
  for (const answer of waiting) answer({ $path: project, title: 'Old' })
  await Promise.all(left)

  const moved_to = 'spaces/t/projects/p'
  answers[`GET ${moved_to}`] = { $path: moved_to, title: 'Old' }
  answers[`GET ${project}`] = new Refusal(404, 'not_found', {
    moved: { path_to_folder: project, moved_to, heard: 1 },
  })
  socket.receive('folderRemoved', { path_to_folder: project })
  await new Promise((resolve) => setTimeout(resolve))
  answers[`GET ${project}`] = { $path: project, title: 'New' }
  api.join({ room: project })
  expect((await api.getFolder({ path: project })).title).toBe('New')
})

// The refusal still reaches the caller, but no message is shown for it: telling one's own page is
// something that people didn't ask for and can't do anything about.
it('says nothing when the server has forgotten who wants to tell which page they are on', async () => {
  const { api, hub, socket } = await connected({ 'PATCH _users/me': new Refusal(403, 'not_allowed') })
  const said = vi.fn()
  hub.on('app.notify_error', said)
  socket.receive('session', { sessionID: 's', userID: 'me' })
  await expect(api.updateSelfPath(project)).rejects.toThrow()
  expect(said).not.toHaveBeenCalled()
})

it('tells each new connection which page is shown, and who the others are', async () => {
  const { api, socket, requests } = await connected({ 'PATCH _users/me': {}, 'PATCH _users/me2': {} })
  socket.users = [{ id: 'other', meta: {} }]
  await api.updateSelfPath(project)
  // The request's path contains the user's id, which comes with the session. Until then the page
  // is just remembered.
  expect(requests).toHaveLength(0)
  socket.receive('session', { sessionID: 's', userID: 'me' })
  await expect.poll(() => requests).toMatchObject([{ name: 'PATCH _users/me', data: { path: project } }])

  socket.lose().connect()
  expect(socket.handshakes.at(-1)).toEqual({ sessionID: 's', path: project })
  // The id of the last connection is no longer good after a reconnection, so this waits for the
  // next session and then goes out under 'me2'.
  await api.updateSelfPath('spaces') // the server would refuse it in the name of the last connection
  socket.receive('session', { sessionID: 's', userID: 'me2' })
  // Leaves out the request made under the first id, which was checked above.
  const told = () => requests.filter(({ name }) => name.startsWith('PATCH')).slice(1)
  await expect.poll(told).toMatchObject([{ name: 'PATCH _users/me2', data: { path: 'spaces' } }])

  const others = () => api.other_devices_connected.map(({ id }) => id)
  await expect.poll(others).toEqual(['other'])
  // a crowd that isn't in the list would make a whole school ask for it again and again
  const { length } = socket.sent
  socket.receive('userUpdated', { id: 'stranger', changed_data: { path: '/' } })
  expect(socket.sent).toHaveLength(length)
  socket.receive('userJoined', { id: 'next', meta: {} })
  // The second connection's own arrival is announced like that of others and must not appear among
  // the other devices.
  socket.receive('userJoined', { id: 'me2', meta: {} })
  expect(others()).toEqual(['other', 'next'])
  socket.receive('userLeft', 'other')
  expect(others()).toEqual(['next'])
})

// The changed path must still be seen in the list, while its entries stay plain objects that cost
// Vue no tracking.
it('has Vue follow nobody who is here: hundreds of windows may come and go each second', async () => {
  const { api, socket } = await connected()
  socket.users = [{ id: 'other', meta: {} }]
  socket.receive('session', { sessionID: 's', userID: 'me' })
  socket.receive('userJoined', { id: 'next', meta: {} })
  socket.receive('userUpdated', { id: 'next', changed_data: { path: project } })
  await expect
    .poll(() => api.users)
    .toEqual([
      { id: 'other', meta: {} },
      { id: 'next', meta: { path: project } },
    ])
  expect(api.users.some(isReactive)).toBe(false)
})

// The normalized spelling is also the key in the store, so two spellings of one room would
// otherwise mean two entries and two requests. Backslashes, outer spaces and repeated slashes are
// evened out, and a value that isn't a string gives no path.
it('spells each room one way', () => {
  const cases: [unknown, string][] = [
    ['\\spaces\\a\\', 'spaces/a'],
    [' //spaces///a/ ', 'spaces/a'],
    [7, ''],
    ['.', '.'],
  ]
  for (const [written, room] of cases) expect(normalizeRoomPath(written)).toBe(room)
})
