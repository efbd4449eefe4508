import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

/** Runs what the packages bring. No shell stands between: it would keep the server's messages from the start script. */

export const program = fileURLToPath(new URL('..', import.meta.url))
export const windows = process.platform === 'win32'
export const bin = path.join(program, 'node_modules', '.bin')

/** The runtime that the program brings. */
export const node = path.join(program, 'node_modules/node/bin', windows ? 'node.exe' : 'node')

/** Image work runs in the runtime's own threads: more of them than its default of four, with less memory each. */
const memory = { UV_THREADPOOL_SIZE: String(availableParallelism() + 4), MALLOC_ARENA_MAX: '2' }

/** Runs a tool of the packages to its end, on the runtime that they bring, and gives its exit status. */
export function run(tool, args = [], options = {}) {
  return new Promise((resolve) => start(tool, args, options).once('exit', (status) => resolve(status ?? 1)))
}

export function start(tool, args = [], options = {}) {
  return spawn(node, tool === 'node' ? args : [scriptOf(tool), ...args], {
    cwd: program,
    stdio: 'inherit',
    env: { ...memory, ...process.env, PATH: bin + path.delimiter + process.env.PATH },
    ...options,
  })
}

function scriptOf(tool) {
  const folder = path.join(program, 'node_modules', tool === 'tsc' ? 'typescript' : tool)
  const scripts = JSON.parse(readFileSync(path.join(folder, 'package.json'), 'utf8')).bin
  return path.join(folder, scripts[tool] ?? scripts)
}

/** Ends the start with what a person can do about it. */
export function stop(...lines) {
  console.error(`\n${lines.join('\n')}\n`)
  process.exit(1)
}
