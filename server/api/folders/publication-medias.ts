import { CodedError, codeOf } from '#common/errors.ts'
import { folderAbove, joinPath } from '#common/paths.ts'
import type { LeftMedias, MetaFilename } from '#common/publications.ts'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { admits, may } from '../../rights/allow.ts'
import type { Caller } from '../../rights/credentials.ts'
import { own_fields } from '../../rights/shown.ts'
import { giveWay } from '../../store/disk/slices.ts'
import * as store from '../../store/file.ts'
import type { Fit } from '../../store/files/fit.ts'
import { followFolders } from '../../store/folder.ts'
import { isMetaFilename } from '../../store/paths.ts'
import { tellFileArrived, tellFilesRemoved } from '../handling/tell.ts'
import { projectMediasOf, renameProjectMedias } from './media-references.ts'

/** The medias of its project that a publication shows, on their way to the project where it goes. */
export function mediasAlong(publication: ContentPath, project: ContentPath, caller: Caller) {
  const former_project = folderAbove(publication)!
  const folders = followFolders()
  const copies = new Map<MetaFilename, Promise<void>>()
  /** Of each copy, by the name of its original. */
  const new_names = new Map<MetaFilename, MetaFilename>()
  const failures = new Map<MetaFilename, unknown>()

  /**
   * Where both projects are by now, for as long as the publication is in the one and whoever takes it along may. A project that
   * is just moving is waited for: nothing is found there, and whatever shows a media would be left out.
   */
  const places = () =>
    folders.stay(publication, async (path_to_folder): Promise<[from: ContentPath, to: ContentPath]> => {
      const [from, to] = [former_project, project].map(folders.pathNow)
      if (!from || !to || folderAbove(path_to_folder) !== from) throw new CodedError('not_found')
      if (!(await may('admin', { path_to_folder, person: caller.person })))
        throw new CodedError('not_allowed')
      return [from, to]
    })

  async function copy(name: MetaFilename) {
    // a text may name thousands that aren't there
    await giveWay()
    const [from, to] = await places()
    try {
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

  /** Copies what a record or a text shows, and names the copies there. */
  const fit: Fit = async (fields, { is_removed, at_once }) => {
    const file = fields as FileRecord
    for (const name of is_removed ? [] : projectMediasOf(file)) {
      if (!isMetaFilename(name)) continue
      if (!copies.has(name)) {
        if (at_once) throw new CodedError('changed_meanwhile')
        copies.set(name, copy(name))
      }
      await copies.get(name)
    }
    return renameProjectMedias(file, newNameOf)
  }

  /** What stays behind gets a name that no media has, or another one of that project would be shown in its place. */
  const newNameOf = (name: MetaFilename) => new_names.get(name) ?? (isMetaFilename(name) ? `_${name}` : name)

  /** Those that can't be copied, unless they were removed from the project before. */
  function left(): LeftMedias | undefined {
    const left = [...failures].filter(([, error]) => codeOf(error) !== 'ENOENT')
    if (!left.length) return undefined
    return { medias: left.map(([name]) => name.replace(/\.meta\.txt$/, '')), code: codeOf(left[0]![1]) }
  }

  async function tell() {
    for (const name of new_names.values()) await tellFileArrived(joinPath(project, name), folders)
  }

  async function takeBack() {
    // there may be thousands, and meanwhile another project at this address, with photos of the same names
    for (const name of new_names.values())
      await folders
        .stay(project, (place) => store.takeBackCopy(joinPath(place, name)))
        .catch((error) => dev.error('Left over:', error))
    const place = folders.pathNow(project)
    if (!place || !new_names.size) return
    const copies = [...new_names.values()].map((name) => joinPath(place, name))
    // somebody may have looked into the project meanwhile
    tellFilesRemoved(place, copies)
  }

  return { fit, left, tell, takeBack }
}
