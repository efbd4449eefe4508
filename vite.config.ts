import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { compressedFiles } from './client/compressed-files.ts'
import { fontSheets } from './client/font-sheets.ts'
import { textCatalogues } from './client/text-catalogues.ts'
import { iconDrawings } from './client/icon-drawings.ts'
import { screens, type Screen } from './common/screens.ts'
import { oldest_browsers } from './client/oldest-browsers.ts'
import { defineConfig, type Plugin } from 'vite'
import { loadHttpsOptions, makeOwnCertificate } from './server/web/load-ssl.ts'

/** The page comes from our own server, so the scripts that it takes from here must name their origin in full. */
async function developmentServer() {
  const settings = { host: 'localhost', privateKeyPath: '', certificatePath: '', passphrase: '' }
  await makeOwnCertificate(settings, 'server')
  const https = loadHttpsOptions(settings, 'server')
  return { port: 5173, strictPort: true, origin: 'https://localhost:5173', cors: true, https }
}

const beginnings = Object.entries<Screen>(screens).flatMap(([name, { is_beginning }]) =>
  is_beginning ? [name] : [],
)

/**
 * Each takes along what it builds on, unless one before it did. Left alone, the bundler makes a file of whatever some
 * views share, and the first screen needs a dozen of them. Paths are those of the system.
 */
const groups = [
  { name: 'build', test: /preload-helper|src[\\/]build\.ts$/ },
  { name: 'main', test: /(src[\\/]main\.ts|pages[\\/]FailedPage\.vue)$/ },
  ...beginnings.map((name) => ({ name, test: new RegExp(`pages[\\\\/]${name}\\.vue$`) })),
]

/** Has browsers compile the first scripts while they arrive, not piece by piece while the page is drawn. */
const compileAtOnce: Plugin = {
  name: 'compile-at-once',
  generateBundle: {
    order: 'post', // it must be the first line
    handler(_options, bundle) {
      for (const part of Object.values(bundle))
        if (part.type === 'chunk' && ['main', ...beginnings].includes(part.name))
          part.code = `//# allFunctionsCalledOnLoad\n${part.code}`
    },
  },
}

/** Browsers read a sheet ten times as fast when no letter in it is beyond ASCII. For scripts, `charset` does the same. */
const asciiSheets: Plugin = {
  name: 'ascii-sheets',
  generateBundle: {
    order: 'post',
    handler(_options, bundle) {
      for (const part of Object.values(bundle))
        if (part.type === 'asset' && part.fileName.endsWith('.css'))
          part.source = String(part.source).replace(
            /[^\0-\x7f]/gu,
            (letter) => `\\${letter.codePointAt(0)!.toString(16)} `,
          )
    },
  },
}

/** The live page: `build.js` under a fixed name, everything behind it hashed. */
export default defineConfig(async ({ command }) => ({
  root: 'client',
  base: command === 'serve' ? '/' : '/_client/',
  server: command === 'serve' ? await developmentServer() : undefined,
  plugins: [vue(), iconDrawings, fontSheets, textCatalogues, compileAtOnce, asciiSheets, compressedFiles],
  resolve: { alias: { '@': fileURLToPath(new URL('client/src', import.meta.url)) } },
  // the development server looks for `input` below `client`
  optimizeDeps: { entries: 'src/build.ts' },
  build: {
    target: oldest_browsers,
    outDir: '../dist/client',
    emptyOutDir: true,
    manifest: true,
    rollupOptions: {
      input: 'client/src/build.ts',
      output: { charset: 'ascii' as const, entryFileNames: 'build.js', codeSplitting: { groups } },
    },
  },
}))
