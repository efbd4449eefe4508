import { once } from 'node:events'
import http from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { connectOutside } from '../store/transfer/outside.ts'

/**
 * The way by which a browser of ours shows pages of other sites: whatever they load or lead to, they see nothing that
 * only this machine can reach.
 */
function makeProxy(for_network: boolean) {
  const proxy = http.createServer((request, response) => {
    const { hostname, port, pathname, search } = URL.parse(request.url ?? '') ?? { hostname: '' }
    if (!hostname) return response.writeHead(400).end()
    const { method, headers } = request
    // A refused one fails before the request listens to it.
    const createConnection = () =>
      connectOutside(hostname, Number(port) || 80, for_network).on('error', () => response.destroy())
    const onward = http.request(
      { method, headers, path: `${pathname}${search}`, createConnection },
      (answer) => {
        try {
          response.writeHead(answer.statusCode!, answer.headers)
          answer.pipe(response)
        } catch {
          response.destroy() // an answer that no server should give
        }
      },
    )
    onward.on('error', () => response.destroy())
    response.on('close', () => onward.destroy())
    request.pipe(onward)
  })

  return proxy.on('connect', (request, near: Socket, head: Buffer) => {
    const { hostname = '', port = '' } = URL.parse(`http://${request.url}`) ?? {}
    const far = connectOutside(hostname, Number(port) || 80, for_network)
    near.on('error', () => far.destroy())
    far.on('error', () => near.destroy())
    far.once('connect', () => {
      near.write('HTTP/1.1 200 Connected\r\n\r\n')
      far.write(head)
      far.pipe(near).pipe(far)
    })
  })
}

const proxies = { outside: makeProxy(false), network: makeProxy(true) }

/** Its address; it listens from the first call on. The one `for_network` also leads into the school's own network. */
export async function outsideProxy(for_network = false): Promise<string> {
  const proxy = proxies[for_network ? 'network' : 'outside']
  if (!proxy.listening) await once(proxy.listen(0, '127.0.0.1').unref(), 'listening')
  return `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
}
