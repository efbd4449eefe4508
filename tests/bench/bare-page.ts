import { once } from 'node:events'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { gzipSync } from 'node:zlib'

export interface Contents {
  /** Addresses on the server. */
  pictures: string[]
  font?: string
  /** What the page's requests were answered, as text. */
  data: string[]
}

/** Serves plain pages, whose pictures and font come from the server as they are, with its own headers. */
export async function startBarePages(url: string) {
  const pages = new Map<string, Buffer>()
  const agent = new http.Agent({ keepAlive: true })
  const server = http.createServer((request, response) => {
    const page = pages.get(request.url!)
    if (page) {
      const headers = { 'content-type': 'text/html; charset=utf-8', 'content-encoding': 'gzip' }
      return void response.writeHead(200, headers).end(page)
    }
    const { method, headers } = request
    const forwarded = http.request(url + request.url, { method, headers, agent }, (answer) => {
      response.writeHead(answer.statusCode!, answer.headers)
      answer.pipe(response)
    })
    request.pipe(forwarded)
  })
  await once(server.listen(0), 'listening')
  const { port } = server.address() as AddressInfo
  return {
    add(name: string, contents: Contents) {
      pages.set(`/${name}`, gzipSync(pageOf(contents)))
      return `http://localhost:${port}/${name}`
    },
    stop() {
      server.close()
      server.closeAllConnections()
      agent.destroy()
    },
  }
}

function pageOf({ pictures, font, data }: Contents) {
  const face = font ? `@font-face { font-family: own; src: url(${font}) } body { font-family: own }` : ''
  const texts = data.map(
    (text) => `<script type="application/json">${text.replaceAll('<', '\\u003c')}</script>`,
  )
  const images = pictures.map((address) => `<img src="${address}" width="160" alt="" />`)
  return `<!doctype html>
<html>
  <head><title>Pictures</title><style>${face}</style></head>
  <body>
    <h1>Pictures</h1>
    ${images.join('\n    ')}
    ${texts.join('\n    ')}
    <script>
      for (const { text } of document.querySelectorAll('[type="application/json"]')) JSON.parse(text)
    </script>
  </body>
</html>
`
}
