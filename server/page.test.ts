/*
 * Renders the page with `renderPage` and lets happy-dom parse it and run its inline scripts, so
 * the tests judge what a browser makes of the markup. Each test opens a window of its own.
 */
import { fileURLToPath } from 'node:url'
import { Window } from 'happy-dom'
import { beforeAll, describe, expect, it } from 'vitest'
import type { PageGlobals } from '#common/app_infos.ts'
import { renderPage, type PageValues } from './page.ts'
import { runtime } from './runtime.ts'

beforeAll(() => {
  runtime.appRoot = fileURLToPath(new URL('..', import.meta.url))
})

/** The page as a browser reads it, its own first script run. */
async function open(values: PageValues, prepare = (_page: Window) => {}) {
  const page = new Window({
    settings: { enableJavaScriptEvaluation: true, suppressInsecureJavaScriptEnvironmentWarning: true },
  })
  // Comes before the page is written, since its inline scripts run while it is parsed: a method
  // deleted later would still be there when the page looks for it.
  prepare(page)
  page.document.write((await renderPage(values)).replaceAll(/<script type="module".*?<\/script>/g, ''))
  return page as typeof page & PageGlobals
}

describe('page', () => {
  const tricky = `</script><script>window.broken = true</script><!--\u2028<script>"&'`

  it('shows texts of people as texts', async () => {
    const page = await open({ instance_meta: { name: tricky }, favicon_url: `"><img onerror=1>` })
    expect(page.document.title).toBe(tricky)
    expect(page.app_infos.instance_meta.name).toBe(tricky)
    expect(page).not.toHaveProperty('broken')
    expect(page.document.querySelector('img')).toBeNull()
    expect(page.document.querySelector('#app')).not.toBeNull()
  })

  it('says in a browser that is too old for the program that no work is lost', async () => {
    const page = await open({}, (page) => page.eval('delete Array.prototype.toSpliced'))
    expect(page.document.querySelector('#app')).toBeNull()
    expect(page.document.querySelector('[role=alert]')?.textContent).toContain('all work is still there')
  })
})
