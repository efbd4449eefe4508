import path from 'node:path'
import express, { type RequestHandler, type Response } from 'express'
import { runtime } from '../runtime.ts'
import { LARGE_PIECE } from '../store/disk/aside.ts'
import { noteReader } from '../store/disk/readers.ts'

/** For files whose address changes with their content. */
const for_ever = 'max-age=31536000, immutable'
const hasMark = ({ req }: Response) => req.query.v !== undefined

/** Neither folder pages nor redirects: an uploaded `index.html` must not stand in for the home page. */
const filesOnly = { index: false, redirect: false } as const

/** The library reads files with it, though its types don't know that. */
const large_pieces = { highWaterMark: LARGE_PIECE }

/** Home, `/+space`, `/@person` and `/reset-password` belong to the program, whatever files somebody adds to the place. */
const own_addresses = /^\/([^/.]*|robots\.txt|site\.webmanifest)$/

export function contentFiles(): RequestHandler {
  const thumbs = path.join(runtime.pathToUserContent, 'thumbs') + path.sep
  const files = express.static(runtime.pathToUserContent, {
    ...filesOnly,
    ...large_pieces,
    setHeaders(res, file) {
      if (process.platform === 'win32')
        res.once(
          'close',
          noteReader(file, () => res.destroy()),
        )
      res.type(path.extname(file))
      const is_for_ever = file.startsWith(thumbs) && hasMark(res as Response)
      // by browsers alone: a proxy in between would go on showing what was removed
      if (is_for_ever && !(res as Response).req.query.bin_key)
        res.set('Cache-Control', `private, ${for_ever}`)
      // uploaded pages may run their scripts, but not as part of this site, where logins lie
      if (/html|xml/.test(String(res.get('Content-Type')))) {
        res.set('Content-Security-Policy', 'sandbox allow-scripts')
      }
    },
  })
  // no content lies under the API's name, and the disk may be busy with thirty photos
  return (req, res, next) =>
    req.path.startsWith('/_api2/') || own_addresses.test(req.path) ? next() : files(req, res, next)
}

/** Smaller first. The build leaves copies: to pack a script for each who asks would keep everybody's files waiting. */
const encodings = ['br', 'gzip']

export function clientFiles(): RequestHandler {
  const client = path.join(runtime.appRoot, 'dist', 'client')
  const filesIn = (folder: string, encoding?: string) =>
    express.static(folder, {
      ...filesOnly,
      // A piece of the one copy must never complete the other.
      acceptRanges: false,
      setHeaders(res: Response, file) {
        if (encoding) res.set('Content-Encoding', encoding)
        if (file.endsWith(`${path.sep}build.js`)) res.set('Cache-Control', 'no-cache')
        else if (file.includes(`${path.sep}assets${path.sep}`) || (file.endsWith('.woff2') && hasMark(res)))
          res.set('Cache-Control', `public, ${for_ever}`)
      },
    })
  const files = filesIn(client)
  const packed = encodings.map((name) => ({ name, copies: filesIn(path.join(client, 'packed', name), name) }))
  return (req, res, next) => {
    res.vary('Accept-Encoding')
    const { copies } = packed.find(({ name }) => req.acceptsEncodings(name)) ?? {}
    if (!copies) return files(req, res, next)
    copies(req, res, () => files(req, res, next))
  }
}
