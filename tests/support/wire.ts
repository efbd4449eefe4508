import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'

/** A way to a server that can be cut, as a wireless network is. */
export async function layWire(url: string) {
  const { port } = new URL(url)
  const ends = new Set<Socket>()
  let is_cut = false
  const server = createServer((near) => {
    if (is_cut) return near.destroy()
    const far = connect(Number(port), 'localhost')
    for (const [end, other] of [
      [near, far],
      [far, near],
    ] as const) {
      ends.add(end)
      end.on('error', () => {}).on('close', () => other.destroy())
      end.pipe(other)
    }
  })
  await once(server.listen(0, 'localhost'), 'listening')
  return {
    url: `http://localhost:${(server.address() as AddressInfo).port}`,
    cut() {
      is_cut = true
      for (const end of ends) end.destroy()
      ends.clear()
    },
    mend: () => (is_cut = false),
    remove: () => server.close(),
  }
}
