import { createServer, type AddressInfo } from 'node:net'

/** The first port that nobody on this machine uses, among `desired_port` and the twenty after it. */
export async function findPort(desired_port: number): Promise<number> {
  let cause: unknown
  for (let step = 0; step <= 20; step++) {
    // with 0, the system chooses anew each time
    const port = desired_port && desired_port + step
    try {
      // some systems let one program take a port for all addresses while another has it for this machine alone
      return await open(await open(port, '127.0.0.1'))
    } catch (error) {
      cause = error
    }
  }
  throw new Error(`No free port between ${desired_port} and ${desired_port + 20}`, { cause })
}

function open(port: number, host?: string): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer()
    server.once('error', reject)
    server.listen({ port, host }, () => {
      const { port: opened } = server.address() as AddressInfo
      server.close(() => resolve(opened))
    })
  })
}
