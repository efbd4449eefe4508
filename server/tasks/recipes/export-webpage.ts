import { cp, mkdir, writeFile } from 'node:fs/promises'
import { join, parse, relative } from 'node:path'
import { parentPath } from '#common/paths.ts'
import type { ContentPath, FileRecord, SourceMedia } from '#common/records.ts'
import { demandWanted, untilUnwanted } from '../../media/aside.ts'
import { copyAllThumbsForFile, fullPathTo } from '../../media/thumbs/thumb-files.ts'
import { renderPage } from '../../page.ts'
import { visibleTo } from '../../rights/shown.ts'
import { runtime } from '../../runtime.ts'
import { copyInTurn } from '../../store/disk/aside.ts'
import { getFiles } from '../../store/file.ts'
import { getFolder } from '../../store/folder.ts'
import { getPathToMedia } from '../../store/paths.ts'
import { createZIPFromFolder } from '../../store/transfer/zip.ts'
import { optional, text } from '../instructions.ts'
import { recipe } from '../recipe.ts'

/** Parts of the client that an exported page carries inside itself. */
const left_out = ['build.js', 'bundle.js', 'assets', 'packed', '.vite']

/** Packs a publication with all it shows into an archive that opens without any server. */
export const loadPageAndExport = recipe(
  { public_address: optional(text) },
  async ({ path_to_folder, work_folder, report }, { public_address }) => {
    report(5)
    const folder = await getFolder({ path_to_folder })
    const embedded = await getFiles({ path_to_folder, embed_source: true })
    report(24)

    const { medias, rename } = nameMedias()
    const $files = embedded.map((file) => withOwnMedias(file, rename))
    const page = join(work_folder, 'page')
    await mkdir(join(page, 'medias'), { recursive: true })
    for (const [i, media] of [...medias.values()].entries()) {
      demandWanted()
      report(25 + (50 * i) / medias.size)
      await copyMedia(media, page)
    }
    report(76)
    const html = await renderPage({
      page_is_standalone_html: true,
      folder_data: visibleTo({}, { ...folder, $files }),
      stadia_maps_api_key: runtime.settings.stadia_maps_api_key,
      public_address,
    })
    await writeFile(join(page, 'index.html'), html)
    await copyClient(join(page, '_client'))
    report(80)
    const archive = await createZIPFromFolder({ full_path_to_folder: page, signal: untilUnwanted().signal })
    report(95)
    return archive
  },
)

interface NamedMedia {
  /** As it lies on this server. */
  source: FileRecord
  /** As it lies in the exported page. */
  exported: FileRecord
}

/**
 * In the exported page, medias of the project lie beside the publication's own, and each needs a name of its own, also
 * on computers for which `Hen.jpg` and `hen.jpg` are one.
 */
function nameMedias() {
  const medias = new Map<ContentPath, NamedMedia>()
  const taken = new Set<string>()

  function freeName(wanted: string) {
    const { name, ext } = parse(wanted)
    let free = wanted
    for (let i = 1; taken.has(free.toLowerCase()); i++) free = `${name}-${i}${ext}`
    taken.add(free.toLowerCase())
    return free
  }

  function rename(source: FileRecord): FileRecord {
    const known = medias.get(source.$path)
    if (known) return { ...source, ...namesOf(known.exported) }
    const name = source.$media_filename!
    const new_name = freeName(name)
    const $thumbs = renameThumbs(source.$thumbs, name, new_name)
    const exported = { ...source, $media_filename: new_name, $thumbs }
    medias.set(source.$path, { source, exported })
    return exported
  }

  return { medias, rename }
}

const namesOf = ({ $media_filename, $thumbs }: FileRecord) => ({ $media_filename, $thumbs })

/** Thumbnails are named after their media. */
const renameThumbs = ($thumbs: FileRecord['$thumbs'], name: string, new_name: string) =>
  $thumbs &&
  JSON.parse(JSON.stringify($thumbs), (_key, value) =>
    typeof value === 'string' && value.startsWith(`${name}.`) ? new_name + value.slice(name.length) : value,
  )

/** The record with the new names of all it shows: itself, the project's medias that it names, the ground of its map. */
function withOwnMedias(file: FileRecord, rename: (media: FileRecord) => FileRecord): FileRecord {
  const named = (media?: FileRecord) => (media?.$media_filename ? rename(media) : media)
  const shown = { ...named(file)! }
  if (Array.isArray(file.source_medias))
    shown.source_medias = file.source_medias.map((source: SourceMedia) =>
      source?._media ? { ...source, _media: named(source._media) } : source,
    )
  if (file._map_base_media) shown._map_base_media = named(file._map_base_media)
  return shown
}

async function copyMedia({ source, exported }: NamedMedia, page: string) {
  const path_to_folder = parentPath(source.$path)
  const [media_filename, new_filename] = [source.$media_filename!, exported.$media_filename!]
  await copyInTurn(getPathToMedia(path_to_folder, media_filename), join(page, 'medias', new_filename))
  if (typeof source.$thumbs !== 'object') return
  await copyAllThumbsForFile({
    full_path_to_thumb: fullPathTo(path_to_folder),
    full_path_to_new_thumb: join(page, 'thumbs'),
    media_filename,
    new_filename,
  })
}

async function copyClient(destination: string) {
  const client = join(runtime.appRoot, 'dist', 'client')
  await cp(client, destination, {
    recursive: true,
    filter: (file) => !left_out.includes(relative(client, file)),
  })
}
