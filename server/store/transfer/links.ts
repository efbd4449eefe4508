import { createHash } from 'node:crypto'
import { appendFile, readFile, stat } from 'node:fs/promises'
import { unless } from '#common/errors.ts'
import { takeTurns } from '../disk/queues.ts'
import { giveWay } from '../disk/slices.ts'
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

const ADMITTED = '.network-links.txt'

/** A link may be as long as a book. */
const markOf = (link: string) => createHash('sha256').update(link).digest('base64url')

/** Remembers a link into the network that somebody in it stores: all who see the link may see its preview. */
export async function admitLink(full_path: string) {
  const link = await readLink(full_path).catch(() => undefined)
  if (!link || (await isAdmitted(link))) return
  const host = new URL(link).hostname.replace(/^\[|\]$/g, '')
  const found = await addressesOf(host).catch(() => [])
  if (found.some(({ address }) => isBehindFirewall(address)))
    await appendFile(getPathToUserContent(ADMITTED), `${markOf(link)}\n`)
}

/** Somebody may have stored a million links. As one text each, a few dozen copies of all marks would fill the memory. */
export const isAdmitted = (link: string): Promise<boolean> =>
  takeTurns('links into the network', async () => {
    const marks = await readFile(getPathToUserContent(ADMITTED)).catch(unless('ENOENT'))
    await giveWay()
    return marks?.includes(markOf(link)) ?? false
  })
