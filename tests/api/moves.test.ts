/*
 * Moves, copies and removes projects, publications and files while other requests are under way,
 * and checks where uploads, notices, exports and links end up and who is told. Each test starts a
 * server of its own, so none relies on another. Most begin with `prepare`, which gives a project
 * in one space together with functions that move it to a second one and put a new project at the
 * address left behind. `beginUpload` keeps a request half sent, so a test can do both between its
 * beginning and its end.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { link, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { ErrorRecord } from '../../common/errors.ts'
import type { FileRecord } from '../../common/records.ts'
import { heard_header, known_folder_header, type Moved } from '../../common/notices.ts'
import { listener, login, signUp, visitor, type Visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

test('a project moves with its history, and whoever has it open follows', async () => {
  const server = await startTestServer()
  const teacher = await login(server.url)
  const pupil = await signUp(server.url, 'mia')
  const own = [pupil.credentials.token_path]
  for (const name of ['old', 'new'])
    await teacher.post('spaces/_create', { title: name, requested_slug: name, $status: 'public' })
  await teacher.post('spaces/old/projects/_create', {
    title: 'Robots',
    requested_slug: 'robots',
    $contributors: own,
  })
  const robots = 'spaces/old/projects/robots'
  await teacher.upload(`${robots}/_upload`, 'plan.txt', 'first')
  // Changing the text puts `first` among the older versions, which is what has to travel along.
  await teacher.patch(`${robots}/plan.txt.meta.txt`, { $content: 'second' })
  await teacher.post('chats/_create', {
    title: 'Talk',
    requested_slug: 'talk',
    linked_project_path: robots,
  })

  const move = {
    path_to_destination_type: 'spaces/new/projects',
    remove_source: true,
    new_meta: { title: 'Machines' },
  }
  // Mia may contribute to the project, but taking it away needs more than that.
  expect((await pupil.post(`${robots}/_copy`, move)).status).toBe(403)
  // Has to listen before the move, or it would miss the notice about it.
  const window = await listener(server.url, [robots], pupil.credentials)
  const moved_to = 'spaces/new/projects/robots'
  expect((await teacher.post(`${robots}/_copy`, move)).body).toEqual({ copy_folder_path: moved_to })
  expect(await window.next(1)).toEqual([{ name: 'folderRemoved', notice: { path_to_folder: robots } }])

  // Mia can read at the new place, and finds the older version there as well.
  const { body } = await pupil.get(`${moved_to}/plan.txt.meta.txt`)
  expect([body.$content, body.$archives.map(({ content }: { content: string }) => content)]).toEqual([
    'second',
    ['first'],
  ])
  // Polled, because the link in the topic may be changed after the move has been answered.
  await expect.poll(async () => (await teacher.get('chats/talk')).body.linked_project_path).toBe(moved_to)
  expect((await teacher.get(moved_to)).body.title).toBe('Machines')
  // A move leaves nothing in the bin of the old space, unlike a removal.
  expect((await teacher.get('spaces/old/projects/_bin')).body.items).toEqual([])

  // Without a destination the project stays at its address and just takes the new title.
  await teacher.post(`${moved_to}/_copy`, { remove_source: true, new_meta: { title: 'Robots again' } })
  expect((await teacher.get(moved_to)).body.title).toBe('Robots again')

  // everybody reads the records of topics
  await teacher.patch('spaces/old', { $status: 'private' })
  await teacher.post(`${moved_to}/_copy`, { ...move, path_to_destination_type: 'spaces/old/projects' })
  // The expectation is that nothing changes, so there is nothing to poll for. The pause gives a
  // change that shouldn't come the time to come.
  await wait(500)
  // The topic keeps the former address, since the present one lies in a space that has become
  // private. The teacher, who may look there, learns it by asking at the former address.
  expect((await pupil.get('chats')).body[0].linked_project_path).toBe(moved_to)
  expect((await teacher.get(moved_to)).body.err_infos.moved.moved_to).toBe(robots)
  window.close()
  await server.stop()
})

test('whoever asks at the old place of a folder learns where it went, and reaches nothing that came there since', async () => {
  const server = await startTestServer()
  let teacher = await login(server.url)
  for (const requested_slug of ['old', 'new', 'closed'])
    await teacher.post('spaces/_create', { title: requested_slug, requested_slug, $status: 'public' })
  await teacher.patch('spaces/closed', { $status: 'private' })
  const [from, moved_to] = ['spaces/old/projects/robots', 'spaces/new/projects/robots']
  const make = () =>
    teacher.post('spaces/old/projects/_create', { title: 'Robots', requested_slug: 'robots' })
  await make()
  // The number that came with the project's answer. Sent back later, it tells the server which
  // project at this address the sender knew.
  const heard = Number((await teacher.get(from)).headers.get(heard_header))

  const ask = async (who: Visitor, path: string, heard?: number) => {
    const headers = {
      authorization: JSON.stringify(who.credentials),
      ...(heard !== undefined && { [known_folder_header]: JSON.stringify({ path: from, heard }) }),
    }
    const answer = await fetch(`${who.url}/_api2/${path}`, { headers })
    const { err_infos } = (await answer.json()) as ErrorRecord
    // Takes the number out of the answer, since it isn't known beforehand, and leaves the two
    // paths to be compared. Without a hint the result is an empty object.
    const { heard: _number, ...moved } = (err_infos as Partial<Moved> | undefined)?.moved ?? {}
    return [answer.status, moved]
  }
  const move = (path_to_folder: string, space: string) =>
    teacher.post(`${path_to_folder}/_copy`, {
      path_to_destination_type: `spaces/${space}/projects`,
      remove_source: true,
    })
  await move(from, 'new')
  const moved = { path_to_folder: from, moved_to }
  // An address below the moved folder leads to the same hint, which names the folder and not the
  // address that was asked for.
  expect(await ask(teacher, `${from}/publications`)).toEqual([404, moved])
  await make()
  // Two projects have had this address by now. Whoever sends the number of the first is told where
  // that one went; whoever sends none gets the second.
  expect(await ask(teacher, from, heard)).toEqual([404, moved])
  expect(await ask(teacher, from)).toEqual([200, {}])

  // `SIGKILL` leaves the process no moment to write anything down, so what the second server knows
  // of the move must have been on disk already. `keep` leaves the folder for it.
  await server.stop({ keep: true, signal: 'SIGKILL' })
  const again = await startTestServer({ folder: server.folder })
  teacher = await login(again.url)
  expect(await ask(teacher, from, heard)).toEqual([404, moved])
  await move(moved_to, 'closed')
  // The visitor may not look into the closed space, and so hears that the folder has gone but not
  // where to.
  expect(await ask(visitor(again.url), from, heard)).toEqual([404, { path_to_folder: from }])
  await move('spaces/closed/projects/robots', 'new')
  // With the project in the bin there is no place to name. Once it is restored under the same
  // address, the hint is back.
  await teacher.delete(moved_to)
  expect(await ask(teacher, from, heard)).toEqual([404, {}])
  await teacher.post('spaces/new/projects/_bin/robots/_restore')
  expect(await ask(teacher, from, heard)).toEqual([404, moved])
  await again.stop()
})

/** Begins to send a file and gives what sends the rest of it. */
async function beginUpload(
  server: TestServer,
  { credentials }: Visitor,
  path_to_folder: string,
  { address = `${path_to_folder}/_upload`, method = 'POST', begin = 'first, ', end = 'then the rest' } = {},
) {
  // What is written on one side comes out of the other as the body of the request, so the test
  // decides when each piece is sent.
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>()
  const writer = writable.getWriter()
  const write = (text: string) => writer.write(new TextEncoder().encode(text))
  const answer = fetch(`${server.url}/_api2/${address}`, {
    method,
    headers: {
      authorization: JSON.stringify(credentials),
      'content-type': 'multipart/form-data; boundary=cut',
    },
    body: readable,
    duplex: 'half',
  } as RequestInit)
  // Opens the form part of the file and sends its first piece, without the boundary that would
  // close it.
  await write('--cut\r\ncontent-disposition: form-data; name="file"; filename="a.txt"\r\n\r\n' + begin)
  // Waits until a file in the making holds exactly the first piece. Only then is the request
  // certain to have begun at the server, and whatever the test does next falls in the middle of
  // it.
  await expect
    .poll(async () => {
      const names = await readdir(server.folder, { recursive: true })
      const asides = names.filter((name) => /\.aside-|import/.test(name))
      return Promise.all(
        asides.map((name) => readFile(path.join(server.folder, name), 'utf8').catch(() => '')),
      )
    })
    .toContain(begin)
  // Sends the rest with the closing boundary, ends the body and gives the parsed answer. A test
  // that never called it would leave the request open.
  return async () => {
    await write(`${end}\r\n--cut--\r\n`)
    await writer.close()
    return (await answer).json()
  }
}

