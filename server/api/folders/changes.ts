/*
 * Creates, imports, changes and removes folders. The actions give the store admit functions, which
 * check the caller's rights when the store calls them, and some add a settle function that ends
 * logins. Whatever could leave the instance without an administrator runs inside inTurnOfAdmins,
 * so that the check and the change belong together. History and announcements follow in
 * afterwards, once the store is done.
 */
import { isWithin, joinPath, lastSegment, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { mayEndRights } from '../../live/changed-rights.ts'
import { inBackground } from '../../log/background.ts'
import { notices } from '../../notices.ts'
import { demandAdministrator, inTurnOfAdmins, lastAdministratorAmong } from '../../rights/administrators.ts'
import { admits, may } from '../../rights/allow.ts'
import { demandOpenMedia } from '../../rights/medias.ts'
import { admitsFields, admitsNew, demandAddition, demandRoom } from '../../rights/open-lists.ts'
import { Refusal } from '../../rights/refusal.ts'
import { shownTo } from '../../rights/shown.ts'
import { endFormerLoginsOf, endLogins, noteGiven } from '../../rights/tokens.ts'
import * as store from '../../store/folder.ts'
import { appendCreated, appendUpdated } from '../../store/history.ts'
import { getPathToMeta, isFolderSlug } from '../../store/paths.ts'
import { action, named } from '../handling/action.ts'
import { namesIn, outcomeOf } from '../handling/batches.ts'
import { demandShort } from '../handling/body.ts'
import { tellFolderCreated, tellFolderRemoved, tellFolderUpdated } from '../handling/tell.ts'

/**
 * Used on raw request bodies too, where title can be of any type; an empty one also counts as
 * untitled.
 */
const titleOf = ({ title }: { title?: unknown }) => (typeof title === 'string' && title ? title : 'untitled')

export const createFolder = action({
  event: 'create_folder',
  about: ({ place: { path_to_type }, body }) => ({ path_to_type, folder_title: titleOf(body) }),
  failure: ({ place, body }) => `Failed to create "${titleOf(body)}" folder in ${place.path_to_type}`,
  async run(call) {
    const { place, caller, body } = call
    const { path_to_type } = place
    // The signup password counts for demandAddition, which gets the whole body, but is kept out of
    // the data to be stored.
    const { signup_password: _given, ...data } = body
    await demandAddition(path_to_type, body, caller)
    const new_folder_slug = await store.createFolder({
      path_to_type,
      data,
      admit: admitsNew(caller),
    })
    const path_to_folder = joinPath(path_to_type, new_folder_slug)
    return {
      answer: { new_folder_slug },
      details: { path_to_folder, folder_title: titleOf(data) },
      afterwards() {
        // Not awaited: the announcement goes out without waiting for the history, and a failure to
        // write it doesn't undo the creation.
        const history = rememberCreation(path_to_folder, caller.person)
        inBackground('Failed to write creation history', history)
        return tellFolderCreated(path_to_folder)
      },
    }
  },
})

/**
 * Reads the folder again, so that the history starts from the stored record and not from what the
 * request sent.
 */
async function rememberCreation(path_to_folder: ContentPath, author_path: ContentPath | undefined) {
  await appendCreated({ path_to_folder, meta: await store.getFolder({ path_to_folder }), author_path })
}

export const importFolder = action({
  event: 'import_folder',
  about: named('path_to_type'),
  failure: ({ place }) => `Failed to import folder into ${place.path_to_type}`,
  async run(call) {
    const { place, caller, request } = call
    const { path_to_type } = place
    // whoever packs an archive could sign what others never said
    if (path_to_type === 'chats') throw new Refusal(403, 'not_allowed', 'Topics are not imported')
    // Settled before the upload, since the store takes it as an argument. If it was true, admit
    // demands the same right again; if false, gaining the right meanwhile changes nothing.
    const is_believed = await may('admin', { path_to_folder: ROOT, person: caller.person })
    const path_to_new_folder = await store.importFolder({
      path_to_type,
      req: request,
      is_believed,
      async admit(path_to_type, { form, meta }) {
        await admitsNew(caller)(path_to_type)
        // it says who wrote what, and may have taken hours to arrive
        if (is_believed) await admits('admin', caller)(ROOT)
        if (form) await demandAddition(path_to_type, form, caller)
        if (meta) await demandRoom(path_to_type, meta, caller)
      },
    })
    const folder = await store.getFolder({ path_to_folder: path_to_new_folder })
    const [new_folder_meta] = await shownTo(caller.person, [folder])
    return {
      answer: { new_folder_meta },
      details: { path_to_new_folder, folder_title: titleOf(folder) },
      afterwards: () => tellFolderCreated(path_to_new_folder),
    }
  },
})

export const updateFolder = action({
  event: 'update_folder',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to update folder ${place.path_to_folder}`,
  async run(call) {
    const { place, caller, body, request } = call
    const { path_to_folder } = place
    // A bare ?cover with no value counts as well, because only a missing parameter is undefined.
    const sets_cover = request.query.cover !== undefined
    if (sets_cover && body.path_to_meta) demandShort(call)
    // The folder may have another path by the time the store calls admit. The last path given
    // there is the one that history and announcements use.
    let path_now = path_to_folder
    let ends_rights = false
    // also where the cover lands: the topic of its picture may have closed while it was made
    async function admit(path_to_folder: ContentPath) {
      path_now = path_to_folder
      if (sets_cover && body.path_to_meta) await demandMeta(String(body.path_to_meta), caller.person)
      await admitsFields(body, caller)(path_to_folder)
      // Stays true once set, even if admit runs again for another path.
      ends_rights ||= await mayEndRights(path_to_folder, body)
    }

    // a picture comes as a form, which leaves the body empty
    const names_cover = Object.keys(body).length > 0 ? 'path_to_meta' in body : request
    const tellEnded = () => ends_rights && notices.emit('rightsEnded', path_now)
    const save = () =>
      store
        .updateFolder({
          path_to_folder,
          data: body,
          known: request.headers['if-match'],
          update_cover_req: sets_cover && names_cover,
          admit,
          settle: endFormerLoginsOf(path_to_folder, { except: caller.token }),
        })
        .catch((error) => {
          // a cover fails when all else is stored
          tellEnded()
          throw error
        })
    // Changing the administrators takes its turn with the removals below, so none of them can come
    // between the check and the save.
    const changed_data =
      path_to_folder === ROOT && '$admins' in body
        ? await inTurnOfAdmins([ROOT], async () => {
            await demandAdministrator(body.$admins)
            return save()
          })
        : await save()
    // or whoever changes it since somebody guesses would wait behind them
    const { general_password } = changed_data
    if (general_password && caller.token) noteGiven(caller.token, String(general_password))
    return {
      answer: { status: 'ok', changed_data, path_to_folder },
      afterwards() {
        // What the schema doesn't know was not stored either. A cover's media may lie where others may not look.
        const isOwnMedia = (value: unknown) => isWithin(String(value || path_to_folder), path_to_folder)
        // Keeps what the store reports as changed: if the body has title and an unknown field,
        // only title stays. The cover's path isn't judged by changed_data but by where the media
        // lies, and an empty one counts as the folder's own path.
        const isTold = ([name, value]: [string, unknown]) =>
          name in changed_data || (sets_cover && name === 'path_to_meta' && isOwnMedia(value))
        const data = Object.fromEntries(Object.entries(body).filter(isTold))
        const history = appendUpdated({ path_to_folder: path_now, data, author_path: caller.person })
        inBackground('Failed to append update history', history)
        tellFolderUpdated(path_now, changed_data)
        tellEnded()
      },
    }
  },
})

/** A cover may come from any media that its maker sees; what names none is refused before anything changes. */
async function demandMeta(path_to_meta: ContentPath, person: ContentPath | undefined) {
  // Called only to see whether it throws; the result isn't used. This comes first, so
  // demandOpenMedia never gets a path that names no meta file.
  try {
    getPathToMeta(path_to_meta)
  } catch {
    throw new Refusal(400, 'invalid_filename')
  }
  await demandOpenMedia(path_to_meta, person)
}

export const removeFolder = action({
  event: 'remove_folder',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to remove folder ${place.path_to_folder}`,
  status: 404,
  async run(call) {
    const { path_to_folder } = call.place
    const { caller } = call
    // Check and removal share one turn. Otherwise, with two administrators left and both being
    // removed at once, each check could still count the other, and none would remain.
    await inTurnOfAdmins([path_to_folder], async () => {
      if (await lastAdministratorAmong([path_to_folder]))
        throw new Refusal(400, 'instance_needs_admin', `${path_to_folder} is the last administrator`)
      await store.removeFolder({ path_to_folder, admit: admits('admin', caller), settle: endLogins })
    })
    return {
      answer: { status: 'ok' },
      afterwards: () => tellFolderRemoved(path_to_folder),
    }
  },
})

export const removeFolders = action({
  event: 'remove_folders',
  about: named('path_to_type'),
  failure: ({ place }) => `Failed to remove folders of ${place.path_to_type}`,
  async run(call) {
    const { path_to_type } = call.place
    const { caller, body } = call
    const folder_slugs = namesIn(body.folder_slugs, 100, isFolderSlug, 'invalid_folder_slugs')
    const paths = folder_slugs.map((slug) => joinPath(path_to_type, slug))
    const { success, failed } = await inTurnOfAdmins(paths, async () => {
      // The last administrator doesn't fail the whole batch: with slugs a and b, where b is the
      // last, only a goes to the store, and b is added to failed afterwards.
      const last = await lastAdministratorAmong(paths)
      const isOwn = (slug: string) => joinPath(path_to_type, slug) === caller.person
      const others = folder_slugs.filter((slug) => joinPath(path_to_type, slug) !== last)
      const done = await store.removeFolders({
        path_to_type,
        // whoever is among them may remove nobody afterwards
        folder_slugs: others.toSorted((a, b) => Number(isOwn(a)) - Number(isOwn(b))),
        admit: admits('admin', caller),
        settle: endLogins,
      })
      if (last) done.failed.push({ folder_slug: lastSegment(last), code: 'instance_needs_admin' })
      return done
    })
    const removed = success.map((slug) => joinPath(path_to_type, slug))
    return {
      answer: { success, failed },
      outcome: outcomeOf(success, failed),
      details: { path_to_type, success, failed },
      afterwards() {
        for (const path_to_folder of removed) tellFolderRemoved(path_to_folder)
      },
    }
  },
})
