import { setTimeout as wait } from 'node:timers/promises'
import { Bonjour } from 'bonjour-service'
import { dev } from '../log/dev-log.ts'

interface Announcement {
  name: string
  protocol: string
  port: number
  host: string
}

/** Announces the server on the local network for as long as the process lives. */
export async function init({ name, protocol, port, host }: Announcement) {
  const failed = (error: unknown) => dev.error('Could not announce the server on the local network:', error)
  const bonjour = new Bonjour(undefined, failed)
  // the library listens to no error of its own socket, which would end the process
  const { mdns } = (bonjour as unknown as { server: { mdns: NodeJS.EventEmitter } }).server
  mdns.on('error', failed)

  const taken = new Map<string, string>()
  const search = bonjour.find({ type: protocol }, (other) => taken.set(other.name, other.host))
  await wait(1000, undefined, { ref: false })
  search.stop()
  if (taken.get(name) === host)
    dev.error(
      `Another machine on the local network is called ${host} already: choose another "bonjour_domain"`,
    )

  // two schools in one network are told apart by their domains
  const own_name = taken.has(name) ? `${name} (${host})` : name
  const service = bonjour.publish({ name: own_name, type: protocol, port, host })
  const up = new Promise<boolean>((resolve) => service.once('up', () => resolve(true)))
  // a name that another machine has already announced never comes up
  if (!(await Promise.race([up, wait(5000, false, { ref: false })]))) {
    dev.error(
      `Nobody on the local network will find ${host}: the name "${own_name}" is taken or the network is off`,
    )
  }
}