/** A server with a project that can move to another space. */
async function prepare() {
  const server = await startTestServer()
  const teacher = await login(server.url)
  for (const name of ['old', 'new'])
    await teacher.post('spaces/_create', { title: name, requested_slug: name, $status: 'public' })
  const [from, to] = ['spaces/old/projects/robots', 'spaces/new/projects/robots']
  // Asks for the same slug each time, so after a move it puts a different project at the address
  // that has become free.
  const create = () =>
    teacher.post('spaces/old/projects/_create', { title: 'Robots', requested_slug: 'robots' })
  await create()
  const move = () =>
    teacher.post(`${from}/_copy`, { path_to_destination_type: 'spaces/new/projects', remove_source: true })
  return { server, teacher, from, to, create, move }
}

test('what is sent while its project moves arrives there, and never in another of its name', async () => {
  const { server, teacher, from, to, create, move } = await prepare()
  // The upload begins at the first project, which then moves away while a second one takes its
  // address.
  const finish = await beginUpload(server, teacher, from)
  await move()
  await create()
  // Listens to both places, so a notice sent to the wrong one would be seen too.
  const window = await listener(server.url, [from, to], teacher.credentials)
  const $path = `${to}/a.txt.meta.txt`
  const uploaded_meta = { $path, $content: 'first, then the rest' }
  expect(await finish()).toMatchObject({ uploaded_meta })
  expect((await window.next(1))[0]).toMatchObject({
    name: 'fileCreated',
    notice: { path_to_folder: to, meta: uploaded_meta },
  })

  // this year's project leads nobody to last year's
  await teacher.post(`${from}/publications/_create`, { title: 'Book', requested_slug: 'book' })
  await teacher.delete(`${from}/publications/book`)
  const gone = await teacher.get(`${from}/publications/book`)
  // The earlier move is remembered for this address, yet it must not answer for what the second
  // project has lost: there is no hint at all.
  expect([gone.status, gone.body.err_infos]).toEqual([404, undefined])

  const finishLate = await beginUpload(server, teacher, from)
  // This time the project is removed and not moved, so the upload has nowhere to go. It must not
  // end up in the new project, which has no files.
  await teacher.delete(from)
  await create()
  expect(await finishLate()).toMatchObject({ code: 'not_found' })
  expect((await teacher.get(from)).body.$files).toEqual([])
  window.close()
  await server.stop()
})

