import path from 'node:path'
import type { NextFunction, Request, Response } from 'express'

/** Refuses the files of the content folder that only the server may read. */
export function guard(req: Request, res: Response, next: NextFunction) {
  if (isInternal(req.path)) res.status(403).type('text').send('Access not allowed.')
  else next()
}

/** Judges the path that would be opened: decoded, and without detours such as `//` or `/.`. */
export function isInternal(address: string): boolean {
  const opened = path
    .normalize(`/${decoded(address)}`)
    .replaceAll(path.sep, '/')
    // by way of capitals, as disks do that take `ſ` for `s`
    .toUpperCase()
    .toLowerCase()
  // some systems open `meta.txt.`, `meta.txt ` and `meta.txt::$DATA` as `meta.txt`
  const place = opened
    .replace(/:[^/]*/g, '')
    // begun anew at each of a thousand points, the search would take as long as a film
    .replace(/(?<![. ])[. ]+(?=\/|$)/g, '')
    .replace(/\/$/, '')
  return (
    place.includes('/meta.txt') ||
    place.endsWith('/tokens.json') ||
    place.endsWith('/meta_archive.jsonl') ||
    // what was removed, what was said among a few, and who read it
    /^\/(journal|archives|chats|thumbs\/chats)(\/|$)/.test(place) ||
    /^\/authors\/[^/]+\/chat-read-index/.test(place) ||
    // and they know `tokens.json` as `tokens~1.jso` too
    /~\d\.jso$/.test(place)
  )
}

function decoded(address: string): string {
  try {
    return decodeURIComponent(address)
  } catch {
    return address
  }
}
