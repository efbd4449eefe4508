import { lastSegment, parentPath } from '#common/paths.ts'
import type { MetaFilename, ModuleRecord, PublicationRecord } from '#common/publications.ts'
import type { ContentPath, Fields, FolderRecord, SourceMedia } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { getSourceMedia } from '@/core/medias/source-medias.ts'
import { getFromCache } from '@/core/rights.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import { insertBefore, without } from '@/kit/lists/order.ts'
import { changeList, placeBefore } from './change-list.ts'
import { getModulesForSection, type ModulesHolder } from './lookups.ts'

/** Changes say what went wrong by themselves; they reject so that nothing is built upon them. */

interface Place {
  publication: PublicationRecord
  section: ModulesHolder
}

/** Counted among the modules that are shown; those whose file is still under way keep their places. */
const shownNames = (place: Place) => getModulesForSection(place).map(({ meta_filename }) => meta_filename)

const changeModules = (
  section: ModulesHolder,
  step: (names: readonly MetaFilename[]) => readonly MetaFilename[] | undefined,
) => changeList({ record: section, field: 'modules_list', step })

/** Without an index, or past the last module, the names go last. */
export function insertModuleMetaFilenamesToList2({
  index = Infinity,
  meta_filenames,
  ...place
}: Place & { index?: number; meta_filenames: MetaFilename[] }) {
  const followers = shownNames(place).slice(index)
  return changeModules(place.section, (names) => {
    const missing = meta_filenames.filter((name) => !names.includes(name))
    return missing.length ? names.toSpliced(placeBefore(names, followers), 0, ...missing) : undefined
  })
}

/** The position is counted without the module itself. */
export function moveModuleTo2({
  meta_filename,
  new_position,
  ...place
}: Place & { meta_filename: MetaFilename; new_position: number }) {
  const followers = shownNames(place)
    .filter((name) => name !== meta_filename)
    .slice(new_position)
  return changeModules(place.section, (names) => {
    if (!names.includes(meta_filename)) return undefined
    const others = names.filter((name) => name !== meta_filename)
    return others.toSpliced(placeBefore(others, followers), 0, meta_filename)
  })
}

/** Lists a copy after its source; first when that has gone. */
export function duplicatePublicationMedia2({
  section,
  source_meta_filename,
  copy_meta_filename,
}: Place & { source_meta_filename: MetaFilename; copy_meta_filename: MetaFilename }) {
  return changeModules(section, (names) =>
    insertBefore(copy_meta_filename, names[names.indexOf(source_meta_filename) + 1])(names),
  )
}

/**
 * Takes a module off its list, after it went or was listed elsewhere; its file stays. Answers whether it was there.
 */
export const unlistModule = ({
  section,
  meta_filename,
}: Pick<Place, 'section'> & { meta_filename: MetaFilename }) => changeModules(section, without(meta_filename))

/**
 * Removes a module's file; with its content, also the medias that are its publication's own, unless something else
 * there shows them.
 */
export async function deleteModule({
  module,
  with_content,
}: {
  module: ModuleRecord
  with_content: boolean
}) {
  const publication_path = parentPath(module.$path)
  // A move that broke off left it in two sections: it only leaves the one.
  const name = lastSegment(module.$path)
  const sections = (getFromCache(publication_path)?.$files ?? []) as ModulesHolder[]
  if (sections.filter(({ modules_list }) => modules_list?.includes(name)).length > 1) return

  if (with_content) await deleteContentOf([module], publication_path)
  await telling(() => api.deleteItem({ path: module.$path }))
}

/** The same for many modules of one publication, in few requests. */
export async function deleteModules(modules: ModuleRecord[]) {
  if (!modules.length) return
  const publication_path = parentPath(modules[0]!.$path)
  await deleteContentOf(modules, publication_path)
  const meta_filenames = modules.map(({ $path }) => lastSegment($path))
  await telling(() => api.deleteItems({ path: publication_path, meta_filenames }))
}

