import { existsSync, readFileSync } from 'node:fs'
import { enableCompileCache } from 'node:module'
import path from 'node:path'
import { runtime, type Settings } from './runtime.ts'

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
  const required = declared?.replace(/[^\d.]/g, '')
  const current = process.version.replace(/^v/, '')
  if (!required || required === current) return
  console.error('The version of Node.js does not match.')
  console.error(`   Required: ${declared}`)
  console.error(`   Current:  ${current}`)
  stop(`Start with "npm start", which brings its own, or install exactly ${declared}.`)
}

/** The defaults, with each top-level key that an override file has in place of theirs. */
function readSettings(): Settings {
  const base: Settings = readJSON('settings_base.json')
  const other = process.argv.find((argument) => argument.startsWith('--settings='))
  const file = other ? other.slice('--settings='.length) : 'settings.json'
  runtime.settings_file = path.resolve(runtime.appRoot, file)
  if (!existsSync(runtime.settings_file)) {
    // starting without it would use the everyday content
    if (other) stop(`The settings file ${file} does not exist.`)
    console.log("INDEX / didn't find override settings, using base settings")
    return base
  }
  try {
    const settings = { ...base, ...readJSON(file) }
    console.log(`INDEX / found override ${file}`)
    return settings
  } catch (error) {
    console.error(`ERROR: Invalid ${file} file`)
    console.error(`The ${file} file exists but contains invalid JSON syntax.`)
    console.error('Error details:', (error as Error).message)
    stop(`\nPlease fix the JSON syntax in ${file} or remove the file.`)
  }
}

function stop(advice: string): never {
  console.error(advice)
  process.exit(1)
}

function readJSON(file: string) {
  return JSON.parse(readFileSync(path.resolve(runtime.appRoot, file), 'utf8'))
}
