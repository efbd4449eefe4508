/*
 * Brings the server up step by step and turns a failure on the way into a message and exit code 1.
 * The steps share `runtime`: the settings are read from it, the content folder, the port and the
 * home address are put into it, and later steps rely on what earlier ones left there. The start
 * ends early when another server is found with the same content, once before the modules are
 * prepared and once more after listening. What is told to the journal before its file exists waits
 * in memory.
 */
import path from 'node:path'
import tls from 'node:tls'
import { codeOf, full_disk, type CodedError } from '#common/errors.ts'
import { canSendMail } from './api/accounts/mail.ts'
import { init as initExitHandler, isEnding, beforeExit, stopProcess } from './exit-handler.ts'
import { inBackground } from './log/background.ts'
import { getDependenciesWithVersions } from './log/dependencies.ts'
import { dev } from './log/dev-log.ts'
import { journal } from './log/journal.ts'
import { adviceOnBrowser, findBrowser } from './media/browser.ts'
import { ffmpegTracker } from './media/ffmpeg-tracker.ts'
import { onExit as endCaptures } from './media/headless-capture.ts'
import { mediaMaker } from './media/media-maker.ts'
import * as tokens from './rights/tokens.ts'
import { findNeighbour, noteAddress, removeNote } from './neighbour.ts'
import { runtime } from './runtime.ts'
import { demandUsable, refuse } from './settings-file.ts'
import { binCleanup } from './store/disk/bin-cleanup.ts'
import { cache } from './store/records/memory.ts'
import { cacheManager } from './store/disk/work-folder.ts'
import { copyAndRenameUserFolder } from './store/disk/content-folder.ts'
import { noteAccounts, readDepartures } from './store/folder.ts'
import { useMediaMaker } from './store/media-maker.ts'
import { findPort } from './web/find-port.ts'
import { prepareCertificate } from './web/load-ssl.ts'
import { startServer } from './web/server.ts'
import { onExit as endTasks } from './tasks/exporter.ts'
import { welcome } from './welcome.ts'

// in the next version, whoever is at the other end may have new keys made on and on, while everybody waits
tls.DEFAULT_MAX_VERSION = 'TLSv1.2'

/** Starts everything in the order in which one thing needs the other. */
export async function main2() {
  try {
    await start()
  } catch (error) {
    // whoever closes the window during the start wants no other one
    if (isEnding()) return
    // The message alone, without a stack or a crash record: it already says what to do.
    if (isForPeople(error)) console.error(`\n${error.message}\n`)
    else {
      // Asked before `isOfDisk`, since an error of a full disk can carry `path` and `syscall` as
      // well and would then get the advice to move the content.
      if (full_disk.includes(codeOf(error)))
        console.error('\nThe disk is full. Make room on it, then start tresk again.\n')
      else if (isOfDisk(error)) console.error(`\n${otherDisk(error)}\n`)
      // Ends the process itself, with code 1, so the exit below is reached only with the errors
      // that are for people.
      journal.crash(error, 'unhandledRejection')
    }
    process.exit(1)
  }
}

/** They say themselves what to do. */
const isForPeople = (error: unknown): error is CodedError =>
  ['content_incomplete', 'content_unwritable', 'settings_unusable'].includes(codeOf(error))

/**
 * Failed file calls of Node.js carry both fields. A port in use has a `syscall` but no `path`, so
 * it brings no advice about disks.
 */
const isOfDisk = (error: unknown): error is NodeJS.ErrnoException =>
  error instanceof Error && 'path' in error && 'syscall' in error

const otherDisk = ({ message }: Error) =>
  `Tresk can't start, since a disk refused something: ${message}\nIf that is a network drive, an encrypted one or a RAM disk, write the path of a folder on another disk as "contentPath" into settings.json, then start again.`

/**
 * The order matters: `findContent` sets the folder in which `joinNeighbour` looks and
 * `journal.init` writes, and `setupApp` sets the port and the address that the announcement and
 * the window need. A plain return means that another server has taken over; a failure is thrown on
 * to `main2`.
 */
