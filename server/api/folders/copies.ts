import { CodedError, unless } from '#common/errors.ts'
import { folderAbove, isAccount, lastSegment, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { notices } from '../../notices.ts'
import { admits, may, mayFind, mayOpen } from '../../rights/allow.ts'
import { admitsFields, admitsNew, demandAddition } from '../../rights/open-lists.ts'
import { Refusal } from '../../rights/refusal.ts'
import { endFormerLoginsOf } from '../../rights/tokens.ts'
import * as store from '../../store/folder.ts'
import { asRecord } from '../../store/transfer/json.ts'
import { action, named } from '../handling/action.ts'
import type { Call } from '../handling/router.ts'
import { tellFolderCreated, tellFolderRemoved, tellFolderUpdated } from '../handling/tell.ts'
import { mediasAlong } from './publication-medias.ts'

/** Where a copy goes: the type that the body names, or the source's own. */
function destinationOf({ place, body }: Call): ContentPath {
  const { path_to_destination_type } = body
  return typeof path_to_destination_type === 'string' && path_to_destination_type
    ? path_to_destination_type
    : place.path_to_type
}

const mayCreateIn = (path_to_type: ContentPath, person: ContentPath | undefined) =>
  may('create', { path_to_folder: parentPath(path_to_type), path_to_type, person })

async function copy(
  call: Call,
  path_to_destination_type: ContentPath,
  is_copy_or_move: 'copy' | 'move',
  {
    added = {},
    ...how
  }: { added?: Fields } & Pick<Parameters<typeof store.copyFolder>[0], 'finds' | 'fit'> = {},
) {
  const { person } = call.caller
  const { path_to_folder } = call.place
  // a second one would open with the password that somebody knew, and tell the mail address
  if (isAccount(path_to_folder)) throw new Refusal(403, 'not_allowed', 'Accounts are not copied')
  const new_meta = { ...asRecord(call.body.new_meta), ...added }
  const stored = await store.readFolderMeta(path_to_folder)
  await demandAddition(path_to_destination_type, { ...stored, ...new_meta }, call.caller)
  return store.copyFolder({
    path_to_source_folder: path_to_folder,
    path_to_destination_type,
    new_meta,
    is_copy_or_move,
    ...how,
    async admit(path_to_type, path_to_folder) {
      await admitsNew(call.caller)(path_to_type)
      if (!how.finds) await admits('admin', call.caller)(path_to_folder)
      // they may have been given its address
      else if (!(await mayOpen({ path_to_folder, person }))) throw new Refusal(401, 'folder_private')
      else await demandRemixable(path_to_folder)
    },
  })
}

/** What a publication shows of its project, when it goes to another one and shall have it there. */
function linkedMedias({ place, body, caller }: Call, path_to_destination_type: ContentPath) {
  const types = new Set([place.path_to_type, path_to_destination_type])
  const are_projects = [...types].every((type) => lastSegment(type) === 'publications')
  if (body.with_medias !== true || !are_projects || types.size < 2) return undefined
  return mediasAlong(place.path_to_folder, parentPath(path_to_destination_type), caller)
}

/** Without the publication, nobody needs its medias there. */
async function orTakeBack<Result>(medias: ReturnType<typeof linkedMedias>, work: Promise<Result>) {
  try {
    return await work
  } catch (error) {
    await medias?.takeBack()
    throw error
  }
}

async function move(call: Call, path_to_destination_type: ContentPath) {
  const { place, body, caller } = call
  const { path_to_folder } = place
  const new_meta = asRecord(body.new_meta)
  if (path_to_destination_type === place.path_to_type) {
    const admit = admitsFields(new_meta, caller)
    const settle = endFormerLoginsOf(path_to_folder, { except: caller.token })
    const changed = await store.updateFolder({ path_to_folder, data: new_meta, admit, settle })
    return {
      answer: { copy_folder_path: path_to_folder },
      afterwards() {
        tellFolderUpdated(path_to_folder, changed)
        notices.emit('rightsEnded', path_to_folder)
      },
    }
  }
  const medias = linkedMedias(call, path_to_destination_type)
  const moving = store.moveFolder({
    path_to_folder,
    path_to_destination_type,
    new_meta,
    fit: medias?.fit,
    async admit(path_to_type) {
      await admits('admin', caller)(path_to_folder)
      await admitsNew(caller)(path_to_type)
      const left = medias?.left()
      if (left) throw new CodedError(left.code, `Can't copy ${left.medias.join()}`, { left })
    },
  })
  const moved_to = await orTakeBack(medias, moving)
  return {
    answer: { copy_folder_path: moved_to },
    details: { path_to_source_folder: path_to_folder, path_to_destination_type, moved_to },
    async afterwards() {
      await tellFolderCreated(moved_to)
      tellFolderRemoved(path_to_folder)
      await medias?.tell()
      await followFolder(path_to_folder, moved_to)
    },
  }
}

/** Whether anybody finds the folder in the list that it is in, so that others may name its place. */
const isListedForAll = (path_to_folder: ContentPath) =>
  mayOpen({ path_to_folder: folderAbove(path_to_folder) ?? ROOT, person: undefined })

/** Topics stay linked to a project that went elsewhere. Who may open it where nobody else may look still gets there. */
async function followFolder(path_to_folder: ContentPath, moved_to: ContentPath) {
  if (!(await isListedForAll(moved_to))) return
  const isLinked = ({ linked_project_path }: Fields) => linked_project_path === path_to_folder
  for (const topic of (await store.lookAtFolders('chats')).filter(isLinked)) {
    const admin_meta = (stored: Fields) => (isLinked(stored) ? { linked_project_path: moved_to } : {})
    tellFolderUpdated(topic.$path, await store.updateFolder({ path_to_folder: topic.$path, admin_meta }))
  }
}

/**
 * With `remove_source`, the folder itself goes there; a move without it is a copy that keeps its name. A publication
 * goes to another project `with_medias` that it shows of its own: all of them, or it doesn't move.
 */
export const copyFolder = action({
  event: 'copy_folder',
  about: named('path_to_folder'),
  failure: () => 'Failed to copy content',
  async run(call) {
    const { place, caller, body } = call
    const path_to_destination_type = destinationOf(call)
    if (
      path_to_destination_type !== place.path_to_type &&
      !(await mayCreateIn(path_to_destination_type, caller.person))
    )
      throw new CodedError('not_allowed_to_copy_folder')
    if (body.remove_source === true) return move(call, path_to_destination_type)
    const is_copy_or_move = body.is_copy_or_move ?? 'copy'
    const how = is_copy_or_move === 'copy' ? 'copy' : 'move'
    const medias = linkedMedias(call, path_to_destination_type)
    const copying = copy(call, path_to_destination_type, how, { fit: medias?.fit })
    const copy_folder_path = await orTakeBack(medias, copying)
    return {
      answer: { copy_folder_path, left: medias?.left() },
      details: {
        path_to_source_folder: place.path_to_folder,
        path_to_destination_type,
        copy_folder_path,
        is_copy_or_move,
      },
      async afterwards() {
        await tellFolderCreated(copy_folder_path)
        await medias?.tell()
      },
    }
  },
})

async function demandRemixable(path_to_folder: ContentPath) {
  const { $can_be_remixed } = await store.readFolderMeta(path_to_folder)
  if ($can_be_remixed !== true) throw new CodedError('source_folder_not_open_to_remix')
}

/** The latest that a project names. Its record must have room for the words of its own people, however many remix it. */
const most_remixes = 50

export const remixFolder = action({
  event: 'remix_folder',
  about: named('path_to_folder'),
  failure: () => 'Failed to remix folder',
  async run(call) {
    const { path_to_folder } = call.place
    await demandRemixable(path_to_folder)
    const path_to_destination_type = destinationOf(call)
    if (!(await mayCreateIn(path_to_destination_type, call.caller.person)))
      throw new CodedError('destination_folder_not_open_to_user_contribution')

    // the source's people decide what others see of it, and what was removed stays removed
    const finds = async (path_to_folder: ContentPath) =>
      (await mayFind({ path_to_folder, person: call.caller.person }).catch(unless('ENOENT'))) === true
    // by the address of a closed place, whoever sees the remix would read what is written there in files of the same names
    const is_told = await isListedForAll(path_to_folder)
    const { pathNow } = store.followFolders()
    const remix_folder_path = await copy(call, path_to_destination_type, 'copy', {
      added: { $is_remix_of: is_told ? path_to_folder : '' },
      finds,
    })
    return {
      answer: { remix_folder_path },
      details: { path_to_source_folder: path_to_folder, path_to_destination_type, remix_folder_path },
      async afterwards() {
        await tellFolderCreated(remix_folder_path)
        if (!(await isListedForAll(remix_folder_path))) return
        // while it was copied, another project may have taken its address
        const source = pathNow(path_to_folder)
        if (!source) return
        const changed = await store.updateFolder({
          path_to_folder: source,
          admin_meta: ({ $list_of_remixes: others }) => ({
            $list_of_remixes: [...(Array.isArray(others) ? others : []), remix_folder_path].slice(
              -most_remixes,
            ),
          }),
        })
        // those before may lie where it has closed since
        tellFolderUpdated(source, { ...changed, $list_of_remixes: [remix_folder_path] })
      },
    }
  },
})
