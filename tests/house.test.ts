/*
 * Starts real server processes and checks what they answer over HTTP and TLS, what they write to
 * their journal and how they end. The tests inside `describe` share one server and its content
 * folder, so the files that one test puts there are still there for the next. The tests after them
 * need settings, a crash or a restart of their own, so each starts what it needs and clears up in
 * `finally`. `ask` sends the requests whose exact path or TLS options matter, and `readJournal`
 * reads what a server left on disk once it has ended.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import http from 'node:http'
import https from 'node:https'
import { createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { connect } from 'node:tls'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { login, visitor } from './support/api.ts'
import { openBrowser } from './support/browser.ts'
import { startTestServer, type TestServer } from './support/server.ts'

/** Sends the path as it is written, which `fetch` would tidy up first. */
async function ask(url: string, address: string, options: http.RequestOptions = {}) {
  // Both modules offer the same `request`, so the scheme alone decides. The `path` in the options
  // wins over the one in the URL, which is how an address such as `/tokens.json/.` goes out
  // unchanged.
  const { request } = url.startsWith('https') ? https : http
  const sent = request(url, {
    path: address,
    rejectUnauthorized: false,
    ...options,
  } as https.RequestOptions).end()
  // `once` rejects when the request emits `error` before a response, so a refused handshake
  // reaches the caller as a rejected promise.
  const [response] = (await once(sent, 'response')) as [http.IncomingMessage]
  const body = Buffer.concat(await response.toArray()).toString()
  return { status: response.statusCode, headers: response.headers, body }
}

/** The files of the journal and the records of the newest. */
function readJournal({ content }: TestServer) {
  // The names begin with the date, year first, so the order of the text is the order of time and
  // the last name is the newest.
  const files = readdirSync(path.join(content, 'journal')).toSorted()
  // The line break at the end has to go, or the last piece would be empty and `JSON.parse` would
  // throw on it.
  const lines = readFileSync(path.join(content, 'journal', files.at(-1)!), 'utf8')
    .trimEnd()
    .split('\n')
  return { files, records: lines.map((line) => JSON.parse(line)) }
}

/**
 * This is valid JSON of 300,002 characters with its quotes, so only its length can be the reason
 * for a refusal.
 */
const long_text = JSON.stringify('x'.repeat(300_000))
/**
 * Matches only names with both a start and an end, such as
 * `2024-01-01_10-00-00_until_2024-01-01_10-01-30.jsonl`. A journal without the `until` part counts
 * as not closed.
 */
const closed_name = /^\d{4}(-\d\d){2}_\d\d(-\d\d){2}_until_\d{4}(-\d\d){2}_\d\d(-\d\d){2}\.jsonl$/

