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
  return () => proxy.remove()
})

const eventually = <Value>(read: () => Value) => expect.poll(read, { timeout: 30_000 })

test.each(['there', 'on a tablet that was brought there'])(
  'what is written %s is stored at once, and the page can be left unasked',
  async (where) => {
    const wire = where === 'there' ? proxy : await layWire(here.server.url)
    const page = await story.edit(here.admin, wire.url)
    wire.layProxy()
    if (wire !== proxy) {
      wire.cut()
      wire.mend()
    }
    const questions: string[] = []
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

test('who writes there, and who has a line, keep each other’s words', async () => {
  await here.admin.patch(story.text, { $content: '<p>Ana:</p><p>Ben:</p><p>Cyd:</p>' })
  const pages = [
    await story.edit(here.admin, proxy.url),
    await story.edit(story.ana, proxy.url),
    await story.edit(),
  ]
  for (let round = 0; round < 5; round++)
    for (const [line, page] of pages.entries()) {
      await words(page).locator('p').nth(line).click()
      await page.keyboard.press('End')
      await page.keyboard.type(` ${'abc'[line]}${round}`, { delay: 100 })
    }
  const whole = 'Ana: a0 a1 a2 a3 a4Ben: b0 b1 b2 b3 b4Cyd: c0 c1 c2 c3 c4'
  await eventually(stored).toBe(whole)
  for (const page of pages) await eventually(async () => (await textOn(page)).replace(/\n/g, '')).toBe(whole)
})

test('who writes there waits for several who have a line, and is added whole', async () => {
  await here.admin.patch(story.text, { $content: '<p>Ana:</p><p>Ben:</p><p>Cyd:</p>' })
  const away = await story.edit(here.admin, proxy.url)
  const others = [await story.edit(story.ana), await story.edit()]
  const write = async (page: Page, line: number) => {
    await words(page).locator('p').nth(line).click()
    await page.keyboard.press('End')
    for (let word = 0; word < 20; word++) await page.keyboard.type(` ${'abc'[line]}${word}`, { delay: 50 })
  }
  await Promise.all([away, ...others].map(write))
  const lineOf = (name: string) =>
    `${name}:${Array.from({ length: 20 }, (_, n) => ` ${name[0]!.toLowerCase()}${n}`).join('')}`
  await eventually(stored).toBe(`Ana:${lineOf('Ben')}${lineOf('Cyd')}`)
  for (const page of others) await page.getByRole('button', { name: 'Save' }).click()
  await eventually(stored).toBe(`${lineOf('Ana')}${lineOf('Ben')}${lineOf('Cyd')}`)
})
