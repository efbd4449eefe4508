/*
 * Speaks just enough SMTP for a client to hand over mails, and keeps them in memory. Each
 * connection is either in its commands or in the text of a mail.
 */
import { once } from 'node:events'
import { createServer, type AddressInfo } from 'node:net'

/** A mail server that keeps what it gets. */
export async function startMailbox() {
  const mails: string[] = []
  const server = createServer((socket) => {
    // `undefined` means that commands are expected; a string, even an empty one, collects text. It
    // may come in several pieces, until a line with a lone dot ends it.
    let mail: string | undefined
    const answer = (line: string) => socket.write(`${line}\r\n`)
    answer('220 ready')
    socket.setEncoding('utf8').on('data', (text: string) => {
      if (mail !== undefined) {
        mail += text
        if (!mail.endsWith('\r\n.\r\n')) return
        mails.push(mail)
        mail = undefined
        answer('250 kept')
      } else if (text.startsWith('DATA')) {
        mail = ''
        answer('354 go on')
      } else if (text.startsWith('QUIT')) socket.end('221 bye\r\n')
      else answer('250 ok')
    })
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    host: '127.0.0.1',
    port: (server.address() as AddressInfo).port,
    /** The text of each mail, its transfer encoding undone. */
    mails: () => mails.map((mail) => mail.replace(/=\r\n/g, '').replace(/=3D/g, '=')),
    stop: () => server.close(),
  }
}
