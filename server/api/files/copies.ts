import { CodedError, codeOf, unless } from '#common/errors.ts'
import { joinPath } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { storeOpenTexts } from '../../live/text-relay.ts'
import { admits, may, mayFollow } from '../../rights/allow.ts'
import type { Caller } from '../../rights/credentials.ts'
import { admitsChange, demandOpenTopic } from '../../rights/messages.ts'
import { Refusal } from '../../rights/refusal.ts'
import { own_fields } from '../../rights/shown.ts'
import * as store from '../../store/file.ts'
import { followFolders, type Followed } from '../../store/folder.ts'
import { asRecord } from '../../store/transfer/json.ts'
import { action, named } from '../handling/action.ts'
import { signed, unsigned } from './messages.ts'
import { tellFileArrived, tellFileRemoved } from '../handling/tell.ts'

interface Source {
  path_to_meta: ContentPath
  caller: Caller
  folders: Followed
}

interface Copy {
  make: () => Promise<string>
  remove: (meta_filename: string) => Promise<unknown>
}

/**
 * Removes a file that was copied. If somebody has changed it meanwhile, the copy lacks that, and is made anew: it holds
 * all, or the file stays.
 */
async function move(source: Source, copy: Copy): Promise<string> {
  const { path_to_meta, caller, folders } = source
  await storeOpenTexts(path_to_meta)
  async function lastChange() {
    folders.demandThere(path_to_meta)
    // as a text: an archive may have brought a date that is none, which equals nothing
    return JSON.stringify((await store.readFileMeta(path_to_meta)).$date_modified)
  }
  const known = await lastChange()
  const copied = await copy.make()
  try {
    await store.removeFile({
      path_to_meta,
      async admit(path_to_folder) {
        await admitsChange(path_to_meta, caller)(path_to_folder)
        if ((await lastChange()) !== known) throw new CodedError('changed_meanwhile')
      },
    })
    return copied
  } catch (error) {
    await copy.remove(copied)
    if (codeOf(error) !== 'changed_meanwhile') throw error
    return move(source, copy)
  }
}

/** Whoever may read a file may copy it to where they contribute. With `remove_source`, it moves there. */
export const copyFile = action({
  event: 'copy_file',
  about: named('path_to_folder', 'meta_filename'),
  failure: ({ place }) => `Failed to copy file ${place.meta_filename} from ${place.path_to_folder}`,
  async run({ place, caller, body }) {
    const { person } = caller
    const { path_to_folder, path_to_meta, meta_filename } = place
    const path_to_destination_folder = String(body.path_to_destination_folder || path_to_folder)
    if (!(await may('contribute', { path_to_folder: path_to_destination_folder, person })))
      throw new CodedError('not_allowed_to_copy_to_folder')
    const new_meta = {
      ...unsigned(path_to_destination_folder, asRecord(body.new_meta)),
      ...signed(path_to_destination_folder, person),
    }
    const moves = body.remove_source === true
    if (moves) await admitsChange(path_to_meta, caller)(path_to_folder)
    const folders = followFolders()
    const make = () =>
      store.copyFile({
        path_to_meta,
        path_to_destination_folder,
        new_meta,
        left_out: own_fields,
        async admit(path_to_destination_folder) {
          await admits('contribute', caller)(path_to_destination_folder)
          await demandOpenTopic(path_to_folder, caller.person)
          // whoever knows the address of a file may read it, but not everybody may follow it to where its project went
          const source = folders.pathNow(path_to_folder)
          const has_moved = source && source !== path_to_folder
          if (has_moved && !(await mayFollow(source, caller.person)))
            throw new Refusal(404, 'not_found', `${path_to_meta} has left`)
        },
      })
    const remove = (copied: string) =>
      folders
        .stay(path_to_destination_folder, (place) => store.takeBackCopy(joinPath(place, copied)))
        .catch(unless('not_found'))
    const copied = moves ? await move({ path_to_meta, caller, folders }, { make, remove }) : await make()
    return {
      answer: { meta_filename: copied },
      details: { path_to_folder, path_to_destination_folder, meta_filename },
      async afterwards() {
        if (moves) tellFileRemoved(path_to_meta)
        await tellFileArrived(joinPath(path_to_destination_folder, copied), folders)
      },
    }
  },
})
