/*
 * Checks who may do what on a running server, and that a right which ends also stops the work
 * begun under it. The first tests send one request as each of the six visitors in who and compare
 * the names of those not refused. The later ones start something slow or send many requests at
 * once, take the right or the password away in the middle, and then look at what still got
 * through. slowly holds back the end of an upload for this, and listener hears of tasks that end
 * and rooms that close. Server and accounts are shared by all tests, so a new one needs slugs that
 * are not taken yet and has to set instance settings back.
 */
import { Readable } from 'node:stream'
import sharp from 'sharp'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { listener, login, signUp, visitor, type Visitor } from '../support/api.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
/**
 * The order in which beforeAll fills this is the order of the names that allowed returns, and the
 * expected strings depend on it.
 */
let who: Record<'stranger' | 'member' | 'contributor' | 'local' | 'above' | 'instance', Visitor>

const space = 'spaces/atelier'
const project = `${space}/projects/robots`

beforeAll(async () => {
  server = await startTestServer()
  const { url } = server
  const instance = await login(url)
  // The accounts are made at the same time, but Promise.all keeps the order of the names: mia
  // becomes the member, cleo the contributor, ben the local admin and ana the one above.
  const [member, contributor, local, above] = await Promise.all(
    ['mia', 'cleo', 'ben', 'ana'].map((name) => signUp(url, name)),
  )
  who = {
    stranger: visitor(url),
    member: member!,
    contributor: contributor!,
    local: local!,
    above: above!,
    instance,
  }
  const paths = (person: Visitor) => [person.credentials.token_path]
  await instance.post('spaces/_create', {
    title: 'Atelier',
    requested_slug: 'atelier',
    $status: 'public',
    $admins: paths(who.above),
  })
  // Ana is not named here. What she may do in the project comes from the space, where she is the
  // admin, while ben and cleo have rights in the project but none in the space.
  await instance.post(`${space}/projects/_create`, {
    title: 'Robots',
    requested_slug: 'robots',
    $status: 'private',
    $admins: paths(who.local),
    $contributors: paths(who.contributor),
  })
})
afterAll(() => server.stop())

/** Those whose request the server did not refuse for want of rights. */
async function allowed(ask: (person: Visitor) => Promise<{ status: number }>) {
  const names: string[] = []
  // One after another, so a request that changes something is finished before the next person
  // asks. Whatever is not 401 or 403 counts as allowed, even a 404 or a 500, so a mistyped path
  // would make everybody appear in the result.
  for (const [name, person] of Object.entries(who))
    if (![401, 403].includes((await ask(person)).status)) names.push(name)
  return names.join(' ')
}

/** A picture whose last bytes wait. */
function slowly({ url, credentials }: Visitor, path: string, picture: Buffer) {
  // The resolver gets the name finish, and the method of that name below calls it: a method
  // written in this short form does not hide the outer name inside its own body.
  const { promise, resolve: finish } = Promise.withResolvers<void>()
  const head = '--x\r\nContent-Disposition: form-data; name="file"; filename="a.png"\r\n\r\n'
  // Writes the multipart form by hand. The closing boundary comes only after the promise is
  // resolved, so the server has the whole picture but cannot yet know that the form is complete.
  async function* body() {
    yield Buffer.from(head)
    yield picture
    await promise
    yield Buffer.from('\r\n--x--\r\n')
  }
  // The request starts here, not when finish is called. fetch accepts a stream as body only with
  // duplex set to half.
  const answer = fetch(`${url}/_api2/${path}`, {
    method: 'PATCH',
    headers: {
      authorization: JSON.stringify(credentials),
      'content-type': 'multipart/form-data; boundary=x',
    },
    body: Readable.toWeb(Readable.from(body())) as never,
    duplex: 'half',
  } as RequestInit)
  // The request may fail long before finish is called, and a rejection nobody handles would fail
  // the run. The caller still gets the rejection, as answer itself is returned.
  answer.catch(() => {})
  return {
    finish() {
      finish()
      return answer
    },
  }
}

