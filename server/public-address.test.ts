/*
 * Checks which address is handed on: an origin on this machine gets the first local IP and keeps
 * its scheme and port, while others stay as they are, until an address in the settings overrides
 * both.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { getLocalIPs } from './local-ips.ts'
import { publicAddress } from './public-address.ts'
import { runtime, type Settings } from './runtime.ts'

vi.mock('./local-ips.ts')
// An address set by one case would win over the origin in the next.
afterEach(() => void (runtime.settings = {} as Settings))

test.for([
  ['https://localhost:8080', ['192.168.1.7', '10.0.0.3'], 'https://192.168.1.7:8080'],
  ['http://127.0.0.1', ['192.168.1.7'], 'http://192.168.1.7'],
  ['https://localhost:8080', [], 'https://localhost:8080'],
  ['https://school.example', ['192.168.1.7'], 'https://school.example'],
] as const)('whoever came by %s tells others %s', ([origin, ips, address]) => {
  vi.mocked(getLocalIPs).mockReturnValue([...ips])
  expect(publicAddress(origin)).toBe(address)
  runtime.settings.url = 'https://tresk.example'
  expect(publicAddress(origin)).toBe('https://tresk.example')
})
