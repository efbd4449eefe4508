import { lastSegment } from '#common/paths.ts'
import type { MetaFilename } from '#common/publications.ts'
import type { Fields, FileRecord, SourceMedia } from '#common/records.ts'
import { readJSON } from '../../store/transfer/json.ts'

type Rename = (name: MetaFilename) => MetaFilename

/** Gives the fields of a publication's file that name medias of its project, with each name as `rename` has it. */
export function renameProjectMedias(file: FileRecord, rename: Rename): Fields {
  const { $content, map_base_media_filename, ...others } = file
  const fields = Object.fromEntries(Object.entries(others).filter(([name]) => !name.startsWith('$')))
  const renamed = renameWithin(fields, rename) as Fields
  if (map_base_media_filename) renamed.map_base_media_filename = rename(map_base_media_filename)
  if ($content) renamed.$content = renameInContent($content, rename)
  return Object.fromEntries(Object.entries(renamed).filter(([name, value]) => !isSame(value, file[name])))
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** Modules, areas of a grid, covers and the cells of a table hold such lists, each at its own depth. */
function renameWithin(value: unknown, rename: Rename): unknown {
  if (Array.isArray(value)) return value.map((entry) => renameWithin(entry, rename))
  if (typeof value !== 'object' || value === null) return value
  const entries = Object.entries(value).map(([name, held]) => {
    const is_list = name === 'source_medias' && Array.isArray(held)
    return [name, is_list ? held.map((source) => renameSource(source, rename)) : renameWithin(held, rename)]
  })
  return Object.fromEntries(entries)
}

/** In texts, people may have written anything there. */
function renameSource(source: SourceMedia | null, rename: Rename) {
  const { path, meta_filename_in_project: name, ...others } = source ?? {}
  if (name) return { ...source, meta_filename_in_project: rename(name) }
  // Older publications name a media by its whole path.
  if (typeof path === 'string' && path && !path.includes('/publications/'))
    return { ...others, meta_filename_in_project: rename(lastSegment(path)) }
  return source
}

/**
 * In the texts of books, a name after `./` is one of the publication's own, any other one of the project's. It is sought
 * only where a word begins: from each letter of a long one, it would take hours.
 */
const names_in_text = /(\.{0,2}\/)?(?<![^\s/():"'<>])([^\s/():"'<>]+\.meta\.txt)/g

function renameInContent(content: string, rename: Rename): string {
  if (!content.includes('.meta.txt')) return content
  if (/^\s*[[{]/.test(content))
    try {
      const table = readJSON(Buffer.from(content))
      const renamed = renameWithin(table, rename)
      return isSame(renamed, table) ? content : JSON.stringify(renamed)
    } catch {
      // no table, or none that anybody could show
    }
  return content.replace(names_in_text, (found, folder = '', name) =>
    folder === './' ? found : folder + rename(name),
  )
}

/** The medias of the project that a publication's file shows, each once, in the order in which they are met. */
export function projectMediasOf(file: FileRecord): Set<MetaFilename> {
  const names = new Set<MetaFilename>()
  renameProjectMedias(file, (name) => {
    names.add(name)
    return name
  })
  return names
}
