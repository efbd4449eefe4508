import { copyFile, cp, mkdir, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { parentPath } from '#common/paths.ts'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { copyAllThumbsForFile, fullPathTo } from '../../media/thumbs/thumb-files.ts'
import { renderPage } from '../../page.ts'
import { runtime } from '../../runtime.ts'
import { getFiles } from '../../store/file.ts'
import { getFolder } from '../../store/folder.ts'
import { getPathToMedia } from '../../store/paths.ts'
import { createZIPFromFolder } from '../../store/transfer/zip.ts'
import { recipe } from '../recipe.ts'

/** Parts of the client that an exported page carries inside itself. */
const left_out = ['build.js', 'bundle.js', 'assets', '.vite']

/** Packs a publication with all it shows into an archive that opens without any server. */
export const loadPageAndExport = recipe({}, async ({ path_to_folder, work_folder, report }) => {
  report(5)
  const folder = await getFolder({ path_to_folder })
  const $files = await getFiles({ path_to_folder, embed_source: true })
  report(24)

  const page = join(work_folder, 'page')
  await mkdir(join(page, 'medias'), { recursive: true })
  for (const [i, file] of $files.entries()) {
    report(25 + (50 * i) / $files.length)
    for (const media of mediaOf(file)) await copyMedia(media, page)
  }
  report(76)
  const html = await renderPage({
    page_is_standalone_html: true,
    folder_data: { ...folder, $files },
    stadia_maps_api_key: runtime.settings.stadia_maps_api_key,
  })
  await writeFile(join(page, 'index.html'), html)
  await copyClient(join(page, '_client'))
  report(80)
  const archive = await createZIPFromFolder({ full_path_to_folder: page })
  report(95)
  return archive
})

/** The media that a record shows: its own, those of the project that it names, and the ground of its map. */
function mediaOf(file: FileRecord): FileRecord[] {
  const sources: SourceMedia[] = Array.isArray(file.source_medias) ? file.source_medias : []
  const named = [...sources.map((source) => source?._media), file._map_base_media, file]
  return named.filter((media): media is FileRecord => Boolean(media?.$media_filename))
}

async function copyMedia({ $path, $media_filename, $thumbs }: FileRecord, page: string) {
  const path_to_folder = parentPath($path)
  const media_filename = $media_filename!
  await copyFile(getPathToMedia(path_to_folder, media_filename), join(page, 'medias', media_filename))
  if (typeof $thumbs !== 'object') return
  await copyAllThumbsForFile({
    full_path_to_thumb: fullPathTo(path_to_folder),
    full_path_to_new_thumb: join(page, 'thumbs'),
    media_filename,
  })
}

async function copyClient(destination: string) {
  const client = join(runtime.appRoot, 'dist', 'client')
  await cp(client, destination, {
    recursive: true,
    filter: (file) => !left_out.includes(relative(client, file)),
  })
}