async function start() {
  const { settings, shell, appInfos } = runtime
  runtime.is_desktop = shell !== undefined
  const mode = shell ? 'desktop' : 'server'
  dev.log(tell(`Starting ${appInfos.name} ${appInfos.version} in ${mode} mode, Node.js ${process.version}`))
  // Only without a shell is a missing browser a reason to stop here.
  if (!shell && !findBrowser()) {
    console.error('A browser is missing. The server needs one to make PDF files and pictures of pages.')
    console.error(`Please ${adviceOnBrowser()}, then start again.`)
    process.exit(1)
  }
  dev.log(tell(getDependenciesWithVersions()))

  // Whole arguments are compared, so `--debug=1` would not count as `--debug`.
  const [debug, verbose, livereload] = ['--debug', '--verbose', '--livereload'].map((flag) =>
    process.argv.includes(flag),
  ) as [boolean, boolean, boolean]
  dev.init({ debug, verbose, livereload })
  tell(`Debug mode: ${debug}, verbose: ${verbose}, livereload: ${livereload}`)
  // Deprecation warnings then come with the stack of the call that caused them.
  process.traceDeprecation = debug

  await prepareCertificate()
  const window = await shell?.init()
  await demandDomain()
  // What fails from here on is shown in a box on the desktop before it is thrown on.
  // `demandDomain` stays outside, since it shows a box of its own and a second one would follow.
  try {
    demandUsable(settings)
    await findContent()
    // Before `setupApp`, so that a second start leaves no journal file of its own in a folder that
    // is already served.
    if (await joinNeighbour(window)) return
    await setupApp()
    // With `??`, a 0 in the settings is kept; only a missing value or null becomes 60.
    await startServer({ slow_down_after: settings.slow_down_after ?? 60 })
    // two starts at once don't find each other before one of them listens
    if (await joinNeighbour(window)) return
  } catch (error) {
    const text = isForPeople(error) ? error.message : `Error: ${error}`
    // Awaited before the error goes on, because `main2` then ends the process.
    await shell?.showBox({ title: 'Failed to start the application', text, button: 'OK' })
    throw error
  }
  for (const folder of [runtime.pathToUserContent, ...(shell ? [shell.folder] : [])]) {
    // Registered before the note is written: if the process ends between the two, the removal is
    // already arranged.
    beforeExit('note of our address', () => removeNote(folder))
    await noteAddress(folder)
  }
  // it takes minutes after a crash that kept thousands of photos from going
  inBackground(
    'clearing up',
    binCleanup.init().then(() => tell('Bin cleanup module initialized')),
  )
  await announceServer()
  await welcome()
  if (window) {
    dev.log('Opening', appInfos.homeURL)
    await window.loadURL(appInfos.homeURL)
  }
  // from now on the start script starts it again after a crash
  process.send?.({ listens: true })
}

/** Somebody serves this content already: whoever starts a second server there is led to the first. */
async function joinNeighbour(window?: { loadURL(address: string): Promise<unknown> }): Promise<boolean> {
  const address = await findNeighbour(runtime.pathToUserContent)
  if (!address) return false
  // At the first look `setupApp` has not run yet, so the exit handler has to be set up here.
  initExitHandler()
  console.log(`\n  tresk already runs with this content. Open   ${address}\n`)
  // On the desktop the window stays open and shows the pages of the other server; without a
  // window, this process has nothing left to do.
  if (window) await window.loadURL(address)
  else stopProcess()
  // Tells `start` to return at once, without noting an address or opening the window on its own
  // home page.
  return true
}

/**
 * To be called before anything reads `runtime.pathToUserContent`, such as the search for a
 * neighbour, the journal and the notes of our address.
 */
async function findContent() {
  dev.log(`——— Starting app version ${runtime.appInfos.version}`)
  const { folder, is_new } = await copyAndRenameUserFolder(path.join(runtime.appRoot, 'content'))
  Object.assign(runtime, { pathToUserContent: folder, content_is_new: is_new })
  dev.log(tell(`Will store contents in: ${runtime.pathToUserContent}`))
}

/** Prepares the modules and the port. */
async function setupApp() {
  const { settings, appInfos } = runtime
  await cacheManager.init()
  ffmpegTracker.init()
  useMediaMaker(mediaMaker)
  beforeExit('bin cleanup', binCleanup.onExit)
  beforeExit('task clean-up', endTasks)
  beforeExit('transcoder clean-up', ffmpegTracker.onExit)
  beforeExit('capture clean-up', endCaptures)
  beforeExit('cache cleanup', cacheManager.onExit)
  if (settings.cache_content === true) cache.init()

  // A failure gives false instead of an error, and the start goes on without a file. If it
  // succeeds, the next `tell` writes the lines that have waited until now, up to the last 100,000
  // characters. They stand below the line that opens the file, though their times are earlier.
  if (journal.init()) dev.log('Journal logging started')
  runtime.can_send_email = canSendMail()
  tell(`Can send email: ${runtime.can_send_email}`)
  await readDepartures()
  await noteAccounts()
  await tokens.init()
  tell('Auth module initialized')

  initExitHandler()

  const port = await findPort(settings.desired_port)
  const { desired_port } = settings
  const found =
    port === desired_port
      ? `Desired port ${port} available`
      : `Desired port ${desired_port} NOT available, using ${port}`
  dev.log(tell(found))
  // From here on the port that was found counts, not the desired one: if 8080 is taken and 8081 is
  // found, the home address ends in 8081.
  appInfos.port = port
  appInfos.homeURL = `${settings.protocol}://${settings.host}:${port}`
}

/** Tried before the server listens, or the start script would start it again and again. */
async function demandDomain() {
  // False and strings pass; true, a number, null or a missing value are refused.
  const { bonjour_domain } = runtime.settings
  if (bonjour_domain === false || typeof bonjour_domain === 'string') return
  const text = 'Le domaine Bonjour doit être une chaîne de caractères.'
  await runtime.shell?.showBox({ title: "Impossible de démarrer l'application", text, button: 'OK' })
  refuse('bonjour_domain', 'a name such as "our-school.local", or false', `${text}\n`)
}

/**
 * Needs the port from `setupApp`. With false it returns before the import, so this start never
 * loads the module.
 */
async function announceServer() {
  const { bonjour_domain, protocol } = runtime.settings
  if (typeof bonjour_domain !== 'string') return
  const { init } = await import('./web/bonjour.ts')
  await init({ name: 'tresk', protocol, port: runtime.appInfos.port, host: bonjour_domain })
}

/** Gives the message back, since most of them go to the console as well. */
function tell(message: string): string {
  journal.log({ message, from: 'main2' })
  return message
}
