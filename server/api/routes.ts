/*
 * Holds the table of API routes and hooks it into an Express app together with the pages. A
 * request under `/_api2` first gets its cache headers, then passes the rules for other origins,
 * then is logged, and only then reaches the table. Each route there lists its checks beside its
 * handler, or gives `open` a reason for having none. Order counts in both places: wide patterns
 * such as `FOLDER/NAME` stand behind narrow ones, and the page for all other addresses comes after
 * everything else.
 */
import type { Express, NextFunction, Request, Response } from 'express'
import { mark_header } from '#common/request-marks.ts'
import { dev } from '../log/dev-log.ts'
import { isForeign } from '../store/transfer/network.ts'
import {
  loginToFolder,
  logoutFromFolder,
  recoverPasswordOfFolder,
  resetPasswordOfFolder,
} from './accounts/login.ts'
import {
  account,
  admin,
  contribute,
  create,
  exists,
  instanceAdmin,
  instancePassword,
  notPrivate,
  openTopic,
  ownMessage,
  storeTexts,
} from './handling/checks.ts'
import { downloadFolder, downloadFolderType, downloadSources } from './downloads/downloads.ts'
import { getFilesBin, removeBinFile, restoreFileFromBin } from './files/bin.ts'
import { copyFile } from './files/copies.ts'
import { getFile, regenerateThumbs, removeFile, removeFiles, updateFile, uploadFile } from './files/files.ts'
import { getFolderBin, removeBinFolder, restoreFolderFromBin } from './folders/bin.ts'
import { createFolder, importFolder, removeFolder, removeFolders, updateFolder } from './folders/changes.ts'
import { copyFolder, remixFolder } from './folders/copies.ts'
import {
  getFolder,
  getFolderHistory,
  getFolders,
  getFoldersBySlugs,
  getPublicFolder,
} from './folders/reads.ts'
import {
  checkSignupPassword,
  checkToken,
  confirm,
  downloadLog,
  getAllUsers,
  getLocalNetworkInfos,
  getLogs,
  getStoragePath,
  restartApp,
  setStoragePath,
  updateUser,
} from './instance.ts'
import { loadIndex, loadManifest, loadPerf, loadRobots } from './pages.ts'
import { long } from './handling/body.ts'
import { get, open, passOn, patch, post, remove, serve } from './handling/router.ts'
import { exportFolder, generatePreview, optimizeFile } from './tasks.ts'
import { keepCounts } from './handling/tell.ts'

/**
 * Every request under `/_api2`, in the order in which the routes are tried. A place is written as `handling/place.ts` tells;
 * the checks run from left to right, and the handler only when all let the request pass. What people write may be `long`.
 */
export const routes = [
  get('_networkInfos', [instancePassword], getLocalNetworkInfos),
  get('_authCheck', [instancePassword], confirm),
  get('_tokenCheck', open('a login is tested before the instance password is known'), checkToken),
  post('_signupCheck', [instancePassword], checkSignupPassword),
  get('_storagePath', [instancePassword, instanceAdmin], getStoragePath),
  patch('_storagePath', [instancePassword, instanceAdmin], setStoragePath),
  post('_restartApp', [instancePassword, instanceAdmin], restartApp),
  get('_logs', [instancePassword, instanceAdmin], getLogs),
  get('_logs/NAME', [instancePassword, instanceAdmin], downloadLog),
  get('FOLDER/_history', [instancePassword, admin], getFolderHistory),
  get('_users', [instancePassword], getAllUsers),
  patch('_users/NAME', [instancePassword], updateUser),

  get('FOLDER/_public', open('the handler tests whether the folder is public'), getPublicFolder),
  get('TYPE/_bin', [instancePassword, admin], getFolderBin),
  post('TYPE/_bin/BINNED/_restore', [instancePassword, admin], restoreFolderFromBin),
  remove('TYPE/_bin/BINNED', [instancePassword, admin], removeBinFolder),
  get('TYPE.zip', [instancePassword, admin], downloadFolderType),

  get('FOLDER/FILE', [instancePassword, openTopic], getFile),
  get('FOLDER/_bin', [instancePassword, admin], getFilesBin),
  post('FOLDER/_bin/FILE/_restore', [instancePassword, admin], restoreFileFromBin),
  remove('FOLDER/_bin/FILE', [instancePassword, admin], removeBinFile),
  // These wait while a folder is about to move, so their records are short; what is long comes as a media.
  post('_upload', [instancePassword, contribute], uploadFile),
  post('FOLDER/_upload', [instancePassword, contribute], uploadFile),
  post('FOLDER/FILE/_optimize', [instancePassword, contribute], optimizeFile),
  patch('FOLDER/FILE', [instancePassword, contribute, ownMessage], updateFile, long),
  patch('FOLDER/FILE/_regenerateThumbs', [instancePassword, contribute], regenerateThumbs),
  remove('FILE', [instancePassword, contribute, storeTexts], removeFile),
  remove('FOLDER/FILE', [instancePassword, contribute, ownMessage, storeTexts], removeFile),
  post('FOLDER/FILE/_copy', [instancePassword, openTopic], copyFile),

  get('TYPE', [instancePassword, notPrivate], getFolders),
  post('FIRST_FOLDER/_login', [instancePassword, account], loginToFolder),
  post('FIRST_FOLDER/_recoverPassword', [instancePassword, account], recoverPasswordOfFolder),
  post('FIRST_FOLDER/_resetPassword', [instancePassword, account], resetPasswordOfFolder),
  post('FIRST_FOLDER/_logout', [instancePassword], logoutFromFolder),
  post('TYPE/_create', [instancePassword, create], createFolder),
  post('TYPE/_import', [instancePassword, create], importFolder),
  post('FOLDER/_export', [instancePassword, admin], exportFolder, long),
  post('FOLDER/_copy', [instancePassword, admin, storeTexts], copyFolder),
  get('FOLDER.zip', [instancePassword, exists, admin], downloadFolder),
  post('FOLDER/_downloadSources', [instancePassword, notPrivate], downloadSources),
  post('FOLDER/_remix', [instancePassword, notPrivate], remixFolder),
  post('FOLDER/_generatePreview', [instancePassword, admin], generatePreview),
  post('FOLDER/_removefiles', [instancePassword, contribute, storeTexts], removeFiles),
  post('TYPE/_removefolders', [instancePassword, admin, storeTexts], removeFolders),
  post('TYPE/_getfolders', [instancePassword], getFoldersBySlugs),
  get('', [instancePassword, notPrivate], getFolder),
  get('FOLDER', [instancePassword, notPrivate], getFolder),
  patch('', [instancePassword, admin, storeTexts], updateFolder, long),
  patch('FOLDER', [instancePassword, admin, storeTexts], updateFolder, long),
  remove('FOLDER', [instancePassword, admin, storeTexts], removeFolder),
  get('FOLDER/NAME', [instancePassword], passOn),
]

