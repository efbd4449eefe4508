import { networkInterfaces } from 'node:os'

/** The addresses under which other devices of the network reach this machine, the most likely one first. */
export function getLocalIPs(): string[] {
  return Object.entries(networkInterfaces())
    .toSorted(([one], [other]) => rankOf(one) - rankOf(other))
    .flatMap(([, addresses]) => addresses ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => address)
    .filter((address) => !isMadeUp(address))
}

/** Tablets are in the Wi-Fi, and never in a network that a program made on this machine. */
function rankOf(name: string): number {
  if (/^(wi-?fi|wl)/i.test(name)) return 0
  return /^(vethernet|virtualbox|vmware|docker|br-|virbr|veth|vmnet|bridge|utun|tun|tap)/i.test(name) ? 2 : 1
}

/** Machines give themselves such an address when no network gave them one. */
const isMadeUp = (address: string) => address.startsWith('169.254.')
