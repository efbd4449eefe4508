/*
 * Lets an engine.io connection over plain requests stand in for a browser web socket. What arrives
 * on the line becomes DOM events, which `tell` gives both to the matching `on…` property and to
 * added listeners. The server's reason to end is held until the line closes and goes out as the
 * close event's code.
 */
import { Socket, type SocketOptions } from 'engine.io-client'

type Handler = ((event: Event) => void) | null

/** The messages of a web socket by requests, for networks that let none through. It is used like one. */
export class PolledSocket extends EventTarget {
  onopen: Handler = null
  onmessage: Handler = null
  onerror: Handler = null
  onclose: Handler = null
  private readonly line: Socket
  /** Why the server ends it. */
  private code?: number

  constructor(options: Partial<SocketOptions>) {
    super()
    this.line = new Socket(location.origin, { ...options, transports: ['polling'] })
    this.line.on('open', () => this.tell('onopen', new Event('open')))
    this.line.on('message', (data: string) => {
      // A message such as "4001" is held as the code and never reaches `onmessage`.
      if (/^\d+$/.test(data)) this.code = Number(data)
      else this.tell('onmessage', new MessageEvent('message', { data }))
    })
    this.line.on('error', (error) => {
      const { context } = error as { context?: XMLHttpRequest }
      // somebody isn't let in
      this.code ??= Number(/"message":"(\d+)"/.exec(context?.responseText ?? '')?.[1]) || undefined
    })
    // 1006 is the web socket code for an abnormal closure.
    this.line.on('close', () => this.tell('onclose', new CloseEvent('close', { code: this.code ?? 1006 })))
  }

  private tell(handler: 'onopen' | 'onmessage' | 'onclose', event: Event) {
    this[handler]?.(event)
    this.dispatchEvent(event)
  }

  get readyState(): number {
    const states = { opening: 0, open: 1, closing: 2, closed: 3 }
    return states[this.line.readyState]
  }
  send(text: string) {
    this.line.send(text)
  }
  close() {
    this.line.close()
  }
}
