/*
 * Checks how linksTo sorts the addresses of a page into groups, and that the QR modal still offers
 * the page's own address when the request for network addresses fails.
 */
import { expect, test, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { settle, show } from '@/kit/test-page.ts'
import { linksTo } from './access-links.ts'
import QRModal from './QRModal.vue'

const ips = ['192.168.1.7', '10.0.0.3']

test.each([
  ['http://tresk.example:8080/+a?b=c/d#e', ips, { domain: ['http://tresk.example:8080/+a?b=c/d#e'] }],
  [
    'http://localhost:8080/+a?b=c/d#e',
    ips,
    {
      local_network: ['http://192.168.1.7:8080/+a?b=c/d#e', 'http://10.0.0.3:8080/+a?b=c/d#e'],
      local: ['http://localhost:8080/+a?b=c/d#e'],
    },
  ],
  ['http://localhost:8080/', [], { local: ['http://localhost:8080/'] }],
  ['https://10.0.0.3/x', ips, { local_network: ['https://10.0.0.3/x', 'https://192.168.1.7/x'] }],
  ['https://172.20.0.9/x', [], { local_network: ['https://172.20.0.9/x'] }],
])('%s can be reached under', (link, local_ips, links) => {
  expect(linksTo(link, local_ips)).toEqual(links)
})

test('without an answer about the network, the address of the page stands alone', async () => {
  vi.spyOn(api, 'getLocalNetworkInfos').mockRejectedValue(new Error('out of reach'))
  await show(QRModal, { url_to_access: 'http://192.168.1.7/x' })
  await settle()
  const fields = document.querySelectorAll<HTMLInputElement>('input[type=url]')
  expect([...fields].map(({ value }) => value)).toEqual(['http://192.168.1.7/x'])
})