describe('a running server', () => {
  let server: TestServer
  beforeAll(async () => {
    server = await startTestServer()
  })
  afterAll(() => server.stop())

  test('shows the first page without complaints', async () => {
    const browser = await openBrowser()
    try {
      const page = await browser.newPage()
      // The listener has to be there before `goto`, or errors thrown while the page loads would be
      // missed. The wait for the button then makes sure that the client has drawn something before
      // the list is compared.
      const complaints: string[] = []
      page.on('pageerror', (error) => complaints.push(String(error)))
      await page.goto(server.url)
      await page.getByRole('button', { name: 'Login' }).waitFor()
      expect(complaints).toEqual([])
    } finally {
      await browser.close()
    }
  })

  test('serves files, never folders, hidden files or its own', async () => {
    // The `index.html` must not take the place of the client's own page: `/` is still expected to
    // name `build.js`.
    const files = { 'index.html': '<p>mine', '.hidden/a.txt': 'x', '.env': 'x', 'sounds/a.txt': 'a sound' }
    for (const [file, text] of Object.entries(files)) {
      await mkdir(path.dirname(path.join(server.content, file)), { recursive: true })
      await writeFile(path.join(server.content, file), text)
    }
    expect((await ask(server.url, '/sounds/a.txt')).body).toBe('a sound')
    expect((await ask(server.url, '/')).body).toContain('_client/build.js')
    // The answer to an address that doesn't exist is the measure for the refusals below: a folder
    // or a hidden file must give the very same page, so that nothing tells them apart.
    // `/spaces/50%` ends in an incomplete escape, on which `decodeURIComponent` would throw.
    const { body: page } = await ask(server.url, '/nothing')
    expect(page).toContain('_client/build.js')
    for (const address of ['/sounds', '/sounds/', '/.env', '/.hidden/a.txt', '/spaces/50%']) {
      expect((await ask(server.url, address)).body, address).toBe(page)
    }
    // These are told apart from unknown addresses by a plain 403, also when the path is written
    // with a trailing dot or a doubled slash. The address is passed to `expect` so that a failure
    // names it.
    for (const address of ['/tokens.json/.', '//journal/x.jsonl', '/authors/admin/meta.txt', '/journal']) {
      const { status, body } = await ask(server.url, address)
      expect([status, body], address).toEqual([403, 'Access not allowed.'])
    }
  })

  test('keeps uploaded pages apart from the site', async () => {
    // Files without the header get `undefined` here, which `toEqual` treats like a missing key.
    // The comparison below therefore also proves that `a.png`, `a.pdf` and `a` have no policy,
    // while `a.SVG` shows that capitals make no difference.
    const policies: Record<string, string | undefined> = {}
    for (const name of ['a.html', 'a.SVG', 'a.xml', 'a.png', 'a.pdf', 'a']) {
      await writeFile(path.join(server.content, name), 'x')
      policies[name] = (await ask(server.url, `/${name}`)).headers['content-security-policy'] as string
    }
    const apart = 'sandbox allow-scripts'
    expect(policies).toEqual({ 'a.html': apart, 'a.SVG': apart, 'a.xml': apart })
  })

  test('lets browsers keep the hashed files of the client, but ask for its entry', async () => {
    const entry = await ask(server.url, '/_client/build.js')
    expect(entry.headers['cache-control']).toBe('no-cache')
    // The name of a hashed file changes with each build, so it is read from the text of the entry.
    // The entry keeps its name and must be asked for again, while a hashed file may stay for
    // 31,536,000 seconds, which are 365 days.
    const hashed = /assets\/[^"'`]+\.js/.exec(entry.body)![0]
    const { headers } = await ask(server.url, `/_client/${hashed}`)
    expect(headers['cache-control']).toBe('public, max-age=31536000, immutable')
  })

  test.each(['gzip', 'gzip, br'])(
    'sends copies of the client that are packed already (%s)',
    async (readable) => {
      const { body: page } = await ask(server.url, '/')
      const hashed = [/assets\/main-[^"]+\.js/, /assets\/main-[^"]+\.css/].map((file) => file.exec(page)![0])
      for (const file of ['build.js', 'fonts/default_fonts.css', ...hashed]) {
        // Both requests carry the same range, and `fetch` unpacks a body by itself, so the two
        // texts can be compared directly. A packed stream cut off at byte 15,000 could not be
        // unpacked.
        const [whole, smaller] = await Promise.all(
          ['identity', readable].map((encoding) =>
            fetch(`${server.url}/_client/${file}`, {
              headers: { 'accept-encoding': encoding, range: 'bytes=15000-' },
            }),
          ),
        )
        // The last encoding in the list is the one expected: `gzip, br` gives `br`, and `gzip`
        // alone gives `gzip`.
        expect(smaller!.headers.get('content-encoding')).toBe(readable.split(' ').at(-1))
        // it would be unknown if thousands could have it packed anew
        expect(Number(smaller!.headers.get('content-length'))).toBeGreaterThan(1000)
        // `vary` has to be on the unpacked answer too, or a cache in between could hand one form
        // to a browser that asked for the other.
        for (const header of ['content-type', 'cache-control', 'vary'])
          expect(smaller!.headers.get(header)).toBe(whole!.headers.get(header))
        expect(await smaller!.text()).toBe(await whole!.text())
      }
    },
  )

  // `test.for` hands over each row as one array, which is why the test takes it apart itself. The
  // first item fills the `%s` of the title.
  test.for([
    ['broken JSON', 'authors/_create', '{', 400, 'unknown_error'],
    ['a long text where nobody writes', 'authors/_create', long_text, 413, 'record_too_long'],
    ['a long record that could wait for a move', 'spaces/s/_upload', long_text, 413, 'record_too_long'],
  ] as const)('refuses %s with a code and nothing else', async ([_name, address, body, status, code]) => {
    const headers = { 'content-type': 'application/json' }
    const answer = await fetch(`${server.url}/_api2/${address}`, { method: 'POST', headers, body })
    expect(answer.status).toBe(status)
    // The whole body is compared, so a message or a stack beside the code would fail the test.
    expect(await answer.json()).toEqual({ code })
  })

  test('lists its journal for administrators', async () => {
    const folder = path.join(server.content, 'journal')
    await writeFile(path.join(folder, '2024-01-01_10-00-00_until_2024-01-01_10-01-30.jsonl'), 'x')
    await writeFile(path.join(folder, 'notes.jsonl'), 'x')
    const admin = await login(server.url)
    const { logs } = (await admin.get('_logs')).body
    // Months count from 0, and the date is made in local time, so the times in file names are
    // expected to be local as well. From 10:00:00 to 10:01:30 are 90 seconds, or 90,000 ms.
    const startDate = new Date(2024, 0, 1, 10).getTime()
    // The third one is the journal that the running server is still writing, which has a start but
    // no end yet.
    expect(logs).toHaveLength(3)
    expect(logs).toContainEqual(
      expect.objectContaining({ startDate, endDate: startDate + 90_000, duration: 90 }),
    )
    expect(logs).toContainEqual(
      expect.objectContaining({ filename: 'notes.jsonl', startDate: null, endDate: null, filesize: 1 }),
    )
    expect(logs).toContainEqual(expect.objectContaining({ startDate: expect.any(Number), endDate: null }))

    // The escaped slash keeps `../x.jsonl` together as one name on its way to the server. A path
    // out of the folder gives 403, a wrong ending 400, also in capitals, and a proper name without
    // a file 404.
    const statuses: Record<string, number> = {}
    for (const name of ['notes.jsonl', '..%2Fx.jsonl', 'notes.txt', 'notes.JSONL', 'none.jsonl']) {
      statuses[name] = (await admin.get(`_logs/${name}`)).status
    }
    expect(statuses).toEqual({
      'notes.jsonl': 200,
      '..%2Fx.jsonl': 403,
      'notes.txt': 400,
      'notes.JSONL': 400,
      'none.jsonl': 404,
    })
    expect((await visitor(server.url).get('_logs/notes.jsonl')).status).toBe(403)
  })
})

test('requests beyond the limit wait a little, and only those of the API', async () => {
  const server = await startTestServer({ settings: { slow_down_after: 3 } })
  const time = async (address: string) => {
    const began = performance.now()
    await ask(server.url, address)
    return performance.now() - began
  }
  try {
    // These three use up the limit one after another, so the next request is the first that has to
    // wait.
    for (let count = 0; count < 3; count++) await time('/_api2/_authCheck')
    expect(await time('/_api2/_authCheck')).toBeGreaterThanOrEqual(95)
    // The limit is already passed here. One quick answer of three is enough to show that nothing
    // holds them back on purpose, even if a busy machine delays the others.
    const others = [await time('/robots.txt'), await time('/robots.txt'), await time('/robots.txt')]
    expect(Math.min(...others)).toBeLessThan(95)
  } finally {
    await server.stop()
  }
})

test('a stop closes the journal and removes the work folder; the next start finds everything again', async () => {
  const first = await startTestServer()
  // `keep` leaves the folder in place, since the journal is read below and the second server
  // starts on the same content.
  expect(await first.stop({ keep: true })).toBe(0)
  const { files, records } = readJournal(first)
  expect(files).toEqual([expect.stringMatching(closed_name)])
  expect(records[0]).toEqual({ ts: expect.any(String), message: 'TRESK LOG STARTED' })
  expect(records[1]).toMatchObject({ message: expect.stringContaining('Starting tresk'), from: 'main2' })
  // The message about the start stands second in the file, yet its time must not be later than
  // that of the opening line.
  expect(records[1].ts <= records[0].ts).toBe(true)
  expect(records.at(-1)).toMatchObject({
    message: 'TRESK CLEAN SHUTDOWN',
    event: 'shutdown',
    from: 'journal',
  })
  expect(readdirSync(path.join(first.folder, 'cache/tresk_cache'))).toEqual([])

  // The password in the settings differs now, but `login` still uses the first one. It succeeds
  // only if the account comes from the kept content and isn't made anew from the settings.
  const second = await startTestServer({
    folder: first.folder,
    settings: { default_admin_password: 'another' },
  })
  try {
    await login(second.url)
    expect(second.log()).toContain('content folder is valid')
  } finally {
    await second.stop()
  }
})

test('HTTPS is served with a certificate of its own, and plain requests are sent there', async () => {
  const port = await freePort()
  const server = await startTestServer({ settings: { protocol: 'https', redirect_port: port } })
  try {
    expect(server.url).toMatch(/^https:/)
    expect((await ask(server.url, '/robots.txt')).status).toBe(200)
    // The redirect has to repeat the host as the client named it, with its port, and the path with
    // its query. It also closes the line, although the request asks to keep it.
    const { status, headers } = await ask(`http://localhost:${port}`, '/a?b=1', {
      headers: { host: 'school:81', connection: 'keep-alive' },
    })
    expect([status, headers.location, headers.connection]).toEqual([301, 'https://school:81/a?b=1', 'close'])
    // a stranger could have hundreds of such keys made, and keep everybody waiting for seconds
    await expect(ask(server.url, '/robots.txt', { ecdhCurve: 'P-384' } as object)).rejects.toThrow(
      'handshake',
    )
    // and over a line of this version, millions of new keys
    await expect(ask(server.url, '/robots.txt', { minVersion: 'TLSv1.3' } as object)).rejects.toThrow(
      'protocol version',
    )
    // nor does an open line greet anew, each time for the price of a new one
    const line = connect({ port: Number(new URL(server.url).port), rejectUnauthorized: false })
    await once(line, 'secureConnect')
    // If the server agreed, the callback would end the line without an error, `once` would resolve
    // and the test would fail. A refusal emits `error` before `close`, which makes `once` reject.
    line.renegotiate({}, () => line.destroy())
    await expect(once(line, 'close')).rejects.toThrow('no renegotiation')
  } finally {
    await server.stop()
  }
})

test('a taken port gives way to the next one; when something cannot start, the journal says why', async () => {
  const taken = createServer().listen(0)
  await once(taken, 'listening')
  const { port } = taken.address() as AddressInfo
  try {
    const server = await startTestServer({ settings: { desired_port: port } })
    expect(Number(new URL(server.url).port)).toBeGreaterThan(port)
    await server.stop({ keep: true })

    const settings = { protocol: 'https', redirect_port: port }
    // Unlike `desired_port`, a taken `redirect_port` doesn't give way to another: the start fails.
    // The kept folder then holds two journals, and the newest must lack its end.
    await expect(startTestServer({ folder: server.folder, settings })).rejects.toThrow('EADDRINUSE')
    const { files, records } = readJournal(server)
    expect(files.at(-1)).not.toMatch(closed_name)
    expect(records.at(-1)).toMatchObject({
      event: 'crash',
      details: { error: expect.stringContaining('EADDRINUSE'), stack: expect.any(String) },
    })
  } finally {
    taken.close()
  }
})

test('a server that crashes starts again; one that never listened does not', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  const settings = path.join(folder, 'settings.json')
  const own = { protocol: 'http', desired_port: 0, contentPath: path.join(folder, 'content') }
  await writeFile(settings, JSON.stringify(own))
  const begin = (file: string) => {
    // A module given by `-e` resolves its imports from the working directory, so the tests have to
    // run from the root of the project.
    const script = `import { serve } from './scripts/serve.js'; serve('server', ['--settings=${file}'])`
    const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
      env: { ...process.env, XDG_CACHE_HOME: path.join(folder, 'cache') },
    })
    let log = ''
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (piece) => (log += piece))
    // `once` is called right away, so that an exit before the caller awaits it isn't missed.
    return { child, log: () => log, ended: once(child, 'exit') }
  }
  try {
    expect(await begin(`${settings}.missing`).ended).toEqual([1, null])

    const { child, log, ended } = begin(settings)
    // Without a match this is `undefined`, not 0, and the poll simply goes on until the count is
    // right.
    const starts = () => log().match(/tresk is ready/g)?.length
    await expect.poll(starts, { timeout: 60_000 }).toBe(1)
    // The server is a child of the process started here. Killing the child is the crash; the
    // parent has to live on to start it again.
    const { stdout } = spawnSync('pgrep', ['-P', `${child.pid}`], { encoding: 'utf8' })
    process.kill(Number(stdout), 'SIGKILL')
    await expect.poll(starts, { timeout: 60_000 }).toBe(2)
    expect(log()).toContain('The server crashed (SIGKILL) and starts again in 1 s.')
    // This asks the parent to end, and it must do so in order: with code 0, and not by the signal
    // itself.
    child.kill()
    expect(await ended).toEqual([0, null])
  } finally {
    await rm(folder, { recursive: true })
  }
})

