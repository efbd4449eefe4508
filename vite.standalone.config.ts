import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { iconDrawings } from './client/icon-drawings.ts'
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

/** What an exported page never shows: in one single script, every one of them would carry it. */
const for_live_pages = new RegExp(
  '/(' +
    [
      'editor/session.ts',
      'EmojiPicker.vue',
      'EditorControls.vue',
      'CropMedia.vue',
      'ConversionOffer.vue',
      'CaptureView.vue',
      'FullUI.vue',
      '(Home|Space|Project|UI|Page|Authors?|ResetPassword|NotFound)View.vue',
      'PreviewMedia.vue',
      'UploadFiles.vue',
      'ImageSelect.vue',
      'PickMediaFromProjects.vue',
      'Publication(sList|Open|Preview).vue',
      '(ExportPubliModal|DuplicatePublication|SharePublication).vue',
      'tools/\\w+.vue',
      '(ViewOptions|PositionPicker).vue',
      '(ModuleCreator|MediaPicker|ResourcesPicker|SectionMenu|StorySettings|ChangeSectionForModule).vue',
    ].join('|') +
    ')$',
)
const withoutLivePages: Plugin = {
  name: 'without-live-pages',
  enforce: 'pre',
  resolveId: (source) => (for_live_pages.test(source) ? '\0without-live-pages' : undefined),
  load: (id) =>
    id === '\0without-live-pages' ? 'export default {}; export const createSession = {}' : undefined,
}

/** One classic script for pages exported as files: a page opened from a disk may not load modules. */
export default defineConfig({
  root: 'client',
  base: './',
  define: { 'process.env.NODE_ENV': '"production"' },
  plugins: [withoutLivePages, vue(), iconDrawings, stylesInsideScript],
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
