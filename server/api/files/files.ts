/*
 * Handles requests about files: upload, reading, changes, new thumbs and removal, singly or
 * several from one folder. Each action takes its paths from call.place, hands the work to the
 * store and returns an answer; changes are announced in an afterwards callback. Uploads, changes
 * and removals pass the store an admit function built from the caller instead of checking rights
 * themselves.
 */
import { CodedError, codeOf, type ErrorCode } from '#common/errors.ts'
import { isListChange } from '#common/list-changes.ts'
import { isChat, joinPath, parentPath } from '#common/paths.ts'
import { apart_header } from '#common/shared-texts.ts'
import { notices } from '../../notices.ts'
import { admits, may } from '../../rights/allow.ts'
import { admitsChange } from '../../rights/messages.ts'
import { Refusal } from '../../rights/refusal.ts'
import { asKnown, shownTo } from '../../rights/shown.ts'
import * as store from '../../store/file.ts'
import { followFolders } from '../../store/folder.ts'
import { textOf } from '../../store/records/memory.ts'
import { isMetaFilename } from '../../store/paths.ts'
import { action, named } from '../handling/action.ts'
import { namesIn, outcomeOf } from '../handling/batches.ts'
import { demandShort } from '../handling/body.ts'
import { longAnswer, momentOf } from '../handling/long-answers.ts'
import { signed, unsigned } from './messages.ts'
import { tellFileCreated, tellFileRemoved, tellFilesRemoved, tellFileUpdated } from '../handling/tell.ts'