test('a cover that arrives once its project has moved is told there, and to nobody else', async () => {
  const { server, teacher, from, to, create, move } = await prepare()
  const begin = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">'
  // The two pieces make one valid drawing, cut in the middle of the request.
  const cover = { address: `${from}?cover`, method: 'PATCH', begin, end: '<path d="M0 0h9v9"/></svg>' }
  const finish = await beginUpload(server, teacher, from, cover)
  await move()
  await create()
  const window = await listener(server.url, [from, to], teacher.credentials)
  await finish()
  const told = (await window.next(1)).map(({ notice }) => notice.path_to_folder)
  // The set leaves aside how many notices came and shows that they name one place, the new one.
  expect([...new Set(told)]).toEqual([to])
  window.close()
  await server.stop()
})

test('the link of a publication that is shared with everybody leads on once its project has moved', async () => {
  const { server, teacher, from, to, move } = await prepare()
  for (const [requested_slug, $public] of [
    ['shared', true],
    ['own', false],
  ])
    await teacher.post(`${from}/publications/_create`, { title: requested_slug, requested_slug, $public })
  await move()
  const { credentials } = teacher
  // Comes after the move: from here on a visitor without the password depends on what the link
  // alone may tell.
  await teacher.patch('', { general_password: 'chalk' })
  const where = async (slug: string, who = visitor(server.url)) =>
    (await who.get(`${from}/publications/${slug}/_public`)).body.err_infos?.moved.moved_to
  // The publication with `$public` leads on to the project's new place. The other one does so just
  // for the teacher with the password, since the hint would tell a stranger of something that was
  // not shared.
  expect(await where('shared')).toBe(to)
  expect(await where('own')).toBeUndefined()
  expect(await where('own', visitor(server.url, { ...credentials, general_password: 'chalk' }))).toBe(to)
  await server.stop()
})

