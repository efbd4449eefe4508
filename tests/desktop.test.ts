import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { login } from './support/api.ts'
import { startTestServer, type TestServer } from './support/server.ts'

const program = path.resolve(import.meta.dirname, '..')

/** Starts one half of the program on the content and the settings of a running server, and waits for its end. */
async function startBeside({ folder }: TestServer, half: 'server' | 'desktop', env: NodeJS.ProcessEnv = {}) {
  const child = spawn(
    process.execPath,
    [`${half}/index.ts`, `--settings=${path.join(folder, 'settings.json')}`],
    { cwd: program, env: { ...process.env, XDG_CACHE_HOME: path.join(folder, 'cache'), ...env } },
  )
  let said = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (piece) => (said += piece))
  const [status] = await once(child, 'close')
  return { status, said }
}

test('the program opens a window of its own, and starts again when an administrator asks', async () => {
  const server = await startTestServer({ half: 'desktop', flags: ['--headless'] })
  const admin = await login(server.url)
  const windows = async () => (await admin.get('_users')).body as { meta: { user_agent?: string } }[]
  while (!(await windows()).some(({ meta }) => meta.user_agent?.includes('tresk-desktop'))) await wait(100)

  const second = await startBeside(server, 'server')
  expect([second.status, second.said]).toEqual([0, expect.stringContaining(`Open   ${server.url}`)])

  const messages: unknown[] = []
  server.child.on('message', (message) => messages.push(message))
  await admin.post('_restartApp')
  expect(await server.stop({ keep: true })).toBe(0)
  expect(messages).toContainEqual({ again: true })
  expect(existsSync(path.join(server.content, '.running.json'))).toBe(false)
  const [run, ...others] = readdirSync(path.join(server.content, 'journal'))
  expect([run, others]).toEqual([expect.stringContaining('_until_'), []])
  await rm(server.folder, { recursive: true })
})

test('without a screen it says what to do and touches nothing', async () => {
  const server = await startTestServer()
  const env = { DISPLAY: '', WAYLAND_DISPLAY: '', XDG_CONFIG_HOME: path.join(server.folder, 'config') }
  const { status, said } = await startBeside(server, 'desktop', env)
  expect([status, said]).toEqual([1, expect.stringMatching(/^To open tresk in a window.+npm start.+\n$/)])
  expect(existsSync(env.XDG_CONFIG_HOME)).toBe(false)
  await server.stop()
})
