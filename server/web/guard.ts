import { existsSync } from 'node:fs'
import path from 'node:path'
import type { NextFunction, Request, Response } from 'express'
import type { ContentPath } from '#common/records.ts'
import { decoded } from '../api/handling/place.ts'
import { hasMedia } from '../media/thumbs/thumb-files.ts'
import { runtime } from '../runtime.ts'
import { binAround, isKeyOf } from '../store/address-keys.ts'
import { isRemoved } from '../store/disk/removed.ts'
import { mayBeSecondMeta } from '../store/meta-file.ts'
import { getPathToUserContent } from '../store/paths.ts'
import { asOpened } from '../store/records/names.ts'

/** Far more than lead anywhere: each takes its time. */
const most_places = 100
/** No disk takes more letters. Each point in a name may be where the name of a media ends. */
const longest_name = 255

/** Refuses the files of the content folder that only the server may read, and what was removed. */
export function guard(req: Request, res: Response, next: NextFunction) {
  const places = placesIn(req.path)
  const is_endless = places.length > most_places || places.some(({ length }) => length > longest_name)
  const bin = is_endless ? undefined : binOfAddress(req.path)
  if (
    is_endless ||
    isInternal(req.path) ||
    wasRemoved(req.path) ||
    (bin !== undefined && !isKeyOf(bin, req.query.bin_key))
  )
    return void res.status(403).type('text').send('Access not allowed.')
  // no longer than its key opens it, and by nobody in between
  if (bin !== undefined) res.set('Cache-Control', 'private, max-age=3600')
  next()
}

/**
 * A removed media may lie in its place for a while, and so may what was made from it. Nothing opens by a second name
 * either: Windows knows our own files as `TOKENS~1.JSO`, too.
 */
function wasRemoved(address: string): boolean {
  const [first] = namesIn(address)
  if (first === undefined || first === '_api2') return false
  const places = placesIn(address)
  return first === 'thumbs'
    ? !hasMedia(path.join(runtime.pathToUserContent, ...places.slice(1)))
    : isRemoved(path.join(runtime.pathToUserContent, ...places))
}

/** The bin in which a file lies, or that from which a thumbnail was made; the API has checks of its own. */
function binOfAddress(address: string): ContentPath | undefined {
  const names = namesIn(address)
  if (names[0] === '_api2') return undefined
  return binAround((names[0] === 'thumbs' ? names.slice(1) : names).join('/'))
}

/** Judges the place that would be opened, by the same rules on every system: what one of them opens, all refuse. */
export function isInternal(address: string): boolean {
  const names = namesIn(address)
  const last = names.at(-1) ?? ''
  return (
    // nothing but points and spaces: a detour that some system may follow
    names.includes('') ||
    names.some((name) => name.startsWith('meta.txt')) ||
    (mayBeSecondMeta(last) && !isText(names)) ||
    last === 'tokens.json' ||
    last.startsWith('meta_archive') ||
    // `tokens 2.json`, as a sync program leaves it
    /^tokens[^/]*\.json$/.test(names.join('/')) ||
    // what was removed, what was said among a few, and who read it
    /^(journal|archives|chats|thumbs\/chats)( [^/]*)?(\/|$)/.test(names.join('/')) ||
    (names[0] === 'authors' && names[2]?.startsWith('chat-read-index') === true)
  )
}

/** Whether somebody made it, since it has a meta file of its own. */
function isText(names: string[]): boolean {
  try {
    return existsSync(`${getPathToUserContent(names.join('/'))}.meta.txt`)
  } catch {
    return false
  }
}

/** The names on the way to the place that an address opens. */
const namesIn = (address: string): string[] => placesIn(address).map(asOpened)

/** With every detour in it: where `a\..\b/..` leads, each system says otherwise. */
const placesIn = (address: string): string[] =>
  decoded(address)
    .split(/[/\\]/)
    .filter((name) => name !== '')
