/*
 * Bundles a client module in memory with Vite and runs it in a page as a script, so that tests can
 * call its exports there.
 */
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { build } from 'vite'

/** Gives a page what a module of the client exports, under the name `tested`. */
export async function addModule(page: Page, entry: string) {
  const built = await build({
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    resolve: { alias: { '@': fileURLToPath(new URL('../../client/src', import.meta.url)) } },
    build: {
      write: false,
      cssCodeSplit: false,
      lib: { entry, formats: ['iife'], name: 'tested', fileName: 'tested' },
    },
  })
  // A single entry in a single format gives one result, whose first output is the code.
  const [{ output }] = built as unknown as [{ output: [{ code: string }] }]
  await page.addScriptTag({ content: `${output[0].code};window.tested = tested` })
}
