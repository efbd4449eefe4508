import { existsSync } from 'node:fs'
import { codeOf } from '#common/errors.ts'
import { isChat, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { isRemoved } from '../store/disk/removed.ts'
import { giveWay } from '../store/disk/slices.ts'
import { getPathToUserContent } from '../store/paths.ts'
import { binName } from '../store/schema.ts'
import { may } from './allow.ts'
import { demandOpenTopic } from './messages.ts'
import { Refusal } from './refusal.ts'

/**
 * Medias open by their address, and whoever sees one may make something of it: except those of private topics, and
 * those that were removed.
 */
export async function demandOpenMedia(path: ContentPath, person: ContentPath | undefined) {
  const segments = path.split('/')
  const bin = segments.indexOf(binName())
  if (bin === -1) return demandOpenTopic(parentPath(path), person)
  // a bin lies in a folder, or in a type of one
  const path_to_folder = segments.slice(0, bin - (bin % 2)).join('/') || ROOT
  if (!(await may('admin', { path_to_folder, person })))
    throw new Refusal(403, 'not_allowed', `not allowed to use ${path}`)
}

/** The longest film has ten thousand pictures, each with its name and its time. */
const most_values = 32_000

/** The texts of a task's instructions, however deep in them, that may name medias. */
export function pathsIn(instructions: unknown): ContentPath[] {
  const paths = new Set<ContentPath>()
  let values = 0
  JSON.stringify(instructions, (_name, value) => {
    // at once: they are gone through many times until the task ends
    if (++values > most_values) throw new Refusal(400, 'record_too_long', 'No task takes so many medias')
    if (typeof value === 'string' && value.length < 10_000) paths.add(value.replace(/^\//, ''))
    return value
  })
  return [...paths]
}

/** The same for all that a task names: to be asked again when it begins and lands, which may be hours later. */
export async function demandOpenMedias(paths: ContentPath[], person: ContentPath | undefined) {
  const isClosed = (path: ContentPath) => isChat(parentPath(path)) || path.split('/').includes(binName())
  for (const path of paths.filter(isClosed)) {
    await giveWay()
    await demandOpenMedia(path, person).catch((error) => {
      // words such as `chats/cows/pigs` only look like one, unless the disk takes `cows` for `Cows`
      if (codeOf(error) !== 'ENOENT' || isOnDisk(parentPath(path), existsSync)) throw error
    })
  }
}

export async function demandPresentMedias(paths: ContentPath[]) {
  for (const path of paths) {
    await giveWay()
    // it may still lie in its place, for films that began before
    if (path.includes('/') && isOnDisk(path, isRemoved))
      throw new Refusal(404, 'media_is_missing', `${path} was removed`)
  }
}

/** Asks about what lies at a path, if the text is one at all. */
function isOnDisk(path: ContentPath, test: (full_path: string) => boolean): boolean {
  try {
    return test(getPathToUserContent(path))
  } catch {
    return false
  }
}
