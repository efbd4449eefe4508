import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Settings } from '../../server/runtime.ts'

const program = path.resolve(import.meta.dirname, '../..')

/** The password of `authors/admin` on every test server. */
export const admin_password = 'let me in'

/**
 * Starts the real server with a content folder, a work folder and a port of its own. Give `folder` the one of an
 * earlier server (which was stopped with `keep`) to start again on its content.
 */
export async function startTestServer({
  half = 'server',
  settings = {},
  flags = [],
  folder,
}: {
  half?: 'server' | 'desktop'
  settings?: Partial<Settings>
  flags?: string[]
  folder?: string
} = {}) {
  folder ??= await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  const content = path.join(folder, 'content')
  const settings_file = path.join(folder, 'settings.json')
  const own: Partial<Settings> = {
    protocol: 'http',
    desired_port: 0,
    contentPath: content,
    slow_down_after: 1e9,
    default_admin_password: admin_password,
  }
  await writeFile(settings_file, JSON.stringify({ ...own, ...settings }))

  const child = spawn(process.execPath, [`${half}/index.ts`, `--settings=${settings_file}`, ...flags], {
    cwd: program,
    env: {
      ...process.env,
      XDG_CACHE_HOME: path.join(folder, 'cache'),
      XDG_CONFIG_HOME: path.join(folder, 'config'),
    },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  })
  const ended = once(child, 'exit')
  let log = ''
  const ready = new Promise<string>((resolve, reject) => {
    let address: string | undefined
    const listen = (piece: Buffer) => {
      log += piece
      address ??= /^ {2}Open +(\S+)$/m.exec(log)?.[1]
      if (address) resolve(address)
    }
    child.stdout!.on('data', listen)
    child.stderr!.on('data', listen)
    child.once('exit', () => reject(new Error(`The server did not start:\n${log}`)))
  })

  return {
    /** `http://localhost:<port>` */
    url: await ready,
    /** The absolute path of its content folder. */
    content,
    folder,
    child,
    log: () => log,
    /** Stops it as Ctrl+C would, and removes its folders unless they are to be kept. */
    async stop({ signal = 'SIGTERM', keep = false }: { signal?: NodeJS.Signals; keep?: boolean } = {}) {
      if (child.exitCode === null) child.kill(signal)
      const [status] = await ended
      if (!keep) await rm(folder, { recursive: true, force: true })
      return status as number | null
    },
  }
}

export type TestServer = Awaited<ReturnType<typeof startTestServer>>