/** Never fails: the modules go all the same. Their medias can wait, an empty frame would puzzle. */
async function deleteContentOf(modules: ModuleRecord[], publication_path: ContentPath) {
  const medias = modules.flatMap(({ source_medias }) => source_medias ?? []).map(withoutPath)
  const own = [...new Set(medias.flatMap(({ meta_filename }) => meta_filename ?? []))]
  const deletion = () => deleteOwnMedias({ publication_path, meta_filenames: own, except: modules })
  await telling(deletion).catch(() => {})
}

/** Removes medias of a publication that none of its files shows, but for those excepted. */
export async function deleteOwnMedias({
  publication_path,
  meta_filenames,
  except = [],
}: {
  publication_path: ContentPath
  meta_filenames: MetaFilename[]
  except?: ModuleRecord[]
}) {
  const unused = unnamedAmong(meta_filenames, getFromCache(publication_path), except)
  if (unused.length) await api.deleteItems({ path: publication_path, meta_filenames: unused })
}

/** Those that are there and that nothing else in the publication names. */
function unnamedAmong(
  meta_filenames: MetaFilename[],
  publication?: FolderRecord,
  except: { $path: ContentPath }[] = [],
) {
  const { $files = [], ...fields } = publication ?? { $path: '' }
  const excepted = new Set(except.map(({ $path }) => $path))
  // Modules name medias in their list, grids and tables deep inside.
  const others = [fields, ...$files]
    .filter(({ $path }) => !excepted.has($path))
    .map((record) => [record.$path, JSON.stringify(record)])
  return meta_filenames.filter((name) => {
    const path = `${fields.$path}/${name}`
    return (
      $files.some(({ $path }) => $path === path) &&
      !others.some(([other, text]) => other !== path && text!.includes(name))
    )
  })
}

/** Copies a module with the medias that are its publication's own; resolves with the copy's name. */
export async function duplicateModuleWithSourceMedias({
  og_module,
  addtl_meta_to_module = {},
}: {
  og_module: ModuleRecord
  addtl_meta_to_module?: Fields
}): Promise<MetaFilename> {
  const folder_path = parentPath(og_module.$path)
  const copies: MetaFilename[] = []

  async function copyOwn(source_media: SourceMedia): Promise<SourceMedia> {
    const reference = withoutPath(source_media)
    const media = reference.meta_filename && getSourceMedia({ source_media: reference, folder_path })
    if (!media) return reference
    const meta_filename = await api.copyFile({ path: media.$path })
    copies.push(meta_filename)
    return { ...reference, meta_filename }
  }

  return telling(async () => {
    try {
      const source_medias = []
      for (const source_media of og_module.source_medias ?? [])
        source_medias.push(await copyOwn(source_media))
      const new_meta = { source_medias, ...addtl_meta_to_module }
      return await api.copyFile({ path: og_module.$path, new_meta })
    } catch (error) {
      await discard({ publication_path: folder_path, meta_filenames: copies })
      throw error
    }
  })
}

/** Older publications name a media by its whole path. */
function withoutPath({ path, _media, ...reference }: SourceMedia): SourceMedia {
  if (!path) return reference
  const name = lastSegment(path)
  return path.includes('/publications/')
    ? { ...reference, meta_filename: name }
    : { ...reference, meta_filename_in_project: name }
}

/** Takes away again what was made for a change that failed, unless the change was made and only its answer got lost. */
export async function discard({
  publication_path,
  meta_filenames,
}: {
  publication_path: ContentPath
  meta_filenames: MetaFilename[]
}) {
  if (!meta_filenames.length) return
  try {
    const stored = await api.getFolder({ path: publication_path, as_stored: true })
    const unused = unnamedAmong(meta_filenames, stored)
    if (unused.length) await api.deleteItems({ path: publication_path, meta_filenames: unused })
  } catch (error) {
    console.warn('Left in the publication:', meta_filenames, error)
  }
}
