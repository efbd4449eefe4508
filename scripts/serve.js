import { start } from './tools.js'

const shortest_pause = 1
const longest_pause = 60

/**
 * Runs the program, as a plain `server` or as a `desktop` window. Once it has listened, it is started again after a
 * crash: nobody may come by before Monday. It may also ask for that itself.
 */
export function serve(half, args) {
  let server
  let has_listened = false
  let stops = false
  let pause = shortest_pause

  function begin() {
    const began = Date.now()
    let asked_for_another = false
    server = start('node', [`${half}/index.ts`, ...args], {
      stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
    })
    server.on('message', ({ listens, again }) => {
      has_listened ||= listens === true
      asked_for_another ||= again === true
    })
    server.once('exit', (status, signal) => {
      if (asked_for_another && !stops) return begin()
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
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, stop)
  // the shell between npm and us dies of a signal without passing it on
  const shell = process.ppid
  setInterval(() => process.ppid !== shell && stop(), 300).unref()
}
