import type { Browser, BrowserContextOptions } from 'playwright-core'
import { afterAll, beforeAll, beforeEach } from 'vitest'
import { createURLFromPath } from '../../common/paths.ts'
import type { ContentPath, Fields } from '../../common/records.ts'
import type { Settings } from '../../server/runtime.ts'
import { login, type Visitor } from './api.ts'
import { openBrowser, visit } from './browser.ts'
import { startTestServer, type TestServer } from './server.ts'

const space = 'spaces/class'

/** The address of a project with these work areas side by side. */
export function addressOf(project: ContentPath, ...panes: Fields[]) {
  const sized = panes.map((pane) => ({ ...pane, size: 100 / panes.length }))
  return `${createURLFromPath(project)}?projectpanes=${encodeURIComponent(JSON.stringify(sized))}`
}

/**
 * A server with one space, and a browser, for the journeys of a file. Each journey makes a project of its own, so that
 * a second try finds nothing that the first one left.
 */
export function useClass(settings?: Partial<Settings>) {
  let browser: Browser
  let server: TestServer
  let admin: Visitor
  let projects = 0

  beforeAll(async () => {
    browser = await openBrowser()
    server = await startTestServer({ settings })
    admin = await login(server.url)
    await admin.post('spaces/_create', { title: 'Class', requested_slug: 'class', $status: 'public' })
  })
  // what was open before stays for all journeys
  beforeEach(() => {
    const lasting = new Set(browser.contexts())
    return async () => {
      for (const context of browser.contexts()) if (!lasting.has(context)) await context.close()
    }
  })
  afterAll(async () => {
    await browser.close()
    await server.stop()
  })

  /** Somebody's device with these work areas of a project side by side. */
  const openPanes = (project: ContentPath, panes: Fields[], device?: BrowserContextOptions) =>
    visit(browser, server.url + addressOf(project, ...panes), undefined, {
      viewport: { width: 1100, height: 800 },
      ...device,
    })

  return {
    get browser() {
      return browser
    },
    get server() {
      return server
    },
    get admin() {
      return admin
    },

    /** Everybody may work in it, unless its fields say otherwise. */
    async makeProject(fields: Fields = {}): Promise<ContentPath> {
      const open = { title: `project-${++projects}`, $status: 'public', $admins: 'everyone', ...fields }
      const { body } = await admin.post(`${space}/projects/_create`, { requested_slug: open.title, ...open })
      return `${space}/projects/${body.new_folder_slug}`
    },

    /** As after a power cut: the server ends without a word; `start` it again, at the same address. */
    async kill() {
      await server.stop({ keep: true, signal: 'SIGKILL' })
      return async () => {
        const own = { ...settings, desired_port: Number(new URL(server.url).port) }
        server = await startTestServer({ folder: server.folder, settings: own })
      }
    },

    /** Somebody's device at an address of the server. */
    visit: (address: string, who?: Visitor, device?: BrowserContextOptions) =>
      visit(browser, server.url + address, who, device),

    openPanes,
    /** Somebody's window on the publications of a project, or on the one that the pane names. */
    openPublications: (project: ContentPath, pane: Fields = {}, device?: BrowserContextOptions) =>
      openPanes(project, [{ type: 'publish', ...pane }], device),
  }
}

export type Class = ReturnType<typeof useClass>
