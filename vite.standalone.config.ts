import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { iconDrawings } from './client/icon-drawings.ts'
import { withoutLivePlaces } from './client/live-places.ts'
import { oldest_browsers } from './client/oldest-browsers.ts'
import { defineConfig, type Plugin } from 'vite'

/** Browsers load no separate style sheet into a page that must stay one file, so the script brings its own. */
const stylesInsideScript: Plugin = {
  name: 'styles-inside-script',
  enforce: 'post',
  generateBundle(_options, bundle) {
    let styles = ''
    for (const [name, file] of Object.entries(bundle)) {
      if (file.type !== 'asset' || !name.endsWith('.css')) continue
      styles += String(file.source)
      delete bundle[name]
    }
    const add = `document.head.append(Object.assign(document.createElement('style'),{textContent:${JSON.stringify(styles)}}));`
    for (const file of Object.values(bundle)) {
      if (file.type === 'chunk' && file.isEntry) file.code = add + file.code
    }
  },
}

/** One classic script for pages exported as files: a page opened from a disk may not load modules. */
export default defineConfig({
  root: 'client',
  base: './',
  define: { 'process.env.NODE_ENV': '"production"' },
  plugins: [withoutLivePlaces, vue(), iconDrawings, stylesInsideScript],
  resolve: { alias: { '@': fileURLToPath(new URL('client/src', import.meta.url)) } },
  build: {
    target: oldest_browsers,
    outDir: '../dist/standalone',
    emptyOutDir: true,
    copyPublicDir: false,
    assetsInlineLimit: 100_000_000,
    lib: { entry: 'src/standalone.ts', formats: ['iife'], name: 'tresk', fileName: () => 'bundle.js' },
  },
})
