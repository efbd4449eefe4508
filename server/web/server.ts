import { constants as crypto } from 'node:crypto'
import { once } from 'node:events'
import http from 'node:http'
import https from 'node:https'
import { constants } from 'node:zlib'
import compression from 'compression'
import express, { type NextFunction, type Request, type Response } from 'express'
import helmet from 'helmet'
import { codeOf } from '#common/errors.ts'
import { relay_path } from '#common/shared-texts.ts'
import { init as initRoutes } from '../api/routes.ts'
import { init as initSockets } from '../live/hub.ts'
import { serverRTC } from '../live/text-relay.ts'
import { dev } from '../log/dev-log.ts'
import { journal } from '../log/journal.ts'
import { mark_address, own_mark } from '../neighbour.ts'
import { lineUp, noteConnection } from '../rights/line-up.ts'
import { runtime } from '../runtime.ts'
import { forgetUnread } from '../store/transfer/unread.ts'
import { RequestWithoutCrumbs } from './crumbs.ts'
import { failAlone } from './fail-alone.ts'
import { fewConnections } from './few-connections.ts'
import { guard } from './guard.ts'
import { oneAtATime } from './one-at-a-time.ts'
import { endSilentUploads } from './silence.ts'
import { slowEachAddress } from './slow-down.ts'
import { clientFiles, contentFiles } from './static-files.ts'

const connections = {
  IncomingMessage: RequestWithoutCrumbs,
  // by default a request may last five minutes, but a film on a slow network takes longer
  requestTimeout: 0,
  headersTimeout: 60_000,
  // longer than proxies keep their connections, or they would send requests into closed ones
  keepAliveTimeout: 65_000,
  // the others are answered like any request: a proxy takes us for broken where we only hang up, and sends nobody's for a while
  shouldUpgradeCallback: ({ url = '' }: http.IncomingMessage) =>
    url.startsWith('/socket.io/') || url.split('?')[0] === relay_path,
}

/** Builds the one server of the process and answers once it listens. */
export async function startServer({ slow_down_after }: { slow_down_after: number }) {
  const { settings, appInfos } = runtime
  dev.logverbose('Starting server 1')
  const app = express()
  app.use(
    helmet({
      contentSecurityPolicy: false,
      crossOriginResourcePolicy: false,
      // Map tiles are served only to pages that say on which site they are. From a private place, somebody's uploaded page
      // would learn the whole address, by which it opens.
      referrerPolicy: { policy: 'origin' },
    }),
  )
  app.use(keepDevices)
  app.use('/_api2', slowEachAddress(slow_down_after))

  const server = guarded(createServer(app))
  // far more than browsers and proxies send: each window keeps its own, and thousands take twenty times their length
  server.maxHeadersCount = 100
  dev.logverbose('Starting server 2')
  initSockets(server)

  app.use(endSilentUploads(120_000))
  app.use(lineUp)
  app.get(mark_address, (_req, res) => void res.type('text').send(own_mark))
  app.use(guard)
  app.use(forgetUnread)
  app.use(contentFiles())
  app.use('/_client', clientFiles(), (_req, res) => void res.sendStatus(404))
  // to pack more would take four times as long, on the threads that read everybody's files
  const quickly = { level: 1, brotli: { params: { [constants.BROTLI_PARAM_QUALITY]: 1 } } }
  // behind the files, which would be packed anew for each request
  app.use(compression(quickly))
  journal.log({ message: 'Server up and running', from: 'server' })
  serverRTC(server)
  journal.log({ message: 'Server RTC initialized', from: 'server' })

  initRoutes(app)
  dev.logverbose('API ready')
  app.use(answerFailure)

  // the smaller one first: whatever it lacks must show before the start counts as a success
  if (settings.protocol === 'https' && settings.redirect_port !== '')
    await once(guarded(http.createServer(redirect)).listen(settings.redirect_port), 'listening')
  await once(server.listen(appInfos.port), 'listening')
  const running = `Server up and running. Go to ${settings.protocol}://${settings.host}:${appInfos.port}`
  dev.log(running)
  journal.log({ message: running, from: 'server' })
}

function guarded<Any extends http.Server>(server: Any): Any {
  const guarded = oneAtATime(failAlone(server))
  if (runtime.settings.protocol === 'https') return fewConnections(guarded)
  return guarded.on('connection', noteConnection)
}

function createServer(app: express.Express): http.Server {
  const { tls } = runtime
  if (!tls) return http.createServer(connections, app)
  // all browsers know these; others take ten times as long, and strangers could have thousands of keys made
  const ecdhCurve = 'X25519:P-256'
  // no browser greets anew on an open line, and strangers could do so on thousands at once
  const secureOptions = crypto.SSL_OP_NO_RENEGOTIATION
  const server = https.createServer({ ...tls, ecdhCurve, secureOptions, ...connections }, app)
  // Node.js would keep some of those for ever that break off while their answer is written
  return server.on('secureConnection', (socket) => socket.once('end', () => socket.setTimeout(60_000)))
}

/** Nobody asks anew who once let tresk use the camera: a page that it shows in a frame would have it, too. */
function keepDevices(_req: Request, res: Response, next: NextFunction) {
  const devices = ['camera', 'display-capture', 'geolocation', 'microphone']
  res.set('Permissions-Policy', devices.map((device) => `${device}=(self)`).join(', '))
  next()
}

function redirect(req: http.IncomingMessage, res: http.ServerResponse) {
  // nobody has more to ask here, and tens of thousands of requests a second would hold up everybody
  res.shouldKeepAlive = false
  res.writeHead(301, { Location: `https://${req.headers.host}${req.url}` }).end()
}

/** What went wrong outside a handler: its code and nothing else. */
function answerFailure(error: Error & { status?: number }, req: Request, res: Response, next: NextFunction) {
  if (res.headersSent) return next(error)
  // the framework's own refusals, such as an address that can't be read, keep their status
  const refused = error.status !== undefined && error.status >= 400 && error.status < 500
  if (!refused) dev.error(`${req.method} ${req.path}`, error)
  res.status(refused ? error.status! : 500).json({ code: codeOf(error) })
}
