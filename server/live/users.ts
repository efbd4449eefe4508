import type { Presence } from '#common/notices.ts'

/** Who is connected, one record a window, in order of arrival. */
const users = new Map<string, Presence>()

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
