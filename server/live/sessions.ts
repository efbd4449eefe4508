import { createHmac, randomBytes } from 'node:crypto'

/** By it, this run knows the sessions that it gave out. A list of them could be filled. */
const secret = randomBytes(32)

function signed(name: string): string {
  const signature = createHmac('sha256', secret).update(name).digest('hex')
  return `_users/${name}${signature.slice(0, 6)}`
}

/** What a browser is known by while the server runs; nobody chooses their own. */
export const createSession = () => signed(randomBytes(5).toString('hex'))

export const isSession = (sessionID: string) => sessionID === signed(sessionID.slice(7, 17))

/** From each connected window to the session of its browser. */
export const sessionOfWindow = new Map<string, string>()
