/*
 * Swaps listed modules for one empty module while a bundle is made. `buildStart` first checks that
 * each listed place still exists, `resolveId` turns imports of them into the id of the empty
 * module, and `load` gives that id its code. What only the listed modules import then stays out as
 * well.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Plugin } from 'vite'

const sources = fileURLToPath(new URL('src', import.meta.url))

/**
 * What an exported page never shows, by its place in `src`, whole folders with a slash at their end: in its one single
 * script, every exported page would carry them.
 */
const live_places = [
  'accounts/login/ResetPasswordView.vue',
  'accounts/pages/AuthorView.vue',
  'accounts/pages/AuthorsView.vue',
  'app/FullUI.vue',
  'app/pages/HomeView.vue',
  'app/pages/NotFoundView.vue',
  'app/pages/PageView.vue',
  'app/pages/PreviewMedia.vue',
  'app/pages/ProjectView.vue',
  'app/pages/SpaceView.vue',
  'capture/CaptureView.vue',
  'kit/samples/UIView.vue',
  'map/PositionPicker.vue',
  'media/convert/ConversionOffer.vue',
  'media/covers/ImageSelect.vue',
  'media/edit/CropMedia.vue',
  'media/import/UploadFiles.vue',
  'projects/library/PickMediaFromProjects.vue',
  'publications/copies/DuplicatePublication.vue',
  'publications/export/ExportPubliModal.vue',
  'publications/list/PublicationPreview.vue',
  'publications/list/PublicationsList.vue',
  'publications/maps/ViewOptions.vue',
  'publications/modules/ChangeSectionForModule.vue',
  'publications/modules/MediaPicker.vue',
  'publications/modules/ModuleCreator.vue',
  'publications/modules/ResourcesPicker.vue',
  'publications/modules/tools/',
  'publications/open/PublicationOpen.vue',
  'publications/open/SharePublication.vue',
  'publications/story/SectionMenu.vue',
  'publications/story/StorySettings.vue',
  'text/EditorControls.vue',
  'text/editor/session.ts',
  'text/emoji/EmojiPicker.vue',
]

/**
 * The leading `\0` is Rollup's convention for virtual modules, which keeps other plugins from
 * looking for a file of that name.
 */
const empty = '\0without-live-places'

/** Leaves them out of exported pages. */
export const withoutLivePlaces: Plugin = {
  name: 'without-live-places',
  enforce: 'pre',
  // A moved or renamed file would no longer match and would slip back into the bundle unnoticed,
  // so the build stops instead.
  buildStart() {
    const missing = live_places.filter((place) => !existsSync(path.join(sources, place)))
    if (missing.length) this.error(`No longer there: ${missing.join(', ')}. Mend the list in live-places.ts.`)
  },
  resolveId(source, importer) {
    // Entries have no importer, and names of packages can't lie in `src`; both are left to the
    // other resolvers.
    if (!importer || !/^([./]|@\/|[A-Z]:)/i.test(source)) return undefined
    const file = path.resolve(path.dirname(importer), source.replace(/^@(?=\/)/, sources))
    // `@/map/PositionPicker.vue` ends up as `map/PositionPicker.vue`, with forward slashes on
    // Windows too. The extension must be in the import, since the list is compared with it.
    const place = path.relative(sources, file).replaceAll('\\', '/')
    const is_live = live_places.some((live) => (live.endsWith('/') ? place.startsWith(live) : place === live))
    return is_live ? empty : undefined
  },
  // The named export is there for imports of `createSession`, which would fail to link against a
  // module without it.
  load: (id) => (id === empty ? 'export default {}; export const createSession = {}' : undefined),
}