test('settings that cannot be read stop the start, before it touches the everyday content', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  const start = (name: string) => {
    // The home folder is moved to the test's own, so that anything a start created there would
    // show in the listing at the end. A start that hangs is ended after 20 seconds and has `null`
    // as its status.
    const { status, stderr } = spawnSync(
      process.execPath,
      ['server/index.ts', `--settings=${path.join(folder, name)}`],
      { encoding: 'utf8', timeout: 20_000, env: { ...process.env, HOME: folder } },
    )
    return { status, stderr }
  }
  try {
    await writeFile(path.join(folder, 'comma.json'), '{ "desired_port": 0, }')
    expect(start('comma.json')).toEqual({ status: 1, stderr: expect.stringContaining('invalid JSON syntax') })
    expect(start('missing.json')).toEqual({ status: 1, stderr: expect.stringContaining('does not exist') })
    await writeFile(path.join(folder, 'domain.json'), '{ "bonjour_domain": true }')
    expect(start('domain.json')).toEqual({
      status: 1,
      stderr: expect.stringContaining('domain.json, "bonjour_domain" must be'),
    })
    expect(readdirSync(folder)).toEqual(['comma.json', 'domain.json'])
  } finally {
    await rm(folder, { recursive: true })
  }
})

async function freePort() {
  const server = createServer().listen(0)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  // The port has to be free again before its number is handed out, because the server under test
  // will listen on it itself.
  await once(server, 'close')
  return port
}