test('a book that a teacher takes to a private project tells only those where it is who may look there', async () => {
  const { server, teacher, from, to } = await prepare()
  const fields = { title: 'Marks', requested_slug: 'robots', $status: 'private' }
  // The destination is a private project that already exists, so here the publications move and
  // the project around them stays.
  await teacher.post('spaces/new/projects/_create', fields)
  const where = async (who: Visitor, slug: string) => {
    const { status, body } = await who.get(`${from}/publications/${slug}`)
    return [status, body.err_infos?.moved.moved_to]
  }
  for (const [requested_slug, $public] of [
    ['book', false],
    ['shared', true],
  ] as const) {
    const book = { title: requested_slug, requested_slug, $status: 'public', $public }
    await teacher.post(`${from}/publications/_create`, book)
    const goal = { path_to_destination_type: `${to}/publications`, remove_source: true }
    await teacher.post(`${from}/publications/${requested_slug}/_copy`, goal)
  }
  // The book is public itself, but the project it went to is not, so a visitor hears nothing. The
  // shared one may be named, because its own link opens it to everybody.
  expect(await where(visitor(server.url), 'book')).toEqual([404, undefined])
  expect(await where(teacher, 'book')).toEqual([404, `${to}/publications/book`])
  expect(await where(visitor(server.url), 'shared')).toEqual([404, `${to}/publications/shared`])
  // Once the project is public the same question gets an answer, so the right to look is judged
  // when somebody asks and not when the book moves.
  await teacher.patch(to, { $status: 'public' })
  expect(await where(visitor(server.url), 'book')).toEqual([404, `${to}/publications/book`])
  await server.stop()
})

test('what is made of a project that moves arrives there', async () => {
  const { server, teacher, from, to, move } = await prepare()
  // large enough to be still at work when the project moves
  const photo = sharp({ create: { width: 6000, height: 6000, channels: 3, background: 'red' } })
  // 6,000 by 6,000 makes 36 million pixels to be read and written anew.
  await teacher.upload(`${from}/_upload`, 'mask.png', await photo.png().toBuffer())
  const wish = { recipe: 'optimize_media', base_media_path: `/${from}/mask.png` }
  const { task_id } = (await teacher.post(`${from}/_export`, wish)).body
  // The task has begun by now, and its room is entered at the same time as the project moves, so
  // that its end isn't missed.
  const [window] = await Promise.all([listener(server.url, [`task_${task_id}`], teacher.credentials), move()])
  const told = () => window.heard.filter(({ name }) => name === 'taskEnded')
  const file = { $path: `${to}/optimize_media.jpeg.meta.txt` }
  // The notice has to name the result below the new address, although the task was given with the
  // old one.
  await expect.poll(told, { timeout: 20_000 }).toMatchObject([{ notice: { message: { file } } }])
  // Counted anew whenever people there are told of a new file.
  await expect.poll(async () => (await teacher.get(to)).body.$files_count).toBe(2)
  window.close()
  await server.stop()
})

test('a project that moves while somebody remixes it is told of the remix, and not the one that took its place', async () => {
  const { server, teacher, from, to, create, move } = await prepare()
  await teacher.patch(from, { $can_be_remixed: true })
  // Written straight to disk, which is quicker than 300 uploads and makes the copying last long
  // enough to be met halfway.
  for (let n = 0; n < 300; n++) await writeFile(path.join(server.content, from, `${n}.txt`), 'wheel')
  const remixing = teacher.post(`${from}/_remix`, { path_to_destination_type: 'spaces/old/projects' })
  // A name with `.aside-` below `spaces` shows that the copy is under way and not yet in its
  // place. Moving before that would not test anything.
  const isCopied = async () => (await readdir(path.join(server.content, 'spaces'))).join().includes('.aside-')
  await expect.poll(isCopied, { interval: 1 }).toBe(true)
  await move()
  await create()
  const { remix_folder_path } = (await remixing).body
  const remixes = async (path: string) => (await teacher.get(path)).body.$list_of_remixes
  // The remix was begun at the old address, but is noted with the project that it was made from.
  await expect.poll(() => remixes(to)).toEqual([remix_folder_path])
  expect(await remixes(from)).toBeUndefined()
  await server.stop()
})

