/*
 * Runs the program as real processes and judges it from outside, by its exit status, what it
 * prints and the files it leaves. The first tests take a running test server and start a further
 * process on the same folder and settings; the last one starts the desktop half alone, on a folder
 * of its own. Each test works in its own folder and has to remove it or let the server's stop see
 * to it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync } from 'node:fs'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { login } from './support/api.ts'
import { startTestServer, type TestServer } from './support/server.ts'

const program = path.resolve(import.meta.dirname, '..')

/**
 * Cache and configuration are led into the test's folder, so a run doesn't touch those of whoever
 * starts the tests. Later entries win, so `env` can override both these folders and the inherited
 * variables.
 */
function start(folder: string, half: string, { env = {}, flags = [] as string[] } = {}) {
  const words = [`${half}/index.ts`, `--settings=${path.join(folder, 'settings.json')}`, ...flags]
  const folders = { XDG_CACHE_HOME: path.join(folder, 'cache'), XDG_CONFIG_HOME: path.join(folder, 'config') }
  return spawn(process.execPath, words, { cwd: program, env: { ...process.env, ...folders, ...env } })
}

/** Starts one half of the program on the content and the settings of a running server, and waits for its end. */
async function startBeside(
  { folder }: TestServer,
  half: 'server' | 'desktop',
  options: Parameters<typeof start>[2],
) {
  const child = start(folder, half, options)
  let said = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (piece) => (said += piece))
  // `close` comes after both streams have ended, unlike `exit`, so `said` is complete here.
  const [status] = await once(child, 'close')
  return { status, said }
}

test('the program opens a window of its own, and starts again when an administrator asks', async () => {
  const server = await startTestServer({ half: 'desktop', flags: ['--headless'] })
  const admin = await login(server.url)
  const windows = async () => (await admin.get('_users')).body as { meta: { user_agent?: string } }[]
  // The window is a process of its own and connects some time after the server is ready. It is
  // recognized by its user agent among the connected users.
  while (!(await windows()).some(({ meta }) => meta.user_agent?.includes('tresk-desktop'))) await wait(100)

  // A second start on the same folder must end by itself with status 0 and point to the server
  // that is already running.
  const second = await startBeside(server, 'server', {})
  expect([second.status, second.said]).toEqual([0, expect.stringContaining(`Open   ${server.url}`)])
  const third = await startBeside(server, 'desktop', { flags: ['--headless'] })
  expect([third.status, third.said]).toEqual([0, expect.not.stringContaining('rror')])

  // Listening starts before the request, so the message that asks for a new start can't be missed.
  const messages: unknown[] = []
  server.child.on('message', (message) => messages.push(message))
  await admin.post('_restartApp')
  // The folder is kept because the next lines look into it. It is removed by hand at the end.
  expect(await server.stop({ keep: true })).toBe(0)
  expect(messages).toContainEqual({ again: true })
  expect(existsSync(path.join(server.content, '.running.json'))).toBe(false)
  // There must be exactly one journal entry, so the two further starts above have left none of
  // their own.
  const [run, ...others] = readdirSync(path.join(server.content, 'journal'))
  expect([run, others]).toEqual([expect.stringContaining('_until_'), []])
  await rm(server.folder, { recursive: true })
})

test('without a screen it says what to do and touches nothing', async () => {
  const server = await startTestServer()
  const env = { DISPLAY: '', WAYLAND_DISPLAY: '', XDG_CONFIG_HOME: path.join(server.folder, 'config') }
  const { status, said } = await startBeside(server, 'desktop', { env })
  // The dot matches no line break, so the whole output has to be a single line.
  expect([status, said]).toEqual([1, expect.stringMatching(/^To open tresk in a window.+npm start.+\n$/)])
  expect(existsSync(env.XDG_CONFIG_HOME)).toBe(false)
  await server.stop()
})

test('whoever closes the window while it shows the first password ends the program', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  const settings = { protocol: 'http', desired_port: 0, contentPath: path.join(folder, 'content') }
  await writeFile(path.join(folder, 'settings.json'), JSON.stringify(settings))
  const child = start(folder, 'desktop', { flags: ['--headless'] })
  const ended = once(child, 'exit')
  await new Promise<void>((resolve) =>
    child.stdout.on('data', (piece) => String(piece).includes('Go to http') && resolve()),
  )
  // Linux lists the process's children here, separated by spaces. Ending them closes the window
  // but leaves the program itself alone, so it has to end on its own: status 0 and no signal.
  const children = await readFile(`/proc/${child.pid}/task/${child.pid}/children`, 'utf8')
  for (const pid of children.trim().split(' ')) process.kill(Number(pid))
  expect(await ended).toEqual([0, null])
  await rm(folder, { recursive: true })
})
