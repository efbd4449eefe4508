import { computed, type ComputedRef } from 'vue'
import { lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, FileRecord, SourceMedia } from '#common/records.ts'
import { getFromCache } from '../rights.ts'
import { app_infos } from '../page/app-infos.ts'

/** The media that a module of a publication points at: its record, or a notice whose `$status` is `missing`. */
export function getSourceMedia({
  source_media,
  folder_path,
}: {
  source_media?: SourceMedia
  /** The publication that holds the module. */
  folder_path: ContentPath
}): FileRecord | undefined {
  if (!source_media) return undefined
  const { _media, meta_filename, meta_filename_in_project, path } = source_media
  const project_path = parentPath(parentPath(folder_path))
  if (_media) return _media
  if (meta_filename) return getMediaInFolder({ folder_path, meta_filename })
  if (meta_filename_in_project)
    return getMediaInFolder({ folder_path: project_path, meta_filename: meta_filename_in_project })
  if (path)
    return getMediaInFolder({
      folder_path: path.includes('publications') ? folder_path : project_path,
      meta_filename: lastSegment(path),
    })
}

type Files = FileRecord[]
const by_path = new WeakMap<Files, ComputedRef<Map<ContentPath, FileRecord>>>()

/** A publication asks for each of its medias; the map is made anew only when files come or go. */
function filesByPath(files: Files) {
  const known = by_path.get(files)
  if (known) return known.value
  const made = computed(() => new Map(files.map((file) => [file.$path, file])))
  by_path.set(files, made)
  return made.value
}

/** A file of a folder that the client holds. */
export function getMediaInFolder({
  path_to_source_media_meta = '',
  folder_path = parentPath(path_to_source_media_meta),
  meta_filename = lastSegment(path_to_source_media_meta),
}: {
  folder_path?: ContentPath
  meta_filename?: string
  path_to_source_media_meta?: ContentPath
}): FileRecord | undefined {
  const folder = app_infos.page_is_standalone_html ? window.folder_data : getFromCache(folder_path)
  const files = folder && '$files' in folder ? folder.$files : undefined
  return files && filesByPath(files).get(`${folder_path}/${meta_filename}`)
}

/** Every media that the areas of a grid show, each once. */
export function getGridEmbeddedSourceMedias({
  grid_areas = [],
}: {
  grid_areas?: { source_medias?: SourceMedia[] }[]
}): SourceMedia[] {
  const found = new Map<string, SourceMedia>()
  for (const source_media of grid_areas.flatMap((area) => area.source_medias ?? [])) {
    const key = sourceKey(source_media)
    const { _media, ...reference } = source_media
    if (key && !found.has(key)) found.set(key, reference)
  }
  return [...found.values()]
}

/** Tells which media an entry names; the same for every entry that names it. */
export function sourceKey({ meta_filename_in_project, meta_filename, path }: SourceMedia) {
  if (meta_filename_in_project) return `project:${meta_filename_in_project}`
  if (meta_filename) return `publication:${meta_filename}`
  return path && `path:${path}`
}
