import type { Presence } from '#common/notices.ts'
import { folderLine, isWithin, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { notices } from '../notices.ts'
import { mayFind } from '../rights/allow.ts'
import { isOutOfReach } from '../store/disk/out-of-reach.ts'

/** Who is connected, one record a window, in order of arrival. */
const users = new Map<string, Presence>()

/** Bytes. Everybody gets those of all others. */
const longest_path = 500

/**
 * What a window says of the page that it shows, as far as everybody may know it: the medias of a private place open by
 * its address. Everybody gets and keeps it; a piece of a long text would keep all of it.
 */
async function pathForAll(said: unknown): Promise<string> {
  if (typeof said !== 'string' || Buffer.byteLength(said) > longest_path) return ''
  const folder = said.split('/').length % 2 === 0 ? said : parentPath(said)
  // nothing lies deeper, and each would be sought
  const line = folderLine(folder).slice(-3)
  const open = line.map((path_to_folder) =>
    // what is no folder is no secret, unless it would be in a private one, or in one whose record can't be read
    mayFind({ path_to_folder, person: undefined }).catch((error) => !isOutOfReach(error)),
  )
  return (await Promise.all(open)).includes(false) ? '' : said
}

/** Tells everybody which page a window shows. */
export const showPage = async (id: string, said: unknown): Promise<Presence | undefined> =>
  tellPage(id, await pathForAll(said))

function tellPage(id: string, path: string) {
  const user = users.get(id)
  if (!user) return
  user.meta.path = path
  notices.emit('userUpdated', { id, changed_data: { path } })
  return user
}

/** Whoever comes later learns no address in a place that has become private. */
export async function hidePages(path_to_folder: ContentPath) {
  for (const [path, theirs] of Map.groupBy(users.values(), ({ meta }) => meta.path)) {
    if (!path || (path_to_folder !== ROOT && !isWithin(path, path_to_folder))) continue
    if (await pathForAll(path)) continue
    // some have gone on meanwhile
    for (const { id, meta } of theirs) if (meta.path === path) tellPage(id, '')
  }
}

export const allIds = () => users.keys()

/** Bytes. A thousand windows of a school are below. */
const longest_list = 300_000

/**
 * Everybody who comes back asks for it at once, often over one slow line: a crowd with long made-up pages would fill that.
 * Whoever is logged in comes before strangers, and of them those who came last.
 */
export function getAllUsers(): Presence[] {
  const { account = [], none = [] } = Object.groupBy([...users.values()].reverse(), ({ meta }) =>
    meta.token_path ? 'account' : 'none',
  )
  const told = new Set<Presence>()
  let room = longest_list
  for (const user of [...account, ...none]) {
    room -= Buffer.byteLength(JSON.stringify(user))
    if (room < 0) break
    told.add(user)
  }
  return [...users.values()].filter((user) => told.has(user))
}

export function addUser(id: string, meta: Presence['meta']): Presence | undefined {
  if (users.has(id)) return
  const user = { id, meta }
  users.set(id, user)
  return user
}

export const userLeft = (id: string): boolean => users.delete(id)
