import { adviceOnBrowser, findBrowser } from '../server/media/browser.ts'
import { runtime } from '../server/runtime.ts'
import { createShell } from './shell.ts'

/** The same program in a window of its own. Without one it touches nothing. */
const headless = process.argv.includes('--headless')
const has_screen = process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY

if (!findBrowser()) stop(adviceOnBrowser())
if (!has_screen && !headless) stop('log in to a desktop')

runtime.shell = createShell({ headless })
await import('../server/index.ts')

function stop(advice: string): never {
  console.error(`To open tresk in a window, ${advice}, or use "npm start" and any browser.`)
  process.exit(1)
}
