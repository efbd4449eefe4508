/*
 * Answers requests for folders: those of a type, a single one with its files, one for visitors,
 * several by their slugs, and a history. Folders and files come from the store, pass through
 * `shownTo` for the person who asks, and are then written as JSON, mostly piece by piece within
 * `longAnswer`. The list and the single folder set their headers before they read, and note the
 * length of what they wrote. The history is no `action` and sends its answer itself.
 */
import { CodedError } from '#common/errors.ts'
import { heard_header, read_at_header } from '#common/notices.ts'
import type { FileRecord, FolderRecord } from '#common/records.ts'
import { isPublication } from '#common/rights.ts'
import { dev } from '../../log/dev-log.ts'
import { noteLength } from '../../live/hub.ts'
import { moment } from '../../notices.ts'
import { may, mayOpen } from '../../rights/allow.ts'
import { hasGeneralPassword } from '../../rights/instance-passwords.ts'
import { asListed, readerOf, readsWholeHistory, shownTo, withoutPersonal } from '../../rights/shown.ts'
import { isKeyOf } from '../../store/address-keys.ts'
import { getFiles, lookAtFiles } from '../../store/file.ts'
import * as store from '../../store/folder.ts'
import { getEntries } from '../../store/history.ts'
import { isFolderSlug } from '../../store/paths.ts'
import { textOf } from '../../store/records/memory.ts'
import { action, named, type Outcome } from '../handling/action.ts'
import { demandSender } from '../handling/body.ts'
import { namesIn, outcomeOf } from '../handling/batches.ts'
import { inPieces } from '../handling/in-pieces.ts'
import type { Call } from '../handling/router.ts'
import { longAnswer, momentOf } from '../handling/long-answers.ts'

/** So that a window which joins the room meanwhile knows whether it missed a change, or the folder itself moves. */
const noteBeginning = ({ response }: Call) =>
  response.set({ [read_at_header]: String(moment()), [heard_header]: String(store.heardNow()) })

export const getFolders = action({
  event: 'get_folders',
  about: named('path_to_type'),
  failure: ({ place }) => `Failed to get folders from ${place.path_to_type}`,
  any_origin: true,
  async run(call) {
    const { place, caller } = call
    const { path_to_type } = place
    // Has to come before the reading: with a later moment, a change made in between would seem to
    // be included.
    noteBeginning(call)
    return longAnswer(call, async () => {
      const listed = await store.lookAtFolders(path_to_type, caller.person)
      const { is_instance_admin } = await readerOf(caller.person)
      // The full record of a private folder goes to instance admins only. Others for whom
      // `shownTo` leaves it in the list get the form that `asListed` makes.
      const folders = (await shownTo(caller.person, listed)).map((folder) =>
        folder.$status === 'private' && !is_instance_admin ? asListed(folder) : folder,
      )
      // Counted after `shownTo`, so the journal tells how many this person got and not how many
      // there are.
      const details = { path_to_type, folders_count: folders.length }
      const json = await inPieces(call, '[', folders, ']')
      noteLength(path_to_type, json.length)
      return { json, details }
    })
  },
})

