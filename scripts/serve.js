import { start } from './setup.js'

const shortest_pause = 1
const longest_pause = 60

/** Runs the server. Once it has listened, it is started again after a crash: nobody may come by before Monday. */
export function serve(args) {
  let server
  let has_listened = false
  let stops = false
  let pause = shortest_pause

  function begin() {
    const began = Date.now()
    server = start('node', ['server/index.ts', ...args], {
      stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
    })
    server.once('message', () => (has_listened = true))
    server.once('exit', (status, signal) => {
      if (stops || status === 0 || !has_listened) process.exit(status ?? 1)
      if (Date.now() - began > 600_000) pause = shortest_pause
      console.error(
        `\nThe server crashed (${signal ?? `status ${status}`}) and starts again in ${pause} s.\n`,
      )
      setTimeout(begin, pause * 1000)
      pause = Math.min(2 * pause, longest_pause)
    })
  }
  begin()

  onStop(() => {
    stops = true
    // Ctrl+C also reaches the server itself, and a second signal would cut its stop short: so it gets a word instead
    if (server.connected) server.send('stop')
    else if (server.exitCode !== null || server.signalCode !== null) process.exit(0)
  })
}

export function onStop(stop) {
  process.on('SIGINT', stop)
  process.on('SIGTERM', stop)
  // the shell between npm and us dies of a signal without passing it on
  const shell = process.ppid
  setInterval(() => process.ppid !== shell && stop(), 300).unref()
}