export const uploadFile = action({
  event: 'upload_file',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to upload file to ${place.path_to_folder}`,
  async run(call) {
    const { caller, request } = call
    const { path_to_folder } = call.place
    const admin_meta = signed(path_to_folder, caller.person)
    // Taken before the upload begins, because the folder may move while the file arrives.
    // getFileWhereItIs needs it to find the file, and arrived_in is then read from the file's own
    // $path.
    const folders = followFolders()
    const admit = admits('contribute', caller)
    const { meta_filename } = await store
      .importFile({ path_to_folder, req: request, admin_meta, admit })
      .catch((error) => {
        // A refusal and any error with a code of its own pass through unchanged; only
        // unknown_error becomes upload_failed.
        if (error instanceof Refusal) throw error
        throw codeOf(error) === 'unknown_error' ? new CodedError('upload_failed', String(error)) : error
      })
    const path_to_meta = joinPath(path_to_folder, meta_filename)
    const file = await store.getFileWhereItIs(folders, path_to_meta)
    const arrived_in = parentPath(file.$path)
    return {
      answer: { uploaded_meta: await asKnown(file, path_to_meta, admit), meta_filename },
      details: { path_to_folder: arrived_in, file_title: file.title || meta_filename },
      afterwards: () => tellFileCreated(arrived_in, file),
    }
  },
})

export const getFile = action({
  event: 'get_file',
  about: named('path_to_meta'),
  failure: ({ place }) => `Failed to get file ${place.path_to_meta}`,
  any_origin: true,
  async run(call) {
    const { path_to_folder, path_to_meta } = call.place
    const { version } = call.request.query
    const chosen = typeof version === 'string' ? version : undefined
    const { person } = call.caller
    const in_time = momentOf(call)
    const write = async () => {
      const file = await store.getFile({ path_to_meta, in_time })
      // long ones keep others waiting, so they come once there are pictures
      const $archives = file.$media_filename ? await store.getArchives({ path_to_meta, chosen }) : []
      // whoever knows the address reads a text, but not what its writers took back
      const right = isChat(path_to_folder) ? 'admin' : 'contribute'
      // Lacking this right doesn't fail the request: the answer just comes without $archives.
      const tells_archives = await may(right, { path_to_folder, person })
      const [shown] = await shownTo(person, [file])
      const text = textOf(shown!)
      // The record is already JSON text, so the archives are spliced in without parsing it:
      // {"title":"a"} loses its last brace and becomes {"title":"a","$archives":[]}. This relies
      // on the text ending in that brace and holding at least one field.
      return Buffer.from(
        tells_archives ? `${text.slice(0, -1)},"$archives":${JSON.stringify($archives)}}` : text,
      )
    }
    return { json: await longAnswer(call, write) }
  },
})

export const updateFile = action({
  event: 'update_file',
  about: named('path_to_meta'),
  failure: ({ place }) => `Failed to update file ${place.path_to_meta}`,
  async run(call) {
    const { caller, body, request } = call
    const { path_to_folder, path_to_meta } = call.place
    const { headers } = request
    if (body.$media_filename) demandShort(call)
    const admit = admitsChange(path_to_meta, caller)
    // A list change names a field and what to do to it, so it returns here, before if-match and
    // the apart header are read.
    if (isListChange(body.changed_list)) {
      const { field, changes } = body.changed_list
      const changed_data = await store.changeList({ path_to_meta, field, changes, admit })
      return { answer: { status: 'ok', changed_data, path_to_meta } }
    }
    // Pages that were open before an update don't say it: unlike scripts, browsers name the origin of a change.
    const apart = headers[apart_header] ?? (headers['if-match'] && headers.origin ? 'no' : undefined)
    // An explicit header wins. Without it, if-match together with an origin counts as 'no' and
    // makes this true; a script that sends if-match but no origin leaves apart undefined, so this
    // is false.
    const is_shared = apart === 'no'
    // In a chat, unsigned drops $authors and $media_filename from the body, so such fields are
    // ignored while the rest is still stored.
    const changed_data = await store.updateFile({
      path_to_meta,
      data: unsigned(path_to_folder, body),
      known: headers['if-match'],
      is_shared,
      admit,
    })
    // Tested by presence, not by value, so that emptying a text is noticed too: null goes out as
    // ''.
    if ('$content' in changed_data)
      notices.emit('textStored', path_to_meta, String(changed_data.$content ?? ''), is_shared)
    return {
      answer: { status: 'ok', changed_data, path_to_meta },
      afterwards: () => tellFileUpdated(path_to_meta, changed_data),
    }
  },
})

export const regenerateThumbs = action({
  event: 'regenerate_thumbs',
  about: named('path_to_meta'),
  failure: ({ place }) => `Failed to regenerate thumbs for ${place.path_to_meta}`,
  tells_more: true,
  async run({ place: { path_to_meta } }) {
    const changed_data = await store.regenerateThumbs({ path_to_meta }).catch((error) => {
      throw codeOf(error) === 'unknown_error'
        ? new CodedError('failed_to_regenerate_thumbs', (error as Error).message)
        : error
    })
    return {
      answer: { status: 'ok' },
      afterwards: () => tellFileUpdated(path_to_meta, changed_data),
    }
  },
})

export const removeFile = action({
  event: 'remove_file',
  about: named('path_to_folder', 'meta_filename'),
  failure: ({ place }) => `Failed to remove file ${place.meta_filename} from ${place.path_to_folder}`,
  async run({ place: { path_to_meta }, caller }) {
    await store.removeFile({ path_to_meta, admit: admitsChange(path_to_meta, caller) })
    return {
      answer: { status: 'ok' },
      afterwards: () => tellFileRemoved(path_to_meta),
    }
  },
})

export const removeFiles = action({
  event: 'remove_files',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to remove files from ${place.path_to_folder}`,
  async run({ place: { path_to_folder }, caller, body }) {
    // The list is checked before the loop starts, so an error thrown here ends the request with
    // nothing removed.
    const names = namesIn(body.meta_filenames, 100, isMetaFilename, 'invalid_meta_filenames')
    const success: string[] = []
    const failed: { meta_filename: string; code: ErrorCode }[] = []
    // One after the other, each with its own check, and a failure doesn't stop the rest: if b is
    // refused among a, b and c, success holds a and c, and failed holds b with its code.
    for (const meta_filename of names) {
      try {
        const path_to_meta = joinPath(path_to_folder, meta_filename)
        await store.removeFile({ path_to_meta, admit: admitsChange(path_to_meta, caller) })
        success.push(meta_filename)
      } catch (error) {
        failed.push({ meta_filename, code: codeOf(error) })
      }
    }
    const paths_to_meta = success.map((name) => joinPath(path_to_folder, name))
    return {
      answer: { success, failed },
      outcome: outcomeOf(success, failed),
      details: { path_to_folder, success, failed },
      afterwards() {
        // One announcement covers the whole batch, and there is none if nothing was removed.
        if (paths_to_meta.length > 0) tellFilesRemoved(path_to_folder, paths_to_meta)
      },
    }
  },
})
