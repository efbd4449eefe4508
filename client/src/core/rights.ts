import { computed } from 'vue'
import { codeOf } from '#common/errors.ts'
import type { ContentPath, FolderRecord, People, RightsFields, SystemFields } from '#common/records.ts'
import type { SchemaItem } from '#common/schema.ts'
import { folderLine, parentPath, ROOT } from '#common/paths.ts'
import { canAdmin, canContribute, canSee, isInstanceAdmin, type Standing } from '#common/rights.ts'
import { api } from './api.ts'
import { refusals_of_password } from './api/login.ts'
import { app_infos } from './page/app-infos.ts'

/** The account that is logged in; nothing for a visitor. */
export const connected_as = computed(() => {
  const { token_path } = api.tokenpath
  return token_path ? (api.store[token_path] as FolderRecord | undefined) : undefined
})

/** Whether this was made by whoever is logged in, or by nobody known: on a shared tablet, the page may outlast a login. */
export const isOwn = ({ by }: { by?: ContentPath }) => !by || by === api.tokenpath.token_path

/** Whether what was refused goes once its maker has logged in again, or has given the new password of the place. */
export const waitsForLogin = (made: { by?: ContentPath }, error: unknown) =>
  !isOwn(made) || refusals_of_password.includes(codeOf(error))

const instance = app_infos.instance_meta

export const is_instance_admin = computed(() =>
  isInstanceAdmin({ instance, person: connected_as.value?.$path }),
)
export const is_instance_contributor = computed(() =>
  authorIsInstance({ field: '$contributors', folder_path: connected_as.value?.$path }),
)

export function authorIsInstance({
  field,
  folder_path,
}: {
  field: '$admins' | '$contributors'
  folder_path?: ContentPath
}): boolean {
  const people = instance[field]
  return people === 'everyone' || (folder_path !== undefined && people.includes(folder_path))
}

/** Named in the folder itself, whatever rights come from elsewhere. */
export function isOwnItem({
  folder,
}: {
  folder: Pick<SystemFields, '$admins' | '$contributors' | '$authors'>
}): boolean {
  const person = connected_as.value?.$path
  const named = [folder.$admins, folder.$contributors, folder.$authors]
  return person !== undefined && named.some((people) => Array.isArray(people) && people.includes(person))
}

export function getAuthor(path: ContentPath): FolderRecord | undefined {
  const list = api.store[parentPath(path)]
  return Array.isArray(list) ? list.find(({ $path }) => $path === path) : undefined
}

/** The administrators of what is created now. */
export function setDefaultContentAdmins(): People {
  return connected_as.value ? [api.tokenpath.token_path] : 'everyone'
}

type Asked = { folder: RightsFields }

export const canLoggedinEditFolder = ({ folder }: Asked): boolean => canAdmin(standingIn(folder))
export const canLoggedinContributeToFolder = ({ folder }: Asked): boolean => canContribute(standingIn(folder))
export const canLoggedinSeeFolder = ({ folder }: Asked): boolean => canSee(standingIn(folder))

/** Whether somebody without the instance password may see the folder. */
export function canPublicSeeFolder({ folder }: Asked): boolean {
  return !instance.has_general_password || folder.$public === true
}

/** A folder's record, when the client holds it: its own, or its entry in the list of its type. */
export function getFromCache(path: ContentPath): FolderRecord | undefined {
  const own = api.store[path]
  if (own && !Array.isArray(own)) return own
  const list = api.store[parentPath(path)]
  return Array.isArray(list) ? list.find(({ $path }) => $path === path) : undefined
}

/** Rights come down from the folders above, as far as the client knows these. */
function standingIn(folder: RightsFields): Standing {
  const path = folder.$path ?? ROOT
  const above = folderLine(path).slice(1)
  return {
    // of the root itself, the record at hand counts, which may hold what somebody is about to save
    instance: folder.$path === ROOT ? { ...instance, ...folder } : instance,
    line: [folder, ...above.map((path) => getFromCache(path) ?? { $path: path })],
    person: connected_as.value?.$path,
    policy: policyOf(path),
  }
}

function policyOf(path: ContentPath) {
  let item: SchemaItem | undefined = app_infos.schema
  for (const [place, segment] of path.split('/').entries())
    if (place % 2 === 0) item = item?.$folders?.[segment]
  return item?.$can_be_created_by
}
