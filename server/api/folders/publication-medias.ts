import { CodedError, codeOf } from '#common/errors.ts'
import { folderAbove, joinPath, lastSegment } from '#common/paths.ts'
import type { LeftMedias, MetaFilename } from '#common/publications.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { admits, may } from '../../rights/allow.ts'
import type { Caller } from '../../rights/credentials.ts'
import { own_fields } from '../../rights/shown.ts'
import { giveWay } from '../../store/disk/slices.ts'
import * as store from '../../store/file.ts'
import { followFolders } from '../../store/folder.ts'
import { isMetaFilename } from '../../store/paths.ts'
import { tellFileArrived, tellFilesRemoved } from '../handling/tell.ts'
import { projectMediasOf, renameProjectMedias } from './media-references.ts'

/** The medias of its project that a publication shows, on their way to the project where it goes. */
export function mediasAlong(publication: ContentPath, project: ContentPath, caller: Caller) {
  const former_project = folderAbove(publication)!
  const folders = followFolders()
  /** Of each copy, by the name of its original. */
  const new_names = new Map<MetaFilename, MetaFilename>()
  const failures = new Map<MetaFilename, unknown>()
  let has_arrived = false

  /** Where the publication is by now, for as long as whoever takes it along may. */
  async function source() {
    const path_to_folder = folders.pathNow(publication)
    return path_to_folder && (await may('admin', { path_to_folder, person: caller.person }))
      ? path_to_folder
      : undefined
  }

  async function copy(name: MetaFilename) {
    // a text may name thousands that aren't there
    await giveWay()
    try {
      if (!(await source())) throw new CodedError('not_allowed')
      const [from, to] = [former_project, project].map(folders.pathNow)
      // others may have taken their places
      if (!from || !to) throw new CodedError('not_found')
      const copied = store.copyFile({
        path_to_meta: joinPath(from, name),
        path_to_destination_folder: to,
        left_out: own_fields,
        admit: admits('contribute', caller),
      })
      new_names.set(name, await copied)
    } catch (error) {
      failures.set(name, error)
    }
  }

  /** Copies them, also those that somebody adds to the publication meanwhile. */
  async function bring(): Promise<void> {
    const path_to_folder = await source()
    if (!path_to_folder) return
    const files = await store.getFiles({ path_to_folder })
    // nobody knows what it shows
    for (const { $path, $cant_be_read } of files)
      if ($cant_be_read) failures.set(lastSegment($path), new CodedError($cant_be_read))
    const isNew = (name: MetaFilename) => !new_names.has(name) && !failures.has(name)
    const names = new Set<MetaFilename>()
    for (const file of files) {
      await giveWay()
      for (const name of projectMediasOf(file)) if (isMetaFilename(name) && isNew(name)) names.add(name)
    }
    for (const name of names) await copy(name)
    if (names.size) await bring()
  }

  /** Those that can't be copied, unless they were removed from the project before. */
  function left(): LeftMedias | undefined {
    const left = [...failures].filter(([, error]) => codeOf(error) !== 'ENOENT')
    if (!left.length) return undefined
    return { medias: left.map(([name]) => name.replace(/\.meta\.txt$/, '')), code: codeOf(left[0]![1]) }
  }

  /** What stayed behind gets a name that no media has, or another one of that project would be shown in its place. */
  const newNameOf = (name: MetaFilename) => new_names.get(name) ?? (failures.has(name) ? `_${name}` : name)

  /** Has the publication that came there show the copies. */
  async function show(path_to_folder: ContentPath) {
    has_arrived = true
    for (const file of await store.getFiles({ path_to_folder })) {
      const data = renameProjectMedias(file, newNameOf)
      if (!Object.keys(data).length) continue
      await store
        .updateFile({ path_to_meta: file.$path, data })
        .catch((error) => dev.error(`${file.$path} still names medias of its former project:`, error))
    }
  }

  async function tell() {
    for (const name of new_names.values()) await tellFileArrived(joinPath(project, name), folders)
  }

  /** Unless the publication needs them there by now. */
  async function takeBack() {
    const place = folders.pathNow(project)
    if (has_arrived || !place || !new_names.size) return
    const copies = [...new_names.values()].map((name) => joinPath(place, name))
    for (const path_to_meta of copies)
      await store.removeFileForGood({ path_to_meta }).catch((error) => dev.error('Left over:', error))
    // somebody may have looked into the project meanwhile
    tellFilesRemoved(place, copies)
  }

  return { bring, left, show, tell, takeBack }
}
