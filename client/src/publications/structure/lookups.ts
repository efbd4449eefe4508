import { lastSegment, parentPath } from '#common/paths.ts'
import type {
  MetaFilename,
  ModuleRecord,
  PublicationRecord,
  SectionEntry,
  SectionRecord,
} from '#common/publications.ts'
import type { FileRecord } from '#common/records.ts'
import { getSourceMedia } from '@/core/medias/source-medias.ts'

/** The fields that hold an ordered list of sections. */
export type SectionsGroup = 'sections_list'

/** Whatever keeps modules in order: a section, or a story without sections. */
export interface ModulesHolder {
  $path: string
  modules_list?: MetaFilename[]
  /** On what the places of its modules count. */
  map_baselayer?: string
}

export function findModuleFromMetaFilename({
  files,
  meta_filename,
}: {
  files?: FileRecord[]
  meta_filename: MetaFilename
}): ModuleRecord | undefined {
  return files?.find(({ $path }) => $path.endsWith(`/${meta_filename}`))
}

export function getSectionsList({
  publication,
  group,
}: {
  publication: PublicationRecord
  group: SectionsGroup
}): SectionEntry[] {
  const list = publication[group]
  return Array.isArray(list) ? list : []
}

/** Each once, however often somebody has listed it. Sections whose file hasn't arrived yet are left out. */
export function getSectionsWithProps({
  publication,
  group,
}: {
  publication: PublicationRecord
  group: SectionsGroup
}): SectionRecord[] {
  const found = filesByName(publication.$files)
  const names = getSectionsList({ publication, group }).map(({ meta_filename }) => meta_filename)
  return [...new Set(names)].flatMap((name) => found.get(name) ?? [])
}

/** The same of modules. */
export function getModulesForSection({
  publication,
  section,
}: {
  publication: PublicationRecord
  section?: ModulesHolder
}): { meta_filename: MetaFilename; _module: ModuleRecord }[] {
  const names = section?.modules_list
  if (!Array.isArray(names)) return []
  const found = filesByName(publication.$files)
  return [...new Set(names)].flatMap((meta_filename) => {
    const _module = found.get(meta_filename)
    return _module ? { meta_filename, _module } : []
  })
}

const filesByName = (files: FileRecord[] = []) =>
  new Map(files.map((file) => [lastSegment(file.$path), file]))

/** The oldest first; of modules that came at the same time, the last one first. */
export function getModulesForPage({
  modules,
  page_id,
}: {
  modules: ModuleRecord[]
  page_id: string
}): ModuleRecord[] {
  const age = ({ $date_uploaded }: ModuleRecord) => +new Date($date_uploaded ?? 0)
  return modules
    .filter((module) => module.page_id === page_id)
    .reverse()
    .sort((one, other) => age(one) - age(other))
}

/** The project's medias that one section and the others show; a media that is shown twice is named twice. */
export function getMediasAlreadyPresentInPublication({
  publication,
  sections,
  opened_section_meta_filename,
}: {
  publication: PublicationRecord
  sections: SectionRecord[]
  opened_section_meta_filename?: MetaFilename
}): { current: MetaFilename[]; other: MetaFilename[] } {
  const present = { current: [] as MetaFilename[], other: [] as MetaFilename[] }
  for (const section of sections) {
    const is_opened = lastSegment(section.$path) === opened_section_meta_filename
    const medias = getModulesForSection({ publication, section }).flatMap(
      ({ _module }) => _module.source_medias ?? [],
    )
    present[is_opened ? 'current' : 'other'].push(
      ...medias.flatMap(({ meta_filename_in_project }) => meta_filename_in_project ?? []),
    )
  }
  return present
}

/** False when the module can't show medias, nothing when its media isn't there. */
export function firstMedia(module?: ModuleRecord): FileRecord | false | undefined {
  if (!module || !Array.isArray(module.source_medias)) return false
  return getSourceMedia({ source_media: module.source_medias[0], folder_path: parentPath(module.$path) })
}
