/*
 * Checks that people can write texts, alone and together, when their page reaches the server over
 * a wire whose proxy stops web sockets. Pages type through that wire, and the outcome is read back
 * with `stored` or from the pages themselves. The wire laid in `beforeAll` serves both tests, so
 * its proxy has to stay in place between them.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { useClass } from '../support/class.ts'
import { textOn, useText, words } from '../support/text.ts'
import { layWire } from '../support/wire.ts'

/** Some schools have a proxy that lets no web socket through. */
const here = useClass()
const story = useText(here)
const { stored } = story

let proxy: Awaited<ReturnType<typeof layWire>>
beforeAll(async () => {
  proxy = await layWire(here.server.url)
  proxy.layProxy()
  // Vitest runs a function returned from `beforeAll` as the teardown.
  return () => proxy.remove()
})

const eventually = <Value>(read: () => Value) => expect.poll(read, { timeout: 30_000 })

test.each(['there', 'on a tablet that was brought there', 'where web sockets get no answer'])(
  'what is written %s is stored at once, and the page can be left unasked',
  async (where) => {
    const wire = where === 'there' ? proxy : await layWire(here.server.url)
    const page = await story.edit(here.admin, wire.url)
    // The other two cases open the page first, so the proxy only matters once the old line is cut
    // and mended.
    wire.layProxy(where.includes('answer') ? 'swallows' : 'refuses')
    if (wire !== proxy) {
      wire.cut()
      wire.mend()
    }
    const questions: string[] = []
    // A question on leaving is noted and accepted, so it fails the last check instead of blocking
    // the way out.
    page.on('dialog', (dialog) => {
      questions.push(dialog.type())
      void dialog.accept()
    })
    await page.keyboard.type(' It is deep.')
    await eventually(stored).toBe('The sea. It is deep.')
    await page.keyboard.type(' And wide.')
    await eventually(stored).toBe('The sea. It is deep. And wide.')
    expect(await page.locator('._toast').count()).toBe(0)
    await page.goto('about:blank')
    expect(questions).toEqual([])
  },
)

test('who writes there, and who has a line, write one text together', async () => {
  const names = ['Ana', 'Ben', 'Cyd', 'Dan']
  await here.admin.patch(story.text, { $content: names.map((name) => `<p>${name}:</p>`).join('') })
  const pages = [
    await story.edit(here.admin, proxy.url),
    await story.edit(story.ana, proxy.url),
    await story.edit(),
    await story.edit(),
  ]
  const wordsOf = (line: number) => Array.from({ length: 20 }, (_, word) => ` ${'abcd'[line]}${word}`)
  const write = async (page: Page, line: number) => {
    await words(page).locator('p').nth(line).click()
    await page.keyboard.press('End')
    for (const word of wordsOf(line)) await page.keyboard.type(word, { delay: 50 })
  }
  await Promise.all(pages.map(write))
  const whole = names.map((name, line) => `${name}:${wordsOf(line).join('')}`).join('')
  await eventually(stored).toBe(whole)
  for (const page of pages) await eventually(async () => (await textOn(page)).replace(/\n/g, '')).toBe(whole)
})
