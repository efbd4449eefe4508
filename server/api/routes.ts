import type { Express, NextFunction, Request, Response } from 'express'
import { dev } from '../log/dev-log.ts'
import { instanceAdmin, instancePassword } from './checks.ts'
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
import { get, open, patch, post, serve } from './router.ts'

/**
 * Every request under `/_api2`, in the order in which the routes are tried. A place is written as `place.ts` tells;
 * the checks run from left to right, and the handler only when all let the request pass.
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
  get('_users', [instancePassword], getAllUsers),
  patch('_users/NAME', [instancePassword], updateUser),
]

export function init(app: Express) {
  app.get('/_perf', loadPerf)
  app.use('/_api2', admitAnyOrigin, logRequest, serve(routes))
  app.get('/site.webmanifest', loadManifest)
  app.get('/robots.txt', loadRobots)
  app.get('/{*path}', loadIndex)
}

/** Clients of other instances show folders of this one. */
function admitAnyOrigin(request: Request, response: Response, next: NextFunction) {
  const { origin } = request.headers
  if (origin) response.set('Access-Control-Allow-Origin', origin).vary('Origin')
  if (request.method !== 'OPTIONS') return next()
  response.set('Access-Control-Allow-Methods', 'GET,HEAD,PUT,PATCH,POST,DELETE')
  const wanted = request.headers['access-control-request-headers']
  if (wanted) response.set('Access-Control-Allow-Headers', wanted).vary('Access-Control-Request-Headers')
  response.status(204).end()
}

function logRequest({ method, originalUrl }: Request, response: Response, next: NextFunction) {
  const arrived = Date.now()
  dev.logapi(`Requested ${method} ${originalUrl}`)
  response.once('finish', () => {
    const length = response.get('Content-Length')
    const payload = length ? `, payload ${length} bytes` : ''
    const took = `status ${response.statusCode}, took ${Date.now() - arrived} ms`
    dev.logapi(`Finished ${method} ${originalUrl}, ${took}${payload}`)
  })
  next()
}
