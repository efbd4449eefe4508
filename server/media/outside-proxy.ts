import { once } from 'node:events'
import http from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { connectOutside } from '../store/transfer/outside.ts'

/**
 * Opens the way by which one browser of ours shows pages of other sites, and gives its address: whatever they load or lead
 * to, they see nothing that only this machine can reach. One `for_network` also leads into the school's own network. All that
 * they ask for stands in the line of whoever opens it, until the signal closes it.
 */
export async function outsideProxy(going: { for_network: boolean; signal: AbortSignal }): Promise<string> {
  const proxy = http.createServer((request, response) => {
    const { hostname, port, pathname, search } = URL.parse(request.url ?? '') ?? { hostname: '' }
    if (!hostname) return response.writeHead(400).end()
    const { method, headers } = request
    // A refused one fails before the request listens to it.
    const createConnection = () =>
      connectOutside(hostname, Number(port) || 80, going).on('error', () => response.destroy())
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

  proxy.on('connect', (request, near: Socket, head: Buffer) => {
    const { hostname = '', port = '' } = URL.parse(`http://${request.url}`) ?? {}
    const far = connectOutside(hostname, Number(port) || 80, going)
    near.on('error', () => far.destroy())
    far.on('error', () => near.destroy())
    far.once('connect', () => {
      near.write('HTTP/1.1 200 Connected\r\n\r\n')
      far.write(head)
      far.pipe(near).pipe(far)
    })
  })
  await once(proxy.listen({ port: 0, host: '127.0.0.1', signal: going.signal }).unref(), 'listening')
  return `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
}