test('whoever stays where their project was reads nothing of the next one there', async () => {
  const { server, teacher, from } = await prepare()
  const [mia, ben] = await Promise.all(['mia', 'ben'].map((name) => signUp(server.url, name)))
  const [of_mia, of_ben] = [mia!, ben!].map(({ credentials }) => [credentials.token_path])
  // Mia is the one contributor, so Ben has no right to read this project or a copy of it.
  await teacher.patch(from, { $status: 'private', $contributors: of_mia })
  // they are copied once the project can be seen
  const pictures = path.join(server.content, 'thumbs', from)
  await mkdir(pictures, { recursive: true })
  // 3,000 empty pictures stretch the time between the moment when the copy can be read and its
  // end.
  for (let n = 0; n < 3000; n++) await writeFile(path.join(pictures, `${n}.jpeg`), '')

  // The name that a copy of the project gets by itself. Ben takes it first for a project of his
  // own, so the copy comes to stand where his was.
  const copy = `${from}-copy`
  const requested_slug = path.basename(copy)
  const own = { title: 'Own', requested_slug, $status: 'private', $admins: of_ben }
  expect((await teacher.post(`${path.dirname(copy)}/_create`, own)).body.new_folder_slug).toBe(requested_slug)
  // Large enough that the archive can't have arrived whole when `fetch` resolves, which it does as
  // soon as the headers are there.
  await ben!.upload(`${copy}/_upload`, 'long.bin', Buffer.alloc(30_000_000))
  const window = await listener(server.url, [copy], ben!.credentials)
  const headers = { authorization: JSON.stringify(ben!.credentials) }
  const archive = await fetch(`${server.url}/_api2/${copy}.zip`, { headers })
  // Ben's window and his half-read archive both still hold on to the address when his project
  // goes.
  await ben!.delete(copy)
  await window.next(1)

  const copying = teacher.post(`${from}/_copy`, { new_meta: { title: 'Copy' } })
  // Waits until Mia can read the copy, while the request that makes it is still running, so the
  // secret gets there before it ends.
  while ((await mia!.get(copy)).status !== 200) await wait(5)
  await mia!.upload(`${copy}/_upload`, 'a.txt', 'a secret')
  const received = archive.arrayBuffer().then(
    () => 'whole',
    () => 'cut off',
  )
  // The archive must break off. Had it gone on, it could have read on in the folder that took the
  // place of Ben's.
  expect(await received).toBe('cut off')
  expect((await copying).body.copy_folder_path).toBe(copy)
  // Ben's window is told that the room is closed, and hears nothing of the file that Mia added.
  expect(await window.next(1)).toEqual([{ name: 'roomClosed', notice: { room: copy } }])
  await server.stop()
})

test('a copy that waits follows no project to where whoever wanted it may not look', async () => {
  const { server, teacher, from, to, move } = await prepare()
  const ben = await signUp(server.url, 'ben')
  await teacher.post('spaces/old/projects/_create', {
    title: 'Own',
    requested_slug: 'own',
    $admins: 'everyone',
  })
  // Uploaded in the usual way first, so that there is a record; the file behind it is replaced
  // below.
  await teacher.upload(`${from}/_upload`, 'notes.txt', 'once')
  // it is read only once somebody writes into it
  const pipe = path.join(server.folder, 'pipe')
  execFileSync('mkfifo', [pipe])
  await rm(path.join(server.content, from, 'notes.txt'))
  // The hard link puts the pipe in the place of the file. Whoever opens it to read waits until
  // somebody opens it to write, so the copy stops exactly there.
  await link(pipe, path.join(server.content, from, 'notes.txt'))
  const own = 'spaces/old/projects/own'
  const copying = ben.post(`${from}/notes.txt.meta.txt/_copy`, { path_to_destination_folder: own })
  // There is no sign of the copy having reached the pipe, hence a fixed pause.
  await wait(500)
  // Made private before the move, so at no time may Ben see the project in its new place.
  await teacher.patch('spaces/new', { $status: 'private' })
  await move()
  await rm(path.join(server.content, to, 'notes.txt'))
  // If the copy followed the project, this is the text it would bring to Ben.
  await writeFile(path.join(server.content, to, 'notes.txt'), 'a secret')
  // Opening the pipe to write lets the waiting copy go on, with nothing to read from it.
  await writeFile(pipe, '')
  expect((await copying).status).toBe(404)
  expect((await ben.get(own)).body.$files).toEqual([])
  await server.stop()
})

