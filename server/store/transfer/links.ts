import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import { hasRoomForMore } from '../disk/free-space.ts'
import { getPathToUserContent } from '../paths.ts'
import { isBehindFirewall } from './network.ts'
import { addressesOf } from './outside.ts'

export const addhttp = (url: string) => (/^(https?|ftps?):\/\//i.test(url) ? url : `http://${url}`)

const LONGEST_LINK = 100_000

/** The address that a link media holds. */
export async function readLink(full_path: string): Promise<string> {
  // Whoever sends a film may call it a link.
  if ((await stat(full_path)).size > LONGEST_LINK) throw new Error('This is no link')
  const address = (await readFile(full_path, 'utf8')).trim()
  if (!address) throw new Error('The link is empty')
  return new URL(addhttp(address)).href
}

const ADMITTED = '.network-links'

/** An empty file for each: one list would be read for every link, and whoever sends them all night would make it endless. */
const markOf = (link: string) =>
  getPathToUserContent(ADMITTED, createHash('sha256').update(link).digest('hex'))

/** Remembers a link into the network that somebody in it stores: all who see the link may see its preview. */
export async function admitLink(full_path: string) {
  const link = await readLink(full_path).catch(() => undefined)
  if (!link || isAdmitted(link)) return
  const host = new URL(link).hostname.replace(/^\[|\]$/g, '')
  const found = await addressesOf(host).catch(() => [])
  if (!found.some(({ address }) => isBehindFirewall(address))) return
  if (!(await hasRoomForMore(getPathToUserContent()))) return
  await mkdir(getPathToUserContent(ADMITTED), { recursive: true })
  await writeFile(markOf(link), '')
}

export const isAdmitted = (link: string) => existsSync(markOf(link))
