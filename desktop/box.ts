import type { Page } from 'playwright-core'

const escape = (text: string) =>
  text.replace(/[&<>]/g, (sign) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;' })[sign]!)

/** Shows a message in the window until somebody presses its button; false when the window was closed instead. */
export async function showBox(
  page: Page,
  { title, text, button }: { title: string; text: string; button: string },
) {
  try {
    await page.setContent(`<!doctype html>
<html>
  <title>tresk</title>
  <style>
    body { display: grid; place-content: center; min-height: 90vh; background: #ebebeb; font: 1rem/1.5 sans-serif }
    main { max-width: 34rem; padding: 2rem; border-radius: 1rem; background: white; white-space: pre-line;
      overflow-wrap: anywhere }
    h1 { margin-top: 0; font-size: 1.66rem }
    button { min-height: 2.75rem; padding: 0 1.5rem; border: 0; border-radius: 0.5rem; background: #52c5b9; color: #231f20;
      font: bold 1rem sans-serif; cursor: pointer }
  </style>
  <main><h1>${escape(title)}</h1><p>${escape(text)}</p><button autofocus>${escape(button)}</button></main>
</html>`)
    await page.evaluate(
      () =>
        new Promise((pressed) => {
          // eslint-disable-next-line @typescript-eslint/no-explicit-any -- the server's types know no pages
          ;(globalThis as any).document
            .querySelector('button')
            .addEventListener('click', pressed, { once: true })
        }),
    )
    return true
  } catch {
    return false
  }
}
