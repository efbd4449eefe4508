import { lastSegment, parentPath } from '#common/paths.ts'
import type { MetaFilename, PublicationRecord } from '#common/publications.ts'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { projectMediasOf, renameProjectMedias } from './media-references.ts'

const projectOf = (publication_path: ContentPath) => parentPath(parentPath(publication_path))

/** The medias that a publication shows and that lie in its project, as far as they are still there. */
export async function linkedMedias(publication: PublicationRecord): Promise<MetaFilename[]> {
  const project = await api.getFolder({ path: projectOf(publication.$path) })
  const there = new Set(project.$files?.map(({ $path }) => lastSegment($path)))
  return projectMediasOf(await withTexts(publication.$files)).filter((name) => there.has(name))
}

/** Long texts don't come with their folder, and name medias too. */
async function withTexts(files: FileRecord[] = []): Promise<FileRecord[]> {
  const whole: FileRecord[] = []
  for (const file of files) {
    const is_missing = file.$content === undefined && ['text', 'table'].includes(file.$type ?? '')
    whole.push(is_missing ? { ...file, $content: await api.getText({ media: file }) } : file)
  }
  return whole
}

/**
 * Copies medias into the project to which a publication was copied, and has the copy show them there. Gives the names
 * of those that couldn't be copied, and why; the copy still names them as before.
 */
export async function bringMedias({
  names,
  publication,
  copy_path,
  onProgress,
}: {
  names: MetaFilename[]
  publication: PublicationRecord
  copy_path: ContentPath
  onProgress?: (copied: number) => void
}): Promise<{ names: MetaFilename[]; error?: unknown }> {
  const new_names = new Map<MetaFilename, MetaFilename>()
  const failed: { names: MetaFilename[]; error?: unknown } = { names: [] }
  for (const [place, name] of names.entries()) {
    onProgress?.(place)
    try {
      const new_name = await api.copyFile({
        path: `${projectOf(publication.$path)}/${name}`,
        path_to_destination_folder: projectOf(copy_path),
        new_meta: { group: `imported_from_${copy_path}` },
      })
      new_names.set(name, new_name)
    } catch (error) {
      failed.names.push(name)
      failed.error ??= error
    }
  }

  // All new names are known first: one may be the old name of another.
  const { $files = [] } = await api.getFolder({ path: copy_path })
  for (const file of await withTexts($files)) {
    const new_meta = renameProjectMedias(file, (name) => new_names.get(name) ?? name)
    if (Object.keys(new_meta).length) await api.updateMeta({ path: file.$path, new_meta })
  }
  return failed
}
