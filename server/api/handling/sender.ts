import { BlockList, isIP } from 'node:net'
import type { Request } from 'express'
import type { Call } from './router.ts'

/** This machine and local networks, where a proxy may stand. */
const near = new BlockList()
for (const [network, prefix] of [
  ['127.0.0.0', 8],
  ['10.0.0.0', 8],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const)
  near.addSubnet(network, prefix)
near.addAddress('::1', 'ipv6')
near.addSubnet('fc00::', 7, 'ipv6')

const isNear = (address: string) => near.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')

/** The address that a request comes from; a proxy beside the server tells whom it serves. */
export function addressOf({ socket, headers }: Pick<Request, 'socket' | 'headers'>): string {
  const { remoteAddress: address = '' } = socket
  if (!isIP(address) || !isNear(address)) return address
  // the last one is the proxy's own word, while those before it may be invented
  const told = String(headers['x-forwarded-for'] ?? '')
    .replace(/^.*,/, '')
    .trim()
  return isIP(told) ? told : address
}

/** Whose work a request brings: queues take turns by them, so that nobody's many wishes hold up everybody. */
export const senderOf = ({ caller, request }: Call): string => caller.person ?? addressOf(request)