/**
 * Express tries what is registered in the order of these calls. `loadIndex` answers whatever GET
 * reaches it, so a GET route added behind it would never get its turn.
 */
export function init(app: Express) {
  app.get('/_perf', loadPerf)
  // `keepApart` comes first so that the early answers of `admitAnyOrigin`, 204 and 403, carry its
  // headers too. Those two answers end the request before `logRequest`, so they do not show up in
  // its log.
  app.use('/_api2', keepApart, admitAnyOrigin, logRequest, serve(routes))
  app.get('/site.webmanifest', loadManifest)
  app.get('/robots.txt', loadRobots)
  // a pattern that decodes nothing, since people may type addresses such as `/50%`
  app.get(/^/, loadIndex)
  keepCounts()
}

/** Whoever takes a shared tablet next would find in its store what was read before, and so would a whole school's proxy. */
function keepApart(_request: Request, response: Response, next: NextFunction) {
  // `private` keeps the answer out of shared caches, and `no-cache` lets a browser store it but
  // makes it ask again before each use. `vary` adds to the header instead of replacing it, so the
  // names added further on join `Authorization`.
  response.set('Cache-Control', 'private, no-cache').vary('Authorization')
  next()
}

/** Clients of other instances show folders of this one. */
function admitAnyOrigin(request: Request, response: Response, next: NextFunction) {
  const { headers, method } = request
  // The caller's own origin is sent back, so the answer differs from one origin to the next and
  // `Vary` has to say so; otherwise a cache could hand one site the permission meant for another.
  // Without an `Origin` header nothing is added.
  if (headers.origin) response.set('Access-Control-Allow-Origin', headers.origin).vary('Origin')
  // A browser asks this way before it sends a request that is not simple. The question is answered
  // here in full, with an empty 204, and never reaches a route.
  if (method === 'OPTIONS') {
    response.set('Access-Control-Allow-Methods', 'GET,HEAD,PUT,PATCH,POST,DELETE')
    // Without this header `asked` and `wanted` stay undefined, and no header is allowed. Names are
    // trimmed and put in lower case before they are compared, so `mark_header` itself must be
    // written in lower case.
    const asked = headers['access-control-request-headers']?.split(',')
    // a header may be called `*`, and to allow that one allows all
    const wanted = asked?.filter((name) => ![mark_header, '*'].includes(name.trim().toLowerCase())).join()
    // Leaving out the mark is what gives it its meaning: a browser does not let a page of another
    // origin send a header that was not allowed here. For example, `authorization, content-type,
    // *` comes back as `authorization, content-type`. When nothing is left, the empty text sends
    // no header.
    if (wanted) response.set('Access-Control-Allow-Headers', wanted).vary('Access-Control-Request-Headers')
    return void response.status(204).end()
  }
  // `_getfolders` is sent as POST but counts as reading, so clients of other instances may use it
  // without a mark. Another POST that only reads would have to be named here as well. In return,
  // no GET route may change anything that matters, since foreign requests pass with it.
  const only_reads = method === 'GET' || method === 'HEAD' || request.path.endsWith('/_getfolders')
  // browsers let only our own pages send a mark; those open since before an update may send some things without
  if (isForeign(request) && headers[mark_header] === undefined && !only_reads)
    return void response.status(403).json({ code: 'not_allowed' })
  // Reads, requests that are not foreign and marked ones get here. This admits them only as far as
  // the routes, whose own checks still follow.
  next()
}

/**
 * Uses `originalUrl` because Express takes the mount path `/_api2` off `url` for what runs below
 * it.
 */
function logRequest({ method, originalUrl }: Request, response: Response, next: NextFunction) {
  const arrived = Date.now()
  dev.logapi(`Requested ${method} ${originalUrl}`)
  // Registered before `next()`, so that even an immediate answer is caught. `finish` comes once
  // the whole answer has been handed to the system; if the connection breaks before that, the log
  // keeps a "Requested" without its "Finished".
  response.once('finish', () => {
    // Answers sent in chunks have no known length, so the payload is left out for them.
    const length = response.get('Content-Length')
    const payload = length ? `, payload ${length} bytes` : ''
    const took = `status ${response.statusCode}, took ${Date.now() - arrived} ms`
    dev.logapi(`Finished ${method} ${originalUrl}, ${took}${payload}`)
  })
  next()
}
