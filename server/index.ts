/*
 * Fills `runtime` step by step and only then loads and runs the main module, which is why that
 * import is dynamic: a static one would be evaluated before any line here.
 */
import { enableCompileCache } from 'node:module'
import path from 'node:path'
import { runtime } from './runtime.ts'
import { readJSON, readSettings, stop } from './settings-file.ts'

runtime.appRoot = path.resolve(import.meta.dirname, '..')
const program = readJSON('package.json')
checkRuntime(program.runtime)
runtime.settings = readSettings()
const { name, productName, version } = program
runtime.appInfos = { name, productName, version, port: 0, homeURL: '' }

enableCompileCache()
// loaded only now: everything behind it relies on the right runtime
const { main2 } = await import('./main.ts')
await main2()

function checkRuntime(declared: string | undefined) {
  // Keeps digits and dots, so `v1.2.3` becomes `1.2.3`. The match must be exact, and without a
  // declared version nothing is checked.
  const required = declared?.replace(/[^\d.]/g, '')
  const current = process.version.replace(/^v/, '')
  if (!required || required === current) return
  console.error('The version of Node.js does not match.')
  console.error(`   Required: ${declared}`)
  console.error(`   Current:  ${current}`)
  stop(`Start with "npm start", which brings its own, or install exactly ${declared}.`)
}
