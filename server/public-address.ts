import { isOwnMachine } from '#common/addresses.ts'
import { getLocalIPs } from './local-ips.ts'
import { runtime } from './runtime.ts'

/**
 * Where readers reach this instance, given the address by which somebody came. On the machine that runs tresk that is
 * mostly `localhost`, which leads nobody else here.
 */
export function publicAddress(origin = runtime.appInfos.homeURL): string {
  if (runtime.settings.url) return runtime.settings.url
  const address = URL.parse(origin)
  const [ip] = getLocalIPs()
  if (!ip || !address || !isOwnMachine(address.hostname)) return origin
  address.hostname = ip
  return address.origin
}
