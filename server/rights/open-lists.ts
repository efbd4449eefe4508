import { ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { may, policyOf } from './allow.ts'
import { allowance } from './allowance.ts'
import type { Caller } from './credentials.ts'
import { demandSignupPassword } from './instance-passwords.ts'
import { Refusal } from './refusal.ts'

/** A large school signs up in a morning, and nobody makes tens of thousands. People read of the pause, too. */
const additions = allowance({ free: 1000, pause: 60_000 })

/**
 * Lets somebody add an account or a topic, however it comes about: their lists are open to strangers, and every page
 * loads them. To be asked once for each, before the work begins.
 */
export async function demandAddition(path_to_type: ContentPath, signup_password: unknown, caller: Caller) {
  const policy = policyOf(path_to_type)
  if (!policy) return
  if (policy === 'everyone') await demandSignupPassword(signup_password, caller)
  if (await may('admin', { path_to_folder: ROOT, person: caller.person })) return
  if (!additions.take(`${path_to_type} ${caller.from}`))
    throw new Refusal(429, 'too_many_additions', `Too many new ${path_to_type} from one address`)
}
