import { randomUUID } from 'node:crypto'
import type { BrowserContext, Page } from 'playwright-core'
import { inBackground } from '../server/log/background.ts'
import { openExternal, openFolder, pickFolder } from './system.ts'

const binding = '__treskDesktop'

/**
 * Gives the pages of the program, and no others, the object `desktopAPI` by which they talk to the desktop program.
 * `quit` is asked for by a key. The library has bindings, too, but any page could end the program by calling them with
 * something that makes no sense.
 */
export async function buildBridge(context: BrowserContext, home: string, quit: () => void) {
  // an uploaded page has an address of the program, too, and can call the binding
  const key = randomUUID()
  function hear(page: Page, text: string) {
    if (!text.startsWith(key)) return
    const message = JSON.parse(text.slice(key.length))
    if (message.type === 'open_path') openFolder(message)
    if (message.type === 'open_external') openExternal(message.url)
    if (message.type === 'get_path')
      inBackground('asking for a folder', answerWithFolder(page, message.question))
    if (message.type === 'quit') quit()
  }
  async function listen(page: Page) {
    const session = await context.newCDPSession(page)
    session.on('Runtime.bindingCalled', ({ payload }) => hear(page, payload))
    // without it, the next page in the window would have no binding
    await session.send('Runtime.enable')
    await session.send('Runtime.addBinding', { name: binding })
  }
  await context.addInitScript(addToPage, { origin: new URL(home).origin, binding, key })
  context.on('page', (page) => inBackground('listening to a window', listen(page)))
  await Promise.all(context.pages().map(listen))
}

/** Where the system shows no dialog for folders, the page itself asks for the path. */
async function answerWithFolder(page: Page, question: unknown) {
  const picked = await pickFolder()
  const path_to_content =
    picked === 'no_picker'
      ? await page.evaluate(
          (text) => (globalThis as unknown as { prompt(text: string): string | null }).prompt(text),
          String(question ?? ''),
        )
      : picked
  if (!path_to_content) return
  await page.evaluate(
    (detail) => (globalThis as unknown as EventTarget).dispatchEvent(new CustomEvent('fromMain', { detail })),
    { type: 'new_path', path_to_content },
  )
}

/** Runs in each new page, before its own scripts. */
function addToPage({ origin, binding, key }: Record<'origin' | 'binding' | 'key', string>) {
  // eslint-disable-next-line @typescript-eslint/no-explicit-any -- the server's types know no pages
  const page = globalThis as any
  // that of an uploaded page is 'null', wherever it lies
  if (page.top !== page || page.origin !== origin) return
  const toMain = (message: object) => page[binding](key + JSON.stringify(message))
  page.desktopAPI = {
    send: (channel: string, message: object) => void (channel === 'toMain' && toMain(message)),
    receive(channel: string, listener: (message: unknown) => void) {
      if (channel === 'fromMain')
        page.addEventListener('fromMain', (event: CustomEvent) => listener(event.detail))
    },
  }
  page.addEventListener(
    'keydown',
    (event: { key: string; preventDefault(): void } & Record<string, boolean>) => {
      const is_command = (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey
      const key = is_command && event.key.toLowerCase()
      if (key !== 'n' && key !== 'q') return
      event.preventDefault()
      if (key === 'q') toMain({ type: 'quit' })
      else page.open(origin, '_blank', 'noopener,popup,width=1000,height=800')
    },
  )
}
