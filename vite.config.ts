import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { fontSheets } from './client/font-sheets.ts'
import { iconDrawings } from './client/icon-drawings.ts'
import { defineConfig } from 'vite'

/** The live page: `build.js` under a fixed name, everything behind it hashed. */
export default defineConfig({
  root: 'client',
  base: '/_client/',
  plugins: [vue(), iconDrawings, fontSheets],
  resolve: { alias: { '@': fileURLToPath(new URL('client/src', import.meta.url)) } },
  build: {
    outDir: '../dist/client',
    emptyOutDir: true,
    manifest: true,
    rollupOptions: { input: 'client/src/build.ts', output: { entryFileNames: 'build.js' } },
  },
})
