import type { Page } from 'playwright-core'

const escape = (text: string) =>
  text.replace(/[&<>]/g, (sign) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;' })[sign]!)

interface Box {
  title: string
  text: string
  /** The first one is for the next step. */
  buttons: string[]
}

/** Shows a message in the window until somebody presses a button, and gives its name; none when the window was closed. */
export async function showBox(page: Page, { title, text, buttons }: Box): Promise<string | undefined> {
  try {
    await page.setContent(`<!doctype html>
<html>
  <title>tresk</title>
  <style>
    body { display: grid; place-content: center; min-height: 90vh; background: #ebebeb; font: 1rem/1.5 sans-serif }
    main { max-width: 34rem; padding: 2rem; border-radius: 1rem; background: white; white-space: pre-line;
      overflow-wrap: anywhere }
    h1 { margin-top: 0; font-size: 1.66rem }
    div { display: flex; flex-wrap: wrap; gap: 1rem }
    button { min-height: 2.75rem; padding: 0 1.5rem; border: 0; border-radius: 0.5rem; background: #e6e6e6; color: #231f20;
      font: bold 1rem sans-serif; cursor: pointer }
    button:first-child { background: #52c5b9 }
  </style>
  <main><h1>${escape(title)}</h1><p>${escape(text)}</p><div>${buttons
    .map((button, place) => `<button${place ? '' : ' autofocus'}>${escape(button)}</button>`)
    .join('')}</div></main>
</html>`)
    return await page.evaluate(
      () =>
        new Promise<string>((resolve) => {
          // eslint-disable-next-line @typescript-eslint/no-explicit-any -- the server's types know no pages
          for (const button of (globalThis as any).document.querySelectorAll('button'))
            button.addEventListener('click', () => resolve(button.textContent))
        }),
    )
  } catch {
    return
  }
}
