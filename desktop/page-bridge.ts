import { randomUUID } from 'node:crypto'
import type { BrowserContext, Page } from 'playwright-core'
import { inBackground } from '../server/log/background.ts'
import { openExternal, openFolder, pickFolder } from './system.ts'

/**
 * Gives the pages of the program, and no others, the object `desktopAPI` by which they talk to the desktop program.
 * `quit` is asked for by a key. They talk by their console: a function of ours would be there for every page, also for an
 * uploaded one, which could end the program by a call that makes no sense.
 */
export async function buildBridge(context: BrowserContext, home: string, quit: () => void) {
  // an uploaded page has an address of the program, and a console, too
  const key = randomUUID()
  context.on('console', (line) => {
    const [page, text] = [line.page(), line.text()]
    if (!page || !text.startsWith(key)) return
    const message = JSON.parse(text.slice(key.length))
    if (message.type === 'open_path') openFolder(message)
    if (message.type === 'open_external') openExternal(message.url)
    if (message.type === 'get_path')
      inBackground('asking for a folder', answerWithFolder(page, message.question))
    if (message.type === 'quit') quit()
  })
  await context.addInitScript(addToPage, { origin: new URL(home).origin, key })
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
function addToPage({ origin, key }: Record<'origin' | 'key', string>) {
  // eslint-disable-next-line @typescript-eslint/no-explicit-any -- the server's types know no pages
  const page = globalThis as any
  // that of an uploaded page is 'null', wherever it lies
  if (page.top !== page || page.origin !== origin) return
  const toMain = (message: object) => page.console.debug(key + JSON.stringify(message))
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