export const getFolder = action({
  event: 'get_folder',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to get folder ${place.path_to_folder}`,
  any_origin: true,
  async run(call) {
    const { place, caller, request } = call
    const { path_to_folder } = place
    const { query } = request
    noteBeginning(call)
    // Values of a query are strings: only the word `true` counts, and `detailed=1` does not.
    const folder = await store.getFolder({ path_to_folder, detailed: query.detailed === 'true' })
    const [answer] = await shownTo(caller.person, [folder])
    // Leaves before any file is read, and without noting a length, which would be that of the
    // folder alone.
    if (query.no_files === 'true') return { json: textOf(answer!) }
    const write = async () =>
      withFiles(call, answer!, await shownTo(caller.person, await lookAtFiles(path_to_folder)))
    const json = await longAnswer(call, write)
    noteLength(path_to_folder, json.length)
    return { json }
  },
})

/**
 * Opens the written folder again to add its files: `{"title":"A"}` loses its last brace and
 * becomes `{"title":"A","$files":[`, then come the files and `]}`. The folder needs at least one
 * field, or the comma would follow the brace.
 */
const withFiles = (call: Call, folder: object, files: Readonly<FileRecord>[]) =>
  inPieces(call, `${textOf(folder).slice(0, -1)},"$files":[`, files, ']}')

/** The way of visitors without the instance password, and of the server's own captures. */
export const getPublicFolder = action({
  event: 'get_public_folder',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to get public folder ${place.path_to_folder}`,
  any_origin: true,
  async run(call) {
    const { path_to_folder } = call.place
    const folder = await store.getFolder({ path_to_folder })
    // Stands before the `try`, so that the caller gets this code. What fails further down ends as
    // an empty answer with `partial_success`.
    if (!(await isPublic(call, folder))) throw new CodedError('folder_not_public')
    try {
      const [answer] = await shownTo(call.caller.person, [folder])
      // Without `in_time`, as for a capture, `getFiles` gets no moment to keep to.
      const write = async (in_time?: Promise<unknown>) => {
        const $files = await getFiles({ path_to_folder, embed_source: true, in_time })
        // whatever it waited for, somebody would read what was written after they were thrown out
        if (!(await isPublic(call, await store.readFolderMeta(path_to_folder))))
          throw new CodedError('folder_not_public')
        return withFiles(call, answer!, await shownTo(call.caller.person, $files))
      }
      // Taken before `longAnswer` is called, so that time spent waiting there counts too.
      const in_time = momentOf(call)
      // what is printed needs all its pictures
      const json = await (isCapture(call) ? write() : longAnswer(call, () => write(in_time)))
      return { json }
    } catch (error) {
      dev.error('Failed to get files:', error)
      return { answer: {}, outcome: 'partial_success' }
    }
  },
})

/**
 * The token is compared with the path of the requested folder, so the answer holds for this folder
 * only.
 */
const isCapture = ({ place, request }: Call) => isKeyOf(place.path_to_folder, request.query.superadmintoken)

/** Publications are made to be shown by their link, also those of private projects. Nothing else that is private is. */
async function isPublic(call: Call, { $public, $status }: FolderRecord): Promise<boolean> {
  // The order matters. A capture passes before anything else is asked. With a general password,
  // only `$public: true` gets any further, even for a publication. A private project with
  // `$public: true` passes that step and still needs the right to contribute.
  const { place, caller } = call
  const { path_to_folder } = place
  if (isCapture(call)) return true
  if ($public !== true && (await hasGeneralPassword())) return false
  if (isPublication(path_to_folder)) return true
  const where = { path_to_folder, person: caller.person }
  return $status === 'private' ? may('contribute', where) : mayOpen(where)
}

export const getFoldersBySlugs = action({
  event: 'get_folders_by_slugs',
  about: named('path_to_type'),
  failure: ({ place }) => `Failed to get folders by slugs from ${place.path_to_type}`,
  any_origin: true,
  async run(call) {
    const { place, caller, body } = call
    const { path_to_type } = place
    // Checked before `longAnswer` begins, so a list that makes no sense is turned down before
    // anything is read.
    const folder_slugs = namesIn(body.folder_slugs, 500, isFolderSlug, 'invalid_folder_slugs')
    const read = async (): Promise<Outcome> => {
      const { folders, failed } = await store.getFoldersBySlugs({
        path_to_type,
        folder_slugs,
        detailed: body.detailed === true,
        no_files: body.no_files === true,
        // Throws once the sender has gone, which is meant to end the whole reading, whereas
        // `false` concerns one folder.
        async can_read_folder({ path_to_folder }) {
          // of a thousand who have left, each would still have hundreds read
          demandSender(call)
          return mayOpen({ path_to_folder, person: caller.person })
        },
      })
      // `failed` is known before the writing starts but closes the text:
      // `{"folders":[…],"failed":…}`. It goes into the journal as well.
      return {
        json: await inPieces(
          call,
          '{"folders":[',
          await shownTo(caller.person, folders),
          `],"failed":${JSON.stringify(failed)}}`,
        ),
        outcome: outcomeOf(folders, failed),
        details: { path_to_type, folders_count: folders.length, failed },
      }
    }
    return longAnswer(call, read)
  },
})

/**
 * Writes no journal line, and a failure reaches the caller of this function as a rejection.
 * Whoever may not read the whole history gets each entry through `withoutPersonal`, so none is
 * missing from the list.
 */
export async function getFolderHistory(call: Call) {
  const { path_to_folder } = call.place
  const reads_all = readsWholeHistory(await readerOf(call.caller.person), path_to_folder)
  const json = await longAnswer(call, async () => {
    const entries = await getEntries({ path_to_folder })
    return inPieces(call, '{"entries":[', reads_all ? entries : entries.map(withoutPersonal), ']}')
  })
  call.response.type('json').send(json)
}
