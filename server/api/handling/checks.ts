import { codeOf } from '#common/errors.ts'
import { isAccount, ROOT } from '#common/paths.ts'
import { concernRights } from '../../live/changed-rights.ts'
import { storeOpenTexts } from '../../live/text-relay.ts'
import { dev } from '../../log/dev-log.ts'
import { demandRight, may, mayOpen, type Right } from '../../rights/allow.ts'
import { demandInstancePassword } from '../../rights/instance-passwords.ts'
import { demandOpenTopic, demandOwnMessage } from '../../rights/messages.ts'
import { Refusal } from '../../rights/refusal.ts'
import { isOutOfReach } from '../../store/disk/out-of-reach.ts'
import { readFolderMeta } from '../../store/folders/read.ts'
import { demandShort } from './body.ts'
import { refusalOf } from './moved.ts'
import type { Call, Check } from './router.ts'

export const instancePassword: Check = ({ caller }) => demandInstancePassword(caller)

/** Contributing to a folder, and to what it holds. */
export const contribute = local('contribute')

/** Creating a folder of the type that the address names: the schema says for some types who may. */
export const create = local('create')

/** Changing the folder itself or, for a type, the folder that holds it. */
export const admin = local('admin')

function local(right: Right): Check {
  return async ({ place: { path_to_folder, path_to_type }, caller: { person } }) =>
    dev.log(await demandRight(right, { path_to_folder, path_to_type, person }))
}

export const instanceAdmin: Check = async ({ caller: { person } }) => {
  const allowed = await may('admin', { path_to_folder: ROOT, person }).catch((error) => {
    throw new Refusal(403, codeOf(error), String(error))
  })
  if (!allowed) throw new Refusal(403, 'token_not_allowed_must_admin', 'Token not allowed')
}

/** What another program holds is still there, and so is a folder whose record is damaged. */
function demandInReach(error: unknown) {
  if (isOutOfReach(error)) throw new Refusal(503, codeOf(error), String(error))
}

/** Private folders, and the lists of what is in them, open only for those who may contribute. */
export const notPrivate: Check = async (call: Call) => {
  const { path_to_folder, path_to_type } = call.place
  const opens = await mayOpen({ path_to_folder, path_to_type, person: call.caller.person }).catch((error) => {
    demandInReach(error)
    dev.logverbose(error)
    return undefined
  })
  if (opens === undefined) throw await refusalOf(path_to_folder, call.caller)
  if (!opens) throw new Refusal(401, 'folder_private', 'User NOT allowed to open private folder')
}

/** Messages are read by those who may open their topic. All other files pass. */
export const openTopic: Check = ({ place, caller }) => demandOpenTopic(place.path_to_folder, caller.person)

/** Messages are changed by their author and the administrators of the topic. All other files pass. */
export const ownMessage: Check = ({ place, caller }) => demandOwnMessage(place.path_to_meta, caller.person)

/** Whoever set a password on a space could come back as the space when they are no longer among its people. */
export const account: Check = async ({ place: { path_to_folder } }) => {
  if (!isAccount(path_to_folder)) throw new Refusal(404, 'not_found', `${path_to_folder} is no account`)
}

export const exists: Check = async ({ place: { path_to_folder } }) => {
  await readFolderMeta(path_to_folder).catch((error) => {
    demandInReach(error)
    throw new Refusal(404, 'not_found', `No folder ${path_to_folder}`)
  })
}

/** What people are writing is stored before a removal, a move or the end of a right takes it from them. */
export const storeTexts: Check = async (call) => {
  const { path_to_meta, path_to_folder } = call.place
  if (call.request.method === 'PATCH') {
    if (!concernRights(call.body)) return
    demandShort(call)
  }
  await storeOpenTexts(path_to_meta || path_to_folder)
}
