import type { StatsFs } from 'node:fs'
import disk, { readdir, writeFile } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { runtime } from '../../runtime.ts'
import { workFor } from '../disk/queues.ts'
import { importFile } from '../file.ts'
import { createFolder } from '../folder.ts'
import { getPathToUserContent } from '../paths.ts'
import { makeTestContent, upload } from '../testing/content.ts'
import { admitLink, isAdmitted } from './links.ts'
import { addressOf, comesFromNetwork, isClosed } from './network.ts'
import { addressesOf } from './outside.ts'

vi.mock('node:os', async (load) => ({
  ...(await load<object>()),
  networkInterfaces: () => ({
    eth0: [
      { address: '80.1.2.4', cidr: '80.1.2.4/29' },
      { address: '2001:db8:1:2::4', cidr: '2001:db8:1:2::4/64' },
    ],
    odd: [{ address: '90.1.2.4', cidr: '90.1.2.4/0' }],
  }),
}))

vi.mock('node:dns/promises', async (load) => {
  const dns = await load<typeof import('node:dns/promises')>()
  const lookup = (host: string, options: object) =>
    host === 'silent.example' ? new Promise(() => {}) : dns.lookup(host, options)
  return { ...dns, lookup }
})

let clean: () => Promise<void>
beforeAll(async () => {
  clean = await makeTestContent()
  runtime.settings.url = 'https://tresk.school.example'
  // only then another server may stand before this one
  runtime.settings.protocol = 'http'
})
afterAll(() => clean())

const nginx = '127.0.0.1'
test.for<[boolean, string, Record<string, string>?]>([
  [true, '192.168.1.20'],
  [true, '::ffff:10.0.0.7'],
  [true, nginx, { 'x-forwarded-for': '10.0.0.7, 192.168.1.1' }],
  [true, nginx, { forwarded: 'for="[fd00::1]:4711";proto=https, for=10.0.0.1:80' }],
  [false, '80.1.2.3'],
  [false, '80.1.2.3', { 'x-forwarded-for': '10.0.0.7' }],
  [false, nginx, { 'x-forwarded-for': '10.0.0.7, 80.1.2.3' }],
  [false, nginx, { 'x-forwarded-for': 'unknown' }],
  [false, nginx, { forwarded: 'for=10.0.0.7, for="[2001:db8::1]"' }],
  [false, nginx, { 'x-real-ip': '80.1.2.3' }],
  [false, nginx, { 'user-agent': 'Mozilla/5.0 HeadlessChrome/140.0' }],
])('%s: from the network comes %s with %o', ([expected, remoteAddress, headers = {}]) => {
  expect(comesFromNetwork({ headers, socket: { remoteAddress } } as unknown as IncomingMessage)).toBe(
    expected,
  )
})

test.for<[string, string, string | undefined, string?]>([
  ['80.1.2.3', '80.1.2.3', '90.1.2.3'],
  ['90.1.2.3', nginx, '80.1.2.3, 90.1.2.3'],
  [nginx, nginx, undefined],
  // a frame in a page that is printed here
  [nginx, nginx, '80.1.2.3', 'Mozilla/5.0 HeadlessChrome/140.0'],
])('%s is the address behind %s with %s', ([expected, remoteAddress, told, agent]) => {
  const request = { headers: { 'x-forwarded-for': told, 'user-agent': agent }, socket: { remoteAddress } }
  expect(addressOf(request as unknown as IncomingMessage)).toBe(expected)
})

test.for<[string, string, boolean, boolean]>([
  // what is asked for, where it leads, whether it is closed to strangers, and to those in the network
  ['http://127.0.0.1:9', '127.0.0.1', true, true],
  ['http://[64:ff9b::127.0.0.1]:9', '64:ff9b::7f00:1', true, true],
  ['http://192.168.1.1', '192.168.1.1', true, false],
  ['http://camera.example', '64:ff9b::c0a8:101', true, false],
  ['https://museum.example', '64:ff9b::5001:209', false, false],
  ['https://files.school.example', 'fd00::1', true, false],
  ['https://tresk.school.example', '10.0.0.2', false, false],
  ['http://tresk.school.example:631', '10.0.0.2', true, false],
  ['https://museum.example', '80.1.2.9', false, false],
  // beside this machine, whatever its address
  ['http://printer.example', '80.1.2.3', true, false],
  ['https://[2001:db8:1:2::9]', '2001:db8:1:2::9', true, false],
  ['http://90.1.9.9', '90.1.9.9', true, false],
  ['http://90.2.9.9', '90.2.9.9', false, false],
  // this machine, whose firewall lets others see its web pages alone
  ['https://choir.school.example', '80.1.2.4', false, false],
  ['http://choir.school.example:5432', '80.1.2.4', true, false],
  ['http://[::ffff:80.1.2.4]:5432', '::ffff:80.1.2.4', true, false],
])('%s at %s', ([asked, address, to_strangers, to_network]) => {
  const { hostname: host, port, protocol } = new URL(asked)
  const goal = { host, port: Number(port) || (protocol === 'https:' ? 443 : 80), address }
  expect([isClosed(goal, false), isClosed(goal, true)]).toEqual([to_strangers, to_network])
})

test('a link into the network is known once somebody in it stored it, and no other address there', async () => {
  const link = path.join(runtime.pathToCache, 'link.txt')
  const menu = `192.168.1.5/menu?${'x'.repeat(50_000)}`
  for (const address of [`${menu}\n`, 'http://80.1.2.3/', 'http://80.1.2.9/']) {
    await writeFile(link, address)
    await admitLink(link)
  }
  const asked = [`http://${menu}`, 'http://192.168.1.5/', 'http://80.1.2.3/', 'http://80.1.2.9/']
  expect(asked.map(isAdmitted)).toEqual([true, false, true, false])
  // none is read for another one, however many there are
  const kept = await readdir(getPathToUserContent('.network-links'), { withFileTypes: true })
  expect(kept.map((entry) => entry.isFile())).toEqual([true, true])
})

test('a link into the network takes none of the last places of a disk, where it is stored in vain', async () => {
  const link = path.join(runtime.pathToCache, 'link.txt')
  await writeFile(link, 'http://192.168.1.6/')
  const crowded = { blocks: 500, bavail: 400, bsize: 1_048_576, files: 1_000_000, ffree: 10_000 }
  vi.spyOn(disk, 'statfs').mockResolvedValueOnce(crowded as StatsFs)
  await admitLink(link)
  expect(isAdmitted('http://192.168.1.6/')).toBe(false)
})

test('nobody waits for the names that somebody else asks for', async () => {
  const ask = (person: string, host: string) => workFor(['school', person], () => addressesOf(host))
  for (let n = 0; n < 100; n++) void ask('mallory', 'silent.example')
  expect(await ask('mia', '80.1.2.3')).toEqual([{ address: '80.1.2.3', family: 4 }])
})

test('a link is stored soon, also where nobody answers for its name', async () => {
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 'trip' } })
  const link = upload('link.txt', 'http://silent.example', { $type: 'url' })
  const req = Object.assign(link, { socket: { remoteAddress: '192.168.1.20' } as Socket })
  await importFile({ path_to_folder: 'spaces/trip', req })
})
