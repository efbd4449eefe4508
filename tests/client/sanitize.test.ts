import { expect, test } from 'vitest'
import { openBrowser } from '../support/browser.ts'
import { addModule } from '../support/in-browser.ts'

/** In a real browser, since only its parser tells what markup does. */
test('stored text comes out as markup that can do no harm', async () => {
  const browser = await openBrowser()
  try {
    const page = await browser.newPage()
    await addModule(page, 'client/src/core/sanitize.ts')
    const cases = [
      ['<b style="color: red">a</b><script>b</script>', '<b style="color: red">a</b>'],
      ['<style>*{display:none}</style>a', 'a'],
      ['<form action="https://x.example"><i>a</i></form>', '<i>a</i>'],
      ['<a href="javascript:x">a</a>', '<a>a</a>'],
      [
        '<a href="https://x.example" target="_blank">a</a>',
        '<a href="https://x.example" target="_blank">a</a>',
      ],
      ['<img src="x" onerror="b()">', '<img src="x">'],
      [undefined, ''],
    ]
    for (const [stored, shown] of cases)
      expect(await page.evaluate(`tested.sanitize(${JSON.stringify(stored)})`)).toBe(shown)
  } finally {
    await browser.close()
  }
})