test('whose right has ended adds nothing more, but whoever has logged out still does', async () => {
  const { server, teacher, from } = await prepare()
  const mia = await signUp(server.url, 'mia')
  const $contributors = [mia.credentials.token_path]
  await teacher.patch(from, { $contributors })
  const finish = await beginUpload(server, mia, from)
  // The token ends while the upload is half sent. The account keeps its right to the project, so
  // the file still arrives.
  await mia.post(`${mia.credentials.token_path}/_logout`, { token: mia.credentials.token })
  expect(await finish()).toMatchObject({ meta_filename: 'a.txt.meta.txt' })

  const again = await login(server.url, mia.credentials.token_path, 'secret')
  const finishLate = await beginUpload(server, again, from)
  // Here the login stays and the right goes, and that is what stops the upload.
  await teacher.patch(from, { $contributors: [] })
  expect(await finishLate()).toMatchObject({ code: 'not_allowed' })
  // The one file is that of the first upload.
  expect((await teacher.get(from)).body.$files).toHaveLength(1)

  // archives of those who administer the place say who wrote what
  await teacher.patch('spaces/old', { $admins: $contributors })
  // For this import Mia needs both: to be an admin of the space and of the whole place.
  await teacher.patch('', { $admins: ['authors/admin', ...$contributors] })
  const finishArchive = await beginUpload(server, again, from, { address: 'spaces/old/projects/_import' })
  // Takes away the second of these while she stays an admin of the space. That is enough to turn
  // down the archive that is half sent.
  await teacher.patch('', { $admins: ['authors/admin'] })
  expect(await finishArchive()).toMatchObject({ code: 'not_allowed' })
  await server.stop()
})

test('a publication takes along what it shows of its project, or stays where it is', async () => {
  const { server, teacher, from } = await prepare()
  const animals = 'spaces/new/projects/animals'
  await teacher.post('spaces/new/projects/_create', { title: 'Animals', requested_slug: 'animals' })
  for (const title of ['Book', 'Map'])
    await teacher.post(`${title === 'Map' ? animals : from}/publications/_create`, {
      title,
      requested_slug: title.toLowerCase(),
    })
  // Both projects have an `a.txt`, each with a text that says where it is from, so a mix-up can be
  // told from the content.
  for (const [project, name] of [
    [animals, 'a.txt'],
    [from, 'a.txt'],
    [from, 'b.txt'],
  ])
    await teacher.upload(`${project}/_upload`, name!, `${name} of ${project}`)
  const book = `${from}/publications/book`
  const text = 'See (image: a.txt.meta.txt) and (image: b.txt.meta.txt)'
  await teacher.upload(`${book}/_upload`, 'text.md', text)
  const shows = (...names: string[]) =>
    names.map((name) => ({ meta_filename_in_project: `${name}.meta.txt` }))
  // Names the medias in the reverse order of the text, and the order has to survive the move.
  await teacher.post(`${book}/_upload`, { requested_slug: 'module', source_medias: shows('b.txt', 'a.txt') })

  const move = async (new_meta = {}) =>
    (
      await teacher.post(`${book}/_copy`, {
        path_to_destination_type: `${animals}/publications`,
        ...{ new_meta, remove_source: true, with_medias: true },
      })
    ).body
  const medias = async () =>
    (await teacher.get(animals)).body.$files.map(({ $media_filename }: FileRecord) => $media_filename)
  // The other project has a publication with this title already, so the move is refused before
  // anything is taken along.
  expect(await move({ title: 'Map' })).toMatchObject({ code: 'unique_field_taken' })
  const b = path.join(server.content, from, 'b.txt')
  await rm(b)
  // A folder in the place of the file can't be copied as one, so one of the two medias fails.
  await mkdir(b)
  expect(await move()).toMatchObject({ err_infos: { left: { medias: ['b.txt'] } } })
  // All or nothing: the copy of `a.txt` is gone again and the publication is still where it was.
  expect([await medias(), (await teacher.get(book)).status]).toEqual([['a.txt'], 200])

  // what was removed from the project keeps nothing there, and no other one takes its place
  await rm(b, { recursive: true })
  expect(await move()).toEqual({ copy_folder_path: `${animals}/publications/book` })
  // The file that came along gives way to the one that was there and becomes `a-1.txt`.
  expect(await medias()).toEqual(['a-1.txt', 'a.txt'])
  const { $files } = (await teacher.get(`${animals}/publications/book`)).body
  // References follow the new names. The missing file is referred to as `_b.txt`, a name that no
  // file there has, so that a later `b.txt` in this project can't take its place.
  expect($files).toMatchObject([
    { source_medias: shows('_b.txt', 'a-1.txt') },
    { $content: text.replace('a.txt', 'a-1.txt').replace('b.txt', '_b.txt') },
  ])
  expect((await teacher.get(`${animals}/a-1.txt.meta.txt`)).body.$content).toBe(`a.txt of ${from}`)
  expect((await teacher.get(book)).body.err_infos.moved.moved_to).toBe(`${animals}/publications/book`)
  await server.stop()
})

