import type { Presence } from '#common/notices.ts'

/** Who is connected, one record a window, in order of arrival. */
const users = new Map<string, Presence>()

/** What a window says of the page that it shows. Everybody gets and keeps it; a piece of a long text would keep all of it. */
export const pathShown = (said: unknown) => (typeof said === 'string' && said.length <= 1000 ? said : '')

export const getAllUsers = (): Presence[] => [...users.values()]

export function addUser(id: string, meta: Presence['meta']): Presence | undefined {
  if (users.has(id)) return
  const user = { id, meta }
  users.set(id, user)
  return user
}

export function updateUser(id: string, meta: Partial<Presence['meta']>): Presence | undefined {
  const user = users.get(id)
  if (user) Object.assign(user.meta, meta)
  return user
}

export const userLeft = (id: string): boolean => users.delete(id)