/**
 * Names in the order of who. A longer list is made by putting others in front, such as "member
 * contributor local above instance".
 */
const contributors = 'contributor local above instance'

describe('rights', () => {
  // Each row holds what is tried, the request and the names that may do it. The random titles keep
  // the creations apart, as the same request is sent by up to six people in one row.
  it.each<[string, (person: Visitor) => Promise<{ status: number }>, string]>([
    ['read a private project', (by) => by.get(project), contributors],
    ['list what is in it', (by) => by.get(`${project}/publications`), contributors],
    ['add a file', (by) => by.post(`${project}/_upload`, { requested_slug: 'note' }), contributors],
    [
      'create a folder in it',
      (by) => by.post(`${project}/publications/_create`, { title: `${Math.random()}` }),
      contributors,
    ],
    ['change it', (by) => by.patch(project, { description: 'x' }), 'local above instance'],
    ['read its history', (by) => by.get(`${project}/_history`), 'local above instance'],
    ['download it', (by) => by.get(`${project}.zip`), 'local above instance'],
    ['see its bin', (by) => by.get(`${project}/_bin`), 'local above instance'],
    ['see the bin of its type', (by) => by.get(`${space}/projects/_bin`), 'above instance'],
    [
      'create a project beside it',
      (by) => by.post(`${space}/projects/_create`, { title: `${Math.random()}` }),
      'above instance',
    ],
    ['create a space', (by) => by.post('spaces/_create', { title: `${Math.random()}` }), 'instance'],
    ['read the logs', (by) => by.get('_logs'), 'instance'],
    ['change the instance', (by) => by.patch('', { presentation_of_instance: 'x' }), 'instance'],
    [
      'create a chat',
      (by) => by.post('chats/_create', { title: `${Math.random()}` }),
      `member ${contributors}`,
    ],
    [
      'create an account',
      (by) => by.post('authors/_create', { name: `${Math.random()}` }),
      `stranger member ${contributors}`,
    ],
  ])('to %s', async (_what, ask, expected) => expect(await allowed(ask)).toBe(expected))

  // Everybody must see the present text, but only those who may write there may find the replaced
  // one in the answer.
  it('to what was taken back from a text are those of its writers, also where all may read it', async () => {
    const { body } = await who.local.post(`${project}/publications/_create`, {
      title: 'Letters',
      $status: 'public',
      $admins: 'parent_contributors',
    })
    // The project is private and the publication public, yet the same readers are expected for
    // both.
    for (const folder of [project, `${project}/publications/${body.new_folder_slug}`]) {
      await who.local.upload(`${folder}/_upload`, 'letter.txt', 'taken back')
      const letter = `${folder}/letter.txt.meta.txt`
      // From here on the words "taken back" belong to an earlier state of the text and are no
      // longer its content.
      await who.local.patch(letter, { $content: 'final words' })
      const readers: string[] = []
      for (const [name, person] of Object.entries(who)) {
        const { body } = await person.get(letter)
        expect(body.$content).toBe('final words')
        // Searches the whole answer, not one field, so the old words count wherever they turn up.
        if (JSON.stringify(body).includes('taken back')) readers.push(name)
      }
      expect(readers.join(' ')).toBe(contributors)
    }
  })

  it('to a publication of a project go with it when it says so', async () => {
    const { body } = await who.local.post(`${project}/publications/_create`, {
      title: 'Story',
      $admins: 'parent_contributors',
    })
    const publication = `${project}/publications/${body.new_folder_slug}`
    // Cleo may change this publication although the table above refuses her the same change to the
    // project: parent_contributors makes the contributors of the project admins here.
    expect(await allowed((by) => by.patch(publication, { description: 'x' }))).toBe(contributors)
  })

  it('to an account are nobody else’s, whomever its maker named', async () => {
    // Names mia as admin and everybody as contributor while signing up. Neither may have an
    // effect, so dora gets an account of her own that is not in who.
    await signUp(server.url, 'dora', { $admins: ['authors/mia'], $contributors: 'everyone' })
    // The last letter picks the request: the path ending in "_upload" is posted to, and
    // "authors/dora", ending in "a", gets the new password.
    const ways = ['authors/dora', 'authors/dora/_upload'].map((path) =>
      allowed((by) => (path.endsWith('d') ? by.post(path) : by.patch(path, { $password: 'x' }))),
    )
    expect(await Promise.all(ways)).toEqual(['instance', 'instance'])
  })

  it('to an account belong to it alone, however open accounts are for creation', async () => {
    const path = 'authors/cleo'
    await who.contributor.patch(path, { $status: 'private' })
    // Private or not, the account stays readable for everybody, the stranger included.
    expect(await allowed((by) => by.get(path))).toBe(`stranger member ${contributors}`)
    expect(await allowed((by) => by.patch(path, { presentation: 'x' }))).toBe('contributor instance')
    // Cleo may change her presentation but not the admins of her own account. That is left to the
    // instance admin.
    expect(await allowed((by) => by.patch(path, { $admins: [] }))).toBe('instance')
    expect(await allowed((by) => by.post(`${path}/_upload`, { requested_slug: 'x' }))).toBe(
      'contributor instance',
    )
  })

  it('to a chat need a login, also where everybody may write', async () => {
    const { body } = await who.above.post('chats/_create', {
      title: 'Open',
      $status: 'public',
      $contributors: 'everyone',
      $admins: [who.above.credentials.token_path],
    })
    const chat = `chats/${body.new_folder_slug}`
    // A public chat can be read without a login, but the upload that follows is refused to the
    // stranger even though everyone is named as contributor.
    expect(await allowed((by) => by.get(chat))).toBe(`stranger member ${contributors}`)
    expect(await allowed((by) => by.upload(`${chat}/_upload`, 'm.txt', 'hello'))).toBe(
      `member ${contributors}`,
    )

    // With the status private and no contributors left, ana remains as the named admin, besides
    // the instance admin. Ben and cleo lose access, since their project rights do not count here.
    await who.above.patch(chat, { $status: 'private', $contributors: [] })
    expect(await allowed((by) => by.get(chat))).toBe('above instance')
  })

  it('to what was removed belong to those who may open its bin, pictures included', async () => {
    const photo = await sharp({ create: { width: 60, height: 40, channels: 3, background: 'red' } })
      .png()
      .toBuffer()
    await who.local.upload(`${project}/_upload`, 'lena.png', Buffer.from(photo))
    await who.local.delete(`${project}/lena.png.meta.txt`)
    const { body } = await who.local.get(`${project}/_bin`)
    // Sends no credentials, so the address alone decides whether the picture is served.
    const open = async (address: string) => (await fetch(`${server.url}/${address}`)).status
    const thumb = `thumbs/${project}/_bin/${body.items[0].$thumbs[50]}`
    expect(await open(thumb)).toBe(200)

    // Takes everything from "bin_key=" to the end of the thumbnail address. The same key has to
    // open the full picture in that bin too.
    const key = thumb.slice(thumb.indexOf('bin_key='))
    expect(await open(`${project}/_bin/lena.png?${key}`)).toBe(200)
    // The first four lack the key, two of them with the bin spelled in capitals or in percent
    // codes. The last has a valid key but for the bin of another folder. The address is passed to
    // expect as well, so a failure tells which one it was.
    for (const address of [
      thumb.replace(/.bin_key=.*/, ''),
      `${project}/_bin/lena.png`,
      `/${project}/_BIN./lena.png`,
      `_api2%2F..%2F${project}/%5Fbin/lena.png`,
      `${space}/projects/_bin/other/lena.png?${key}`,
    ])
      expect(await open(address), address).toBe(403)
  })

  it('end where and when the work lands, whatever somebody has prepared', async () => {
    const dan = await signUp(server.url, 'dan')
    const person = dan.credentials.token_path!
    // Dan loses his place in "shared" during the test but keeps the one in "own", which is open to
    // everyone. What he takes from there stays readable for him, so a refusal must come from where
    // the result would land.
    const [shared, own] = [`${space}/projects/shared`, `${space}/projects/own`]
    for (const [title, $contributors] of [
      ['shared', [person]],
      ['own', 'everyone'],
    ])
      await who.above.post(`${space}/projects/_create`, { title, requested_slug: title, $contributors })
    const story = `${shared}/publications/story`
    // Dan is an admin of this publication, and nobody takes that away from him. Below it must no
    // longer help him once the project around it is closed to him.
    const mine = { title: 'Story', requested_slug: 'story', $admins: [person], $contributors: 'everyone' }
    expect((await dan.post(`${shared}/publications/_create`, mine)).status).toBe(200)
    await who.above.upload(`${shared}/_upload`, 'secret.txt', 'for the class alone')
    // large enough to be still at work when he is thrown out
    const photo = await sharp({ create: { width: 6000, height: 6000, channels: 3, background: 'red' } })
      .png()
      .toBuffer()
    // The source lies in "own", the result would land in "shared" or in the publication within it.
    const film = { recipe: 'optimize_media', base_media_path: `/${own}/photo.png` }
    await who.above.upload(`${own}/_upload`, 'photo.png', Buffer.from(photo))

    // the last bytes of the first come once he is thrown out, and the second is being made
    const late = slowly(dan, `${story}?cover`, Buffer.from(photo))
    const { task_id } = (await dan.post(`${story}/_export`, { ...film, export_to_parent_folder: true })).body
    // Both are under way now: the upload lacks its closing boundary and the export has been
    // accepted with a task id.
    await who.above.patch(shared, { $contributors: [] })
    const { heard, close } = await listener(server.url, [`task_${task_id}`])
    const end = () => heard.find(({ name }) => name === 'taskEnded')?.notice.event
    // Asks again and again until the task is reported as ended, for up to 20 seconds. If it ended
    // with anything but "failed", the check runs out of time.
    await expect.poll(end, { timeout: 20_000 }).toBe('failed')
    close()
    expect((await late.finish()).status).toBe(403)

    // New attempts after the right has ended: two exports, an import of the text in the project, a
    // change of the title and a copy. Either 403 or 500 will do, as long as nothing succeeds.
    for (const ask of [
      () => dan.post(`${story}/_export`, { ...film, export_to_parent_folder: true }),
      () => dan.post(`${story}/_export`, { recipe: 'webpage' }),
      () =>
        dan.post(`${story}/_upload`, {
          source_medias: [{ meta_filename_in_project: 'secret.txt.meta.txt' }],
        }),
      () => dan.patch(story, { title: 'Still here' }),
      () => dan.post(`${shared}/secret.txt.meta.txt/_copy`, { path_to_destination_folder: story }),
    ])
      expect([403, 500]).toContain((await ask()).status)
    // The answers alone do not prove that nothing was written, so both folders are looked at: the
    // project holds just the text ana put there, and the publication has its old title and no
    // files.
    const { $files } = (await who.above.get(shared)).body
    expect($files.map(({ $path }: { $path: string }) => $path)).toEqual([`${shared}/secret.txt.meta.txt`])
    expect((await who.above.get(story)).body).toMatchObject({ title: 'Story', $files: [] })
  })

  // Each row gives a slug, used for both the project and its owner, and a way to end the right of
  // that owner. The test is the same for all three.
  it.each<[string, (path: string, owner: Visitor) => Promise<unknown>]>([
    ['right', (path) => who.above.patch(path, { $admins: [] })],
    [
      'password',
      (_path, { credentials }) => who.instance.patch(credentials.token_path!, { $password: 'new' }),
    ],
    [
      'folder',
      // another one takes its path
      async (path) => {
        await who.above.delete(path)
        // The new folder has the same path but does not name the owner, so the right must not pass
        // over to it just because the path is equal.
        await who.above.post(`${space}/projects/_create`, { requested_slug: path.split('/').at(-1) })
      },
    ],
  ])('end for a download that waits for what is written later, with the %s', async (slug, end) => {
    const path = `${space}/projects/${slug}`
    const owner = await signUp(server.url, `owner-of-${slug}`)
    const $admins = [owner.credentials.token_path]
    await who.above.post(`${space}/projects/_create`, { requested_slug: slug, $admins })
    await who.above.upload(`${path}/_upload`, 'film.mp4', Buffer.alloc(30_000_000))
    const headers = { authorization: JSON.stringify(owner.credentials) }
    // fetch is done as soon as the headers are there. The body is first read after the right has
    // ended, so with 30 million bytes in the film much of it is still to come.
    const download = await fetch(`${server.url}/_api2/${path}.zip`, { headers })
    await end(path, owner)
    await expect(download.arrayBuffer()).rejects.toThrow()
  })

  it('end for what somebody wants to delete for good', async () => {
    const path = `${space}/projects/bin`
    const $admins = [who.member.credentials.token_path]
    await who.above.post(`${space}/projects/_create`, { requested_slug: 'bin', $admins })
    const metas = Array.from({ length: 100 }, (_, n) => `${n}.txt.meta.txt`)
    for (const name of metas) await who.above.upload(`${path}/_upload`, name.replace('.meta.txt', ''), 'ours')
    // Moves all hundred files to the bin in one request, because the deletions below are for files
    // that are already there.
    await who.above.post(`${path}/_removefiles`, { meta_filenames: metas })
    // All are sent without waiting. The first is then awaited to be sure that the work has begun
    // before the right is taken away.
    const deletions = metas.map((name) => who.member.delete(`${path}/_bin/${name}`))
    await deletions[0]
    await who.above.patch(path, { $admins: [] })
    // Just the last is looked at: how many get through before the right ends depends on the
    // timing, but a hundred should not all make it.
    expect((await Promise.all(deletions)).at(-1)!.status).toBe(403)
  })

  it('end for whoever hears of a folder, also when its new cover fails', async () => {
    const path = `${space}/projects/stage`
    await who.above.post(`${space}/projects/_create`, { requested_slug: 'stage', $status: 'public' })
    // Starts listening while the folder is public, without handing over any credentials.
    const window = await listener(server.url, [path])
    // There is no none.png in the folder, so the cover cannot be set and the request answers 500.
    // The status sent along must take effect all the same, which the closed room shows.
    const fields = { $status: 'private', path_to_meta: `${path}/none.png.meta.txt` }
    expect((await who.above.patch(`${path}?cover`, fields)).status).toBe(500)
    expect(await window.next(1)).toEqual([{ name: 'roomClosed', notice: { room: path } }])
    window.close()
  })

  it('to the words of others end for whoever looked after a topic and may still write there', async () => {
    const { token_path } = who.member.credentials
    // The member is the admin of the topic, and everyone may contribute. Without the admin right
    // the member can thus still write, but may no longer delete what the instance admin uploaded.
    const topic = { requested_slug: 'topic', $contributors: 'everyone', $admins: [token_path] }
    const path = `chats/${(await who.instance.post('chats/_create', topic)).body.new_folder_slug}`
    const metas = Array.from({ length: 150 }, (_, n) => `${n}.txt.meta.txt`)
    for (const name of metas)
      await who.instance.upload(`${path}/_upload`, name.replace('.meta.txt', ''), 'theirs')
    const left = async () => (await who.instance.get(path)).body.$files.length
    const deletions = metas.map((name) => who.member.delete(`${path}/${name}`))
    await deletions[0]
    await who.instance.patch(path, { $admins: [] })
    // Counted once the change of the admins has been answered. From then on one more file may
    // vanish, for a deletion that was already past its check, but not two.
    const then = await left()
    await Promise.all(deletions)
    expect(then - (await left())).toBeLessThanOrEqual(1)
  })

  it('end for what somebody wants to bring back from a bin', async () => {
    const path = 'spaces/left'
    const $admins = [who.member.credentials.token_path]
    await who.instance.post('spaces/_create', { requested_slug: 'left', $admins })
    // fewer would all be back before the right ends
    const slugs = Array.from({ length: 200 }, (_, n) => `p${n}`)
    for (const requested_slug of slugs)
      await who.instance.post(`${path}/projects/_create`, { title: requested_slug, requested_slug })
    // The bin is filled in two requests of a hundred folders each, then every folder is asked back
    // with a request of its own.
    for (const folder_slugs of [slugs.slice(0, 100), slugs.slice(100)])
      await who.instance.post(`${path}/projects/_removefolders`, { folder_slugs })
    const restored = slugs.map((slug) => who.member.post(`${path}/projects/_bin/${slug}/_restore`))
    // The first must succeed, otherwise the refusal of the last would prove nothing about a right
    // that ended in between.
    expect((await restored[0])!.status).toBe(200)
    await who.instance.patch(path, { $admins: [] })
    expect((await Promise.all(restored)).at(-1)!.status).toBe(403)
  })

  it('end for good, whatever keeps those waiting who end them', async () => {
    const finn = await signUp(server.url, 'finn')
    const $admins = [finn.credentials.token_path]
    // A space where finn stays the admin, as the place to which one of the ways below tries to
    // move the project.
    const own = { title: 'Finn', requested_slug: 'finn', $admins }
    await who.instance.post('spaces/_create', own)
    const elsewhere = 'spaces/finn/projects'

    // Five ways to regain or use the right: naming himself again, copying with himself as admin,
    // moving the project to his own space, deleting it, or deleting its text. Each has a project
    // of its own, so they can run side by side.
    await Promise.all(
      [
        (path: string) => finn.patch(path, { $admins }),
        (path: string) => finn.post(`${path}/_copy`, { remove_source: true, new_meta: { $admins } }),
        (path: string) =>
          finn.post(`${path}/_copy`, { remove_source: true, path_to_destination_type: elsewhere }),
        (path: string) => finn.delete(path),
        (path: string) => finn.delete(`${path}/text.txt.meta.txt`),
      ].map(async (comeBack, n) => {
        const path = `${space}/projects/left-${n}`
        await who.above.post(`${space}/projects/_create`, { requested_slug: `left-${n}`, $admins })
        await who.above.upload(`${path}/_upload`, 'text.txt', 'ours')

        // it is asked to store the text before its right ends, and doesn't answer
        const address = `${server.url.replace('http', 'ws')}/isSharedb?path_to_meta=${path}/text.txt.meta.txt`
        // The login travels as a WebSocket subprotocol, which may not contain characters such as
        // "/" or "=". Base64url without padding avoids them.
        const login = Buffer.from(JSON.stringify(finn.credentials)).toString('base64url')
        const window = new WebSocket(address, login)
        // Set up before the connection opens, so that a message sent early by the server is not
        // missed.
        const asked = new Promise((resolve) => window.addEventListener('message', resolve, { once: true }))
        await new Promise((resolve) => window.addEventListener('open', resolve))
        window.send(JSON.stringify({ a: 'hs', id: null }))
        await asked

        // Not awaited here, because the silent window can hold it up. After 300 ms finn sends his
        // own request, which therefore arrives behind it while the right is still about to end.
        const end = who.above.patch(path, { $admins: [] })
        await new Promise((done) => setTimeout(done, 300))
        const late = comeBack(path)
        expect((await end).status).toBe(200)
        // Passes the source of the function as message, so a failure shows which of the five ways
        // got through.
        expect((await late).status, `${comeBack}`).toBe(403)
        // The project must still be in its place, with no admins and with its text unchanged.
        expect((await who.above.get(path)).body).toMatchObject({
          $admins: [],
          $files: [{ $content: 'ours' }],
        })
        window.close()
      }),
    )
  })

  it('of a thief end with the password, also for what is half sent; who logs out still gets it', async () => {
    const gus = await signUp(server.url, 'gus')
    const account = gus.credentials.token_path!
    const picture = { create: { width: 60, height: 40, channels: 3, background: 'red' } } as const
    const photo = await sharp(picture).png().toBuffer()
    // Logs in anew, so each round has a session apart from that of gus, and gives the server 300
    // ms to take up the upload before something happens to the session.
    const begin = async () => {
      const other = await login(server.url, account, 'secret')
      const upload = slowly(other, `${account}?cover`, photo)
      await new Promise((done) => setTimeout(done, 300))
      return { other, upload }
    }
    const { other, upload } = await begin()
    await other.post(`${account}/_logout`, other.credentials)
    // Logging out does not undo what was asked for before: the upload is completed and succeeds.
    expect((await upload.finish()).status).toBe(200)

    const thief = await begin()
    await gus.patch(account, { $password: 'new' })
    // After a change of the password the connection itself is broken off, so finish rejects
    // instead of giving a status.
    await expect(thief.upload.finish()).rejects.toThrow()

    const other_thief = await login(server.url, account, 'new')
    // Five hundred changes to the same field are sent at once. Those still waiting when the
    // password changes must be dropped.
    const prepared = Array.from({ length: 500 }, (_, n) =>
      other_thief.patch(account, { presentation: `${n}` }),
    )
    await prepared[0]
    await who.instance.patch(account, { $password: 'newer' })
    // Written after the new password is set. Any prepared change that still got through later
    // would replace this text, and the check at the end would find a number.
    await who.instance.patch(account, { presentation: 'ours' })
    await Promise.all(prepared)
    expect((await who.instance.get(account)).body.presentation).toBe('ours')
  })

  it('of a thief end with the password, also for what goes on once they have hung up and logged out', async () => {
    const kim = await signUp(server.url, 'kim')
    const account = kim.credentials.token_path!
    const path = `${space}/projects/kim`
    await who.above.post(`${space}/projects/_create`, { requested_slug: 'kim', $admins: [account] })
    // Noise makes the picture hard to compress, so optimizing it takes longer than it would for a
    // plain red area.
    const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const
    const picture = { create: { width: 4000, height: 4000, channels: 3, background: 'red', noise } } as const
    await kim.upload(`${path}/_upload`, 'a.jpg', Buffer.from(await sharp(picture).jpeg().toBuffer()))

    const thief = await login(server.url, account, 'secret')
    const wish = { base_media_path: `${path}/a.jpg`, image_width: 4000 }
    // Nine tasks are started by the thief for the same picture. Their ids become the rooms in
    // which their end is announced.
    const tasks = Array.from({ length: 9 }, () => thief.post(`${path}/a.jpg.meta.txt/_optimize`, wish))
    const rooms = (await Promise.all(tasks)).map(({ body }) => `task_${body.task_id}`)
    const hanging_up = new AbortController()
    // Each change carries a signal so that it can be hung up on, and the empty catch swallows the
    // error that abort causes in those still open.
    const changes = Array.from({ length: 300 }, (_, n) =>
      fetch(`${server.url}/_api2/${path}`, {
        method: 'PATCH',
        headers: { authorization: JSON.stringify(thief.credentials), 'content-type': 'application/json' },
        body: JSON.stringify({ description: `${n}` }),
        signal: hanging_up.signal,
      }).catch(() => {}),
    )
    // Thirty are let through first, so that the server is in the middle of the others when the
    // connection ends. Logout, new password and the final text follow in this order.
    await Promise.all(changes.slice(0, 30))
    hanging_up.abort()
    await thief.post(`${account}/_logout`, thief.credentials)
    await kim.patch(account, { $password: 'new' })
    await who.above.patch(path, { description: 'ours' })

    const window = await listener(server.url, rooms)
    // Waits for the end of all nine tasks, whether they failed or not. Looking at the folder
    // earlier would miss files written late.
    const hasEnded = () => window.heard.filter(({ name }) => name === 'taskEnded').length === rooms.length
    await expect.poll(hasEnded, { timeout: 30_000 }).toBe(true)
    window.close()
    const { body } = await who.above.get(path)
    expect(body.description).toBe('ours')
    // Had all nine tasks added a file, there would be at least nine. Fewer means that some were
    // stopped.
    expect(body.$files.length).toBeLessThan(rooms.length)
  })

  it('of a thief end with the password, whatever next one they were about to set', async () => {
    const account = (await signUp(server.url, 'lea')).credentials.token_path!
    const thief = await login(server.url, account, 'secret')
    // Twenty requests that each set a password of the thief. One of them going through after the
    // change by the instance admin would lock the owner out.
    const prepared = Array.from({ length: 20 }, () => thief.patch(account, { $password: 'theirs' }))
    await prepared[0]
    await who.instance.patch(account, { $password: 'ours' })
    await Promise.all(prepared)
    // The actual check: the password set by the instance admin has to be the one that still opens
    // the account.
    await login(server.url, account, 'ours')
  })

  it('can be kept for those who signed up', async () => {
    await who.instance.post('spaces/_create', { title: 'Wall', requested_slug: 'wall', $admins: 'everyone' })
    const write = (by: Visitor) => by.patch('spaces/wall', { description: 'x' })
    expect((await write(who.stranger)).status).toBe(200)
    await who.instance.patch('', { require_signup_to_contribute: true })
    // The elements are awaited in turn, the stranger first. The space is open to everyone, so the
    // 403 is due to the new setting alone, and the member is not affected by it.
    expect([await write(who.stranger), await write(who.member)].map(({ status }) => status)).toEqual([
      403, 200,
    ])
    // Creating an account has to stay possible without a login, or nobody could meet the new
    // condition.
    expect((await who.stranger.post('authors/_create', { name: 'late' })).status).toBe(200)
    // The setting holds for the whole instance, so it is put back for the test that follows, in
    // which a visitor without an account writes.
    await who.instance.patch('', { require_signup_to_contribute: false })
  })

  it('of a visitor end with the password of the place, whatever they have prepared', async () => {
    const path = 'spaces/door'
    await who.instance.post('spaces/_create', { requested_slug: 'door', $admins: 'everyone' })
    await who.instance.patch('', { general_password: 'old' })
    // Once a general password is set, the instance admin has to send it along as well. This joins
    // it to the login, once with the old and once with the new one.
    const knowing = (general_password: string) =>
      visitor(server.url, { ...who.instance.credentials, general_password })
    // Has no account, just the password of the place, so this is the one thing that can end the
    // rights of this visitor.
    const stranger = visitor(server.url, { general_password: 'old' })
    await stranger.upload(`${path}/_upload`, 'film.mp4', Buffer.alloc(30_000_000))
    const headers = { authorization: JSON.stringify(stranger.credentials) }
    const download = await fetch(`${server.url}/_api2/${path}.zip`, { headers })
    const prepared = Array.from({ length: 300 }, (_, n) => stranger.patch(path, { description: `${n}` }))
    await prepared[0]
    // Sent with the old password, which is still in force when the request arrives. The next one
    // already needs the new one.
    await knowing('old').patch('', { general_password: 'new' })
    await knowing('new').patch(path, { description: 'ours' })
    await Promise.all(prepared)
    // If one of the 300 prepared changes had been written after the new password, its number would
    // stand here instead.
    expect((await knowing('new').get(path)).body.description).toBe('ours')
    // Turns the outcome into a word: "whole" if all bytes arrive, "broken off" if the download is
    // cut short, as it must be.
    const received = download.arrayBuffer().then(() => 'whole')
    expect(await received.catch(() => 'broken off')).toBe('broken off')
    await knowing('new').patch('', { general_password: '' })
  })
})
