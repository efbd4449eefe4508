import { createReadStream, createWriteStream } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'

/**
 * What our server is measured against: one that moves bytes between the disk and the wire and does nothing else. The
 * address is the absolute path of a file, or of a folder whose files are sent one after the other.
 */
const server = createServer(async (request, response) => {
  const place = decodeURI(request.url!)
  if (request.method === 'GET') {
    const isFolder = (await stat(place)).isDirectory()
    const files = isFolder ? (await readdir(place)).map((name) => path.join(place, name)) : [place]
    await pipeline(async function* () {
      for (const file of files) yield* createReadStream(file)
    }, response)
  } else {
    await pipeline(request, createWriteStream(place, { flush: true }))
    response.end()
  }
})
server.listen(0, () => process.send?.((server.address() as AddressInfo).port))
