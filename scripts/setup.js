import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

/** Brings what is missing. It is plain JavaScript without packages, so that any Node.js from 20 on runs it. */

const program = fileURLToPath(new URL('..', import.meta.url))
const bin = path.join(program, 'node_modules', '.bin')
const windows = process.platform === 'win32'

/** Image work runs in the runtime's own threads: more of them than its default of four, with less memory each. */
const memory = { UV_THREADPOOL_SIZE: String(availableParallelism() + 4), MALLOC_ARENA_MAX: '2' }

export async function setUp() {
  installPackages()
  installPrograms()
  await buildClient()
}

/** Runs a tool of the packages to its end, on the runtime that they bring, and gives its exit status. */
export function run(tool, args = [], options = {}) {
  return new Promise((resolve) => start(tool, args, options).once('exit', (status) => resolve(status ?? 1)))
}

export function start(tool, args = [], options = {}) {
  // by its name alone: the shell that some systems need would cut a path at its spaces
  return spawn(tool, args, {
    cwd: program,
    stdio: 'inherit',
    shell: windows,
    env: { ...memory, ...process.env, PATH: bin + path.delimiter + process.env.PATH },
    ...options,
  })
}

function stop(...lines) {
  console.error(`\n${lines.join('\n')}\n`)
  process.exit(1)
}

function installPackages() {
  if (packagesAreCurrent()) return
  console.log('Installing packages. The first time this takes a minute…')
  // npm must not run on the Node.js that it is about to replace
  const others = process.env.PATH.split(path.delimiter).filter((folder) => path.resolve(folder) !== bin)
  const quietly = ['--include=dev', '--prefer-offline', '--no-audit', '--no-fund', '--loglevel=error']
  const { status } = spawnSync('npm', ['ci', ...quietly], {
    cwd: program,
    stdio: 'inherit',
    shell: windows,
    env: { ...process.env, PATH: others.join(path.delimiter) },
  })
  if (status !== 0 || !packagesAreCurrent()) stop('The packages could not be installed.')
}

/** Compares what the lock file asks for with what npm noted down when it installed. */
function packagesAreCurrent() {
  const noted = path.join(program, 'node_modules', '.package-lock.json')
  if (!existsSync(noted) || !existsSync(path.join(bin, 'node'))) return false
  const read = (file) => JSON.parse(readFileSync(file, 'utf8')).packages
  const installed = read(noted)
  return Object.entries(read(path.join(program, 'package-lock.json'))).every(
    ([place, { version, optional }]) => !place || optional || installed[place]?.version === version,
  )
}

const has = (command) =>
  process.env.PATH.split(path.delimiter).some((folder) =>
    existsSync(path.join(folder, windows ? `${command}.exe` : command)),
  )
const hasFont = (name) => !has('apt-get') || existsSync(`/var/lib/dpkg/info/${name}.list`)

/** What no npm package brings, by its Debian name. */
const programs = {
  ffmpeg: () => has('ffmpeg') && has('ffprobe'),
  chromium: () => process.platform !== 'linux' || ['chromium', 'chromium-browser', 'google-chrome'].some(has),
  'poppler-utils': () => has('pdftoppm'),
  perl: () => has('perl'),
  'fonts-noto-color-emoji': () => hasFont('fonts-noto-color-emoji'),
  'fonts-noto-cjk': () => hasFont('fonts-noto-cjk'),
}

function installPrograms() {
  const areMissing = () => Object.keys(programs).filter((name) => !programs[name]())
  const missing = areMissing()
  if (!missing.length) return
  if (!has('apt-get')) stop(`Install these programs, then start again: ${missing.join(', ')}`)

  const isRoot = process.getuid() === 0
  const advice = [
    'Install the missing programs with these two commands, then start again:\n',
    ...['apt-get update', `apt-get install -y ${Object.keys(programs).join(' ')}`].map(
      (command) => `  ${isRoot ? '' : 'sudo '}${command}`,
    ),
  ]
  const asRoot = (...command) => {
    const words = [...(isRoot ? [] : ['sudo', '-n']), 'env', 'DEBIAN_FRONTEND=noninteractive', ...command]
    return spawnSync(words[0], words.slice(1), { encoding: 'utf8', maxBuffer: Infinity })
  }
  if (asRoot('true').status !== 0) stop(...advice)

  console.log(`Installing ${missing.join(', ')}. This takes a few minutes…`)
  asRoot('apt-get', 'update')
  // Ubuntu has Chromium under another name
  const chromium = asRoot('apt-cache', 'show', 'chromium').stdout.includes('Package:')
  const names = missing.map((name) => (name === 'chromium' && !chromium ? 'chromium-browser' : name))
  const { stdout, stderr } = asRoot('apt-get', 'install', '-y', ...names)
  if (areMissing().length) stop(stdout, stderr, ...advice)
}

const sources = ['client', 'common', 'vite.config.ts', 'vite.standalone.config.ts', 'package-lock.json']

/** Builds both forms of the client when something has changed since the last build. */
async function buildClient() {
  const mark = path.join(program, 'dist', 'built')
  const began = new Date()
  const newest = Math.max(...sources.map((place) => lastChange(path.join(program, place))))
  if (existsSync(mark) && statSync(mark).mtimeMs >= newest) return
  console.log('Building the client…')
  const builds = ['vite.config.ts', 'vite.standalone.config.ts'].map((config) =>
    run('vite', ['build', '--config', config, '--logLevel', 'error']),
  )
  if ((await Promise.all(builds)).some((status) => status !== 0)) stop('The client could not be built.')
  writeFileSync(mark, '')
  utimesSync(mark, began, began)
}

function lastChange(place) {
  const stats = statSync(place)
  if (!stats.isDirectory()) return stats.mtimeMs
  return Math.max(stats.mtimeMs, ...readdirSync(place).map((name) => lastChange(path.join(place, name))))
}
