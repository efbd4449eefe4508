/*
 * Checks the href made from a typed address: http is added where no protocol stands, while script
 * and data addresses leave it undefined.
 */
import { expect, test } from 'vitest'
import { actionOf } from './click-action.ts'

test.each([
  ['example.org/a', 'http://example.org/a'],
  ['https://example.org/', 'https://example.org/'],
  ['mailto:a@example.org', 'mailto:a@example.org'],
  ['javascript:alert(1)', undefined],
  [' JavaScript:alert(1)', undefined],
  ['data:text/html,<script>1</script>', undefined],
])('the address %j leads to %j', (url, href) => {
  expect(actionOf({ $path: 'a', on_click: { type: 'url', url } })?.href).toBe(href)
})
