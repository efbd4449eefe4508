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
async function open(values: PageValues) {
  const page = new Window({
    settings: { enableJavaScriptEvaluation: true, suppressInsecureJavaScriptEnvironmentWarning: true },
  })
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
})
