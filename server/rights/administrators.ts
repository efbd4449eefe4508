import { isAccount, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { takeTurns } from '../store/disk/queues.ts'
import { readFolderMeta } from '../store/folders/read.ts'
import { Refusal } from './refusal.ts'

/**
 * Changes of who administers, and removals of those who do, run one after the other. Other removals don't wait, and
 * nobody waits for them: somebody may leave while hours of film are copied into their account.
 */
export async function inTurnOfAdmins<T>(paths: ContentPath[], job: () => Promise<T>): Promise<T> {
  const { $admins } = await readFolderMeta(ROOT)
  const administers = (path: ContentPath) => Array.isArray($admins) && $admins.includes(path)
  return paths.some((path) => path === ROOT || administers(path)) ? takeTurns('administrators', job) : job()
}

async function living(admins: unknown): Promise<ContentPath[]> {
  const accounts = Array.isArray(admins) ? admins.filter((path) => isAccount(String(path))) : []
  const found = accounts.map((path) => readFolderMeta(path).catch(() => undefined))
  const are_there = await Promise.all(found)
  return accounts.filter((_path, place) => are_there[place])
}

/** Without an administrator nobody could ever change the settings of the place again. */
export async function demandAdministrator($admins: unknown) {
  if ($admins === 'everyone' || (await living($admins)).length) return
  throw new Refusal(400, 'instance_needs_admin', 'Nobody would administer the instance')
}

/** Which of these folders has to stay, since all others who administer would be gone. */
export async function lastAdministratorAmong(leaving: ContentPath[]): Promise<ContentPath | undefined> {
  const admins = await living((await readFolderMeta(ROOT)).$admins)
  return admins.every((path) => leaving.includes(path)) ? admins[0] : undefined
}
