import { spawnSync } from 'node:child_process'
import {
  closeSync,
  existsSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { installPrograms } from './programs.js'
import { bin, node, program, run, stop, windows } from './tools.js'

/** Brings what is missing. It is plain JavaScript without packages, so that any Node.js from 20 on runs it. */
export async function setUp() {
  demandUsablePlace()
  installPackages()
  installPrograms()
  await buildClient()
}

function demandUsablePlace() {
  const [sign] = /[#?]/.exec(program) ?? []
  if (sign)
    stop(
      `Tresk can't be built in a folder with "${sign}" in its path. Rename it, then start again:\n\n  ${program}`,
    )
  if (windows && process.arch === 'arm64')
    stop('On this computer, tresk needs the Node.js for x64. Install that one instead, then start again.')
}

function installPackages() {
  if (packagesAreCurrent()) return
  const is_running = windows && isRunning(node)
  removeStarters()
  if (is_running) stop('Tresk is still running. Stop it first: its packages are to be renewed.')
  console.log('Installing packages. The first time this takes a minute…')
  // npm must not run on the Node.js that it is about to replace
  const others = process.env.PATH.split(path.delimiter).filter((folder) => path.resolve(folder) !== bin)
  const quietly = ['--include=dev', '--prefer-offline', '--no-audit', '--no-fund', '--loglevel=error']
  const [npm, ...words] = findNpm()
  const { status } = spawnSync(npm, [...words, 'ci', ...quietly], {
    cwd: program,
    stdio: 'inherit',
    env: { ...process.env, PATH: others.join(path.delimiter) },
  })
  removeStarters()
  if (status !== 0 || !packagesAreCurrent()) stop('The packages could not be installed.')
}

/** By them, npm would start us on the Node.js of the packages, which Windows then replaces no more. */
function removeStarters() {
  if (!windows) return
  for (const ending of ['', '.cmd', '.ps1']) rmSync(path.join(bin, `node${ending}`), { force: true })
}

/** On Windows it is a script for the shell: there we ask the npm that started us. */
function findNpm() {
  if (!windows) return ['npm']
  const { npm_node_execpath, npm_execpath } = process.env
  if (!npm_execpath) stop('Start with "npm.cmd start".')
  return [npm_node_execpath, npm_execpath]
}

/** Windows lets nobody write into a program that runs. */
function isRunning(file) {
  try {
    closeSync(openSync(file, 'r+'))
    return false
  } catch (error) {
    return error.code !== 'ENOENT'
  }
}

/** Compares what the lock file asks for with what npm noted down when it installed. */
function packagesAreCurrent() {
  const noted = path.join(program, 'node_modules', '.package-lock.json')
  if (!existsSync(noted) || !existsSync(node)) return false
  const read = (file) => JSON.parse(readFileSync(file, 'utf8')).packages
  const installed = read(noted)
  return Object.entries(read(path.join(program, 'package-lock.json'))).every(
    ([place, { version, optional }]) => !place || optional || installed[place]?.version === version,
  )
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
