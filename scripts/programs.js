/*
 * Looks for the outside programs and fonts that are needed and gets the missing ones. Where
 * apt-get exists, they are installed as root, or the start ends with the commands to type.
 * Elsewhere only ffmpeg is looked for, and its absence brings a hint while the start goes on.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { stop, windows } from './tools.js'

const has = (command) =>
  process.env.PATH.split(path.delimiter).some((folder) =>
    existsSync(path.join(folder, windows ? `${command}.exe` : command)),
  )
/**
 * A font has no command to find on the PATH, so the file list that dpkg keeps for an installed
 * package is the sign.
 */
const hasFont = (name) => existsSync(`/var/lib/dpkg/info/${name}.list`)
const hasFfmpeg = () => has('ffmpeg') && has('ffprobe')

/** What no npm package brings, by its Debian name. */
const programs = {
  ffmpeg: hasFfmpeg,
  chromium: () => ['chromium', 'chromium-browser', 'google-chrome'].some(has),
  'poppler-utils': () => has('pdftoppm'),
  perl: () => has('perl'),
  'fonts-noto-color-emoji': () => hasFont('fonts-noto-color-emoji'),
  'fonts-noto-cjk': () => hasFont('fonts-noto-cjk'),
}

export function installPrograms() {
  if (has('apt-get')) installFromDebian()
  else if (!hasFfmpeg()) recommendFfmpeg()
}

/** Everything else works without it. */
function recommendFfmpeg() {
  const commands = { win32: 'winget install -e --id Gyan.FFmpeg', darwin: 'brew install ffmpeg' }
  // Undefined on a system other than Windows and macOS, which leads to the general advice.
  const command = commands[process.platform]
  console.log('\nFilms and sounds need the program ffmpeg, which is missing. All else works without it.')
  console.log(
    command
      ? `To install it, stop tresk, type this in a new window, and start again from another:\n\n  ${command}\n`
      : 'Install it with the package manager of your system, and start again.\n',
  )
}

function installFromDebian() {
  // A function, since the same question is asked again after the installation.
  const areMissing = () => Object.keys(programs).filter((name) => !programs[name]())
  const missing = areMissing()
  if (!missing.length) return

  const isRoot = process.getuid() === 0
  const advice = [
    'Install the missing programs with these two commands, then start again:\n',
    ...['apt-get update', `apt-get install -y ${Object.keys(programs).join(' ')}`].map(
      (command) => `  ${isRoot ? '' : 'sudo '}${command}`,
    ),
  ]
  const asRoot = (...command) => {
    // With -n, sudo fails instead of waiting for a password. The variable is set through env,
    // behind sudo, which may drop it from the environment it is given.
    const words = [...(isRoot ? [] : ['sudo', '-n']), 'env', 'DEBIAN_FRONTEND=noninteractive', ...command]
    return spawnSync(words[0], words.slice(1), { encoding: 'utf8', maxBuffer: Infinity })
  }
  // A harmless command shows whether root rights can be had before anything is announced.
  if (asRoot('true').status !== 0) stop(...advice)

  console.log(`Installing ${missing.join(', ')}. This takes a few minutes…`)
  asRoot('apt-get', 'update')
  // Ubuntu has Chromium under another name
  const chromium = asRoot('apt-cache', 'show', 'chromium').stdout.includes('Package:')
  const names = missing.map((name) => (name === 'chromium' && !chromium ? 'chromium-browser' : name))
  const { stdout, stderr } = asRoot('apt-get', 'install', '-y', ...names)
  // What counts is whether the programs are there now, not the exit status of apt-get.
  if (areMissing().length) stop(stdout, stderr, ...advice)
}
