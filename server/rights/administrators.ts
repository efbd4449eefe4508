import { joinPath, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { takeTurns } from '../store/disk/queues.ts'
import { readFolderMeta } from '../store/folders/read.ts'
import { Refusal } from './refusal.ts'

/** Without an administrator nobody could ever change the settings of the place again. */

/**
 * Changes of who administers, and removals of those who do, run one after the other. Other removals don't wait, and
 * nobody waits for them: somebody may leave while hours of film are copied into their account.
 */
export async function inTurnOfAdmins<T>(paths: ContentPath[], job: () => Promise<T>): Promise<T> {
  const { $admins } = await readFolderMeta(ROOT)
  const administers = (path: ContentPath) => Array.isArray($admins) && $admins.includes(path)
  return paths.some((path) => path === ROOT || administers(path)) ? takeTurns('administrators', job) : job()
}

const exists = (path: unknown) =>
  typeof path === 'string' && path.startsWith('authors/')
    ? readFolderMeta(path).then(
        () => true,
        () => false,
      )
    : false

async function living(admins: unknown): Promise<ContentPath[]> {
  if (!Array.isArray(admins)) return []
  const are_there = await Promise.all(admins.map(exists))
  return admins.filter((_path, place) => are_there[place])
}

export async function demandAdministrator($admins: unknown) {
  if ($admins === 'everyone' || (await living($admins)).length) return
  throw new Refusal(400, 'instance_needs_admin', 'Nobody would administer the instance')
}

/** Which of these accounts has to stay, since all others who administer would be gone. */
export async function lastAdministratorAmong(
  path_to_type: ContentPath,
  folder_slugs: string[],
): Promise<string | undefined> {
  if (path_to_type !== 'authors') return
  const { $admins } = await readFolderMeta(ROOT)
  if ($admins === 'everyone') return
  const leaving = (path: ContentPath) => folder_slugs.some((slug) => joinPath(path_to_type, slug) === path)
  const admins = await living($admins)
  if (!admins.length || !admins.every(leaving)) return
  return folder_slugs.find((slug) => joinPath(path_to_type, slug) === admins[0])
}
