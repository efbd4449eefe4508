import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'

/** A way to a server that can be cut, as a wireless network is. */
export async function layWire(url: string) {
  const { port } = new URL(url)
  const ends = new Set<Socket>()
  let is_cut = false
  let proxy: 'refuses' | 'swallows' | undefined
  let losing: RegExp | undefined
  const lost: string[] = []
  let vain = 0
  const server = createServer((near) => {
    if (is_cut) {
      vain++
      return near.destroy()
    }
    const far = connect(Number(port), 'localhost')
    for (const [end, other] of [
      [near, far],
      [far, near],
    ] as const) {
      ends.add(end)
      end.on('error', () => {}).on('close', () => other.destroy())
    }
    near.pipe(far)
    let is_swallowed = false
    near.once('data', (greeting) => {
      if (!proxy || !/^Upgrade:/im.test(greeting.toString('latin1'))) return
      if (proxy === 'refuses') near.destroy()
      else is_swallowed = true
    })
    let loses: string | undefined
    near.on('data', (piece) => (loses ??= losing?.exec(piece.toString('latin1'))?.[0]))
    far.on('data', (piece) => {
      if (is_swallowed) return
      if (!loses) return near.write(piece)
      losing = undefined
      lost.push(loses)
      near.resetAndDestroy()
    })
  })
  await once(server.listen(0, 'localhost'), 'listening')
  return {
    url: `http://localhost:${(server.address() as AddressInfo).port}`,
    cut() {
      is_cut = true
      vain = 0
      for (const end of ends) end.destroy()
      ends.clear()
    },
    mend: () => (is_cut = false),
    /** Lets no web socket through from now on, as the proxies of some schools do; some never answer one. */
    layProxy: (what: typeof proxy = 'refuses') => void (proxy = what),
    /** How often somebody has tried to connect since the cut. */
    vain: () => vain,
    /** Lets the next request that matches arrive, and resets the connection in place of its answer, as proxies do. */
    loseAnswer: (request: RegExp) => void (losing = request),
    /** The requests whose answers got lost. */
    lost,
    remove: () => server.close(),
  }
}
