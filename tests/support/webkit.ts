/*
 * Drives a real WebKitGTK browser through the WebDriver protocol, with plain HTTP requests. The
 * virtual screen must run first, since the driver gets its number through `DISPLAY`, and a session
 * can begin only once the driver listens. Everything a caller then does goes through that one
 * session, until closing ends it and both processes.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, globSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { findPort } from '../../server/web/find-port.ts'
import type { Visitor } from './api.ts'

/**
 * Undefined when nothing matches; of several matches the first is taken.
 */
const [binary] = globSync('/usr/lib/*/webkit2gtk-4.*/MiniBrowser')
const driver = '/usr/bin/WebKitWebDriver'
const screen = '/usr/bin/Xvfb'

/** Whether Debian's packages `webkit2gtk-driver` and `xvfb` are there. */
export const has_webkit = binary !== undefined && [driver, screen].every((file) => existsSync(file))

/** Opens a window of the engine that Safari and all browsers on iPads have, on a screen that nobody sees. */
export async function openWebKit() {
  const children: ChildProcess[] = []
  const close = () => children.forEach((child) => child.kill())
  const show = spawn(screen, ['-displayfd', '1', '-screen', '0', '1280x1024x24'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  children.push(show)
  // With `-displayfd 1` the screen picks a free number itself and writes it to its output once it
  // is ready, so `99` and a line break become `:99` below.
  const [display] = await once(show.stdout, 'data')
  const port = await findPort(0)
  const env = { ...process.env, DISPLAY: `:${String(display).trim()}`, WEBKIT_DISABLE_COMPOSITING_MODE: '1' }
  children.push(spawn(driver, [`--port=${port}`], { env, stdio: 'ignore' }))

  async function ask(method: 'GET' | 'POST' | 'DELETE', path: string, body?: object) {
    const answer = await fetch(`http://127.0.0.1:${port}/session${path}`, {
      method,
      ...(body && { body: JSON.stringify(body) }),
    })
    // eslint-disable-next-line @typescript-eslint/no-explicit-any -- each request knows its answer
    const { value } = (await answer.json()) as { value: any }
    // WebDriver wraps failures in `value` too, with a code and a message.
    if (!answer.ok) throw new Error(`${value.error}: ${value.message}`)
    return value
  }

  async function begin() {
    const options = { binary, args: ['--automation'] }
    const capabilities = { alwaysMatch: { 'webkitgtk:browserOptions': options } }
    // Up to 51 attempts, 100 ms apart, so about five seconds of waiting.
    for (let tries = 50; ; tries--) {
      try {
        return `/${(await ask('POST', '', { capabilities })).sessionId}`
      } catch (error) {
        // `fetch` throws a TypeError when it gets no connection; a refusal by the driver itself is
        // a plain Error from `ask` and ends the loop at once.
        if (!tries || !(error instanceof TypeError)) throw error // the driver does not listen yet
        await wait(100)
      }
    }
  }

  // Without this the screen and the driver would outlive a failed start, as the caller has no
  // `close` yet.
  const session = await begin().catch((error) => {
    close()
    throw error
  })
  const run = (script: string, ...args: unknown[]) => ask('POST', `${session}/execute/sync`, { script, args })

  return {
    run,
    async open(address: string, who?: Visitor) {
      await ask('POST', `${session}/url`, { url: address })
      if (!who) return
      // Storage belongs to an origin, so the address must be open before this line; the second
      // load lets the page start with the credentials in place.
      await run('localStorage.setItem("tokenpath", arguments[0])', JSON.stringify(who.credentials))
      await ask('POST', `${session}/url`, { url: address })
    },
    /** Types as somebody at a keyboard, a letter at a time. */
    type: (text: string, pause = 30) =>
      ask('POST', `${session}/actions`, {
        actions: [
          {
            type: 'key',
            id: 'keyboard',
            actions: [...text].flatMap((value) => [
              { type: 'keyDown', value },
              { type: 'keyUp', value },
              { type: 'pause', duration: pause },
            ]),
          },
        ],
      }),
    async close() {
      // Asked while the driver still runs; a failure is ignored so that the processes are stopped
      // in any case.
      await ask('DELETE', session).catch(() => {})
      close()
    },
  }
}
