import { readFileSync, rmSync } from 'node:fs'
import { onStop, serve } from './serve.js'
import { setUp } from './setup.js'
import { run, start } from './tools.js'

/** `node scripts/run.js <command>` sets up what is missing, then does what the npm script of that name promises. */

// npm keeps a "--" to itself; after it, vitest would read no names
const [command, ...args] = process.argv.slice(2).filter((word) => word !== '--')
const commands = {
  start: () => serve('server', args),
  desktop: () => serve('desktop', args),
  dev: develop,
  test,
  bench,
}

await setUp()
await commands[command]()

/** The server starts again and browsers take over what changed whenever a file is saved. */
function develop() {
  const parts = [
    start('vite', ['--logLevel', 'warn']),
    start('node', ['--watch', '--watch-preserve-output', 'server/index.ts', '--livereload', ...args]),
  ]
  const end = () => parts.forEach((part) => part.kill())
  onStop(end)
  for (const part of parts) part.once('exit', end)
}

/** Checks types and style, runs every test, and closes with the sums. A check that fails counts as one failure. */
async function test() {
  // each looks only at what has changed since the last time
  const cache = 'node_modules/.cache'
  const checks = [
    `tsc --noEmit --incremental --tsBuildInfoFile ${cache}/types/server`,
    `vue-tsc --noEmit -p client --incremental --tsBuildInfoFile ${cache}/types/client`,
    `eslint --cache --cache-location ${cache}/eslint/ .`,
    'prettier --check --cache --log-level warn .',
  ]
  const statuses = await Promise.all(
    checks.map((check) => {
      const [tool, ...words] = check.split(' ')
      return run(tool, words)
    }),
  )
  const failedChecks = checks.filter((_, index) => statuses[index] !== 0)
  for (const check of failedChecks) console.error(`Failed: ${check}`)

  const file = 'dist/tests.json'
  rmSync(file, { force: true })
  const status = await run('vitest', [
    'run',
    '--reporter=default',
    '--reporter=json',
    `--outputFile=${file}`,
    ...args,
  ])
  const { passed, failed } = sums(file)
  // files that could not run and errors between tests fail the run, though no test counts them
  const failures = Math.max(failed, status === 0 ? 0 : 1) + failedChecks.length
  console.log(`${passed} passed, ${failures} failed`)
  process.exitCode = failures ? 1 : 0
}

function sums(file) {
  try {
    const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(file, 'utf8'))
    return { passed: numPassedTests, failed: numFailedTests }
  } catch {
    return { passed: 0, failed: 1 }
  }
}

async function bench() {
  process.exitCode = await run('node', ['tests/bench/run.ts', ...args])
}
