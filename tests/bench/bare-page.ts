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

/** Serves plain pages, whose pictures and font come from the server as they are. Each is sent with its headers. */
export async function startBarePages(url: string) {
  const pages = new Map<string, Buffer>()
  const { headers: own_headers } = await fetch(url)
  const agent = new http.Agent({ keepAlive: true })
  const server = http.createServer((request, response) => {
    const page = pages.get(request.url!)
    if (page) {
      // Some have browsers open the page in a process of its own.
      for (const [name, value] of own_headers)
        if (!/^(connection|content-length|date|etag|keep-alive|transfer-encoding)$/.test(name))
          response.setHeader(name, value)
      return void response.setHeader('content-encoding', 'gzip').end(page)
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
