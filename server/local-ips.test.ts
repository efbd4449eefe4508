/*
 * Feeds getLocalIPs made-up interfaces of two machines and compares the whole result, its order
 * included.
 */
import { networkInterfaces } from 'node:os'
import { expect, test, vi } from 'vitest'
import { getLocalIPs } from './local-ips.ts'

// vitest runs this before the imports, so local-ips.ts gets the mock as well.
vi.mock('node:os', async (load) => ({ ...(await load<object>()), networkInterfaces: vi.fn() }))

const at = (address: string, more = {}) => [{ address, family: 'IPv4', internal: false, ...more }]

// In the Linux case wlp3s0 ranks 0, eth0 1 and docker0 2, and the IPv6 entry of eth0 drops out.
test.for([
  [
    'Windows',
    {
      'vEthernet (WSL)': at('172.20.0.1'),
      'Ethernet 2': at('169.254.7.7'),
      Ethernet: at('10.0.0.3'),
      'Wi-Fi': at('192.168.1.7'),
      Loopback: at('127.0.0.1', { internal: true }),
    },
    ['192.168.1.7', '10.0.0.3', '172.20.0.1'],
  ],
  [
    'Linux',
    {
      docker0: at('172.17.0.1'),
      eth0: [...at('fe80::1', { family: 'IPv6' }), ...at('10.0.0.3')],
      wlp3s0: at('10.0.0.4'),
    },
    ['10.0.0.4', '10.0.0.3', '172.17.0.1'],
  ],
] as const)('on %s, tablets are told the address in their Wi-Fi first', ([, networks, addresses]) => {
  vi.mocked(networkInterfaces).mockReturnValue(networks as never)
  expect(getLocalIPs()).toEqual(addresses)
})