test('a copied publication comes after its medias, or it would show others of their names', async () => {
  const { server, teacher, from } = await prepare()
  await teacher.post('spaces/new/projects/_create', { title: 'Animals', requested_slug: 'animals' })
  const animals = 'spaces/new/projects/animals'
  await teacher.post(`${from}/publications/_create`, { title: 'Book', requested_slug: 'book' })
  // 100 MB take long enough to copy that a publication appearing too early would be noticed.
  await teacher.upload(`${from}/_upload`, 'hens.mov', Buffer.alloc(100_000_000))
  const source_medias = [{ meta_filename_in_project: 'hens.mov.meta.txt' }]
  await teacher.post(`${from}/publications/book/_upload`, { source_medias })

  const where = { path_to_destination_type: `${animals}/publications`, with_medias: true }
  const copied = teacher.post(`${from}/publications/book/_copy`, where)
  const isThere = (name: string) => existsSync(path.join(server.content, animals, name))
  // Looks at the disk every millisecond, since the order in which the two appear is what counts
  // and the answer comes after both.
  while (!isThere('publications/book-copy')) await wait(1)
  expect(isThere('hens.mov')).toBe(true)
  expect((await copied).body).toEqual({ copy_folder_path: `${animals}/publications/book-copy` })
  await server.stop()
})

test('a media that moves to another project has there what was said of it meanwhile', async () => {
  const { server, teacher, from } = await prepare()
  await teacher.post('spaces/new/projects/_create', { title: 'Animals', requested_slug: 'animals' })
  const animals = 'spaces/new/projects/animals'
  const film = (await teacher.upload(`${from}/_upload`, 'hens.mov', Buffer.alloc(100_000_000))).body
    .uploaded_meta.$path
  const mia = await signUp(server.url, 'mia')
  await teacher.patch(animals, { $contributors: [mia.credentials.token_path] })
  const move = { path_to_destination_folder: animals, remove_source: true }
  // Mia may add to the destination but has no right at the source, and a move takes something away
  // from there.
  expect((await mia.post(`${film}/_copy`, move)).status).toBe(403)

  const moved = teacher.post(`${film}/_copy`, move)
  let said = ''
  // Changes the caption while the file is on its way. A change counts just when it was answered
  // with 200; one that finds the file already gone is not remembered.
  for (const caption of ['Hens', 'Six hens', 'Seven hens']) {
    await wait(20)
    if ((await teacher.patch(film, { caption })).status === 200) said = caption
  }
  const { meta_filename } = (await moved).body
  // Whatever was accepted last has to be at the new place. If none was accepted in time, both
  // sides are empty.
  expect((await teacher.get(`${animals}/${meta_filename}`)).body.caption ?? '').toBe(said)
  // The file is there once and has gone from the source, so no change has brought the old record
  // back.
  expect((await teacher.get(animals)).body.$files).toHaveLength(1)
  expect((await teacher.get(from)).body.$files).toEqual([])

  // an archive may have brought a date that is none
  const plan = (await teacher.upload(`${from}/_upload`, 'plan.txt', 'plan')).body.uploaded_meta.$path
  // Overwrites the record on disk, since the interface may not accept such a date. The move has to
  // succeed regardless.
  await writeFile(
    path.join(server.content, plan),
    '"$media_filename" = "plan.txt"\n"$date_modified" = "once"',
  )
  expect((await teacher.post(`${plan}/_copy`, move)).status).toBe(200)
  await server.stop()
})
