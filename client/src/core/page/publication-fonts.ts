let known: Promise<unknown> | undefined

/**
 * Has the browser learn of the typefaces for publications, which takes a slow tablet a quarter of a second. Pages that
 * open with none of them begin without. Resolves once texts can be set in them.
 */
export const usePublicationFonts = () => (known ??= enable())

async function enable() {
  const sheet = document.querySelector<HTMLLinkElement>('link[href$="default_fonts.css"][disabled]')
  if (!sheet) return
  await new Promise((resolve) => {
    sheet.onload = sheet.onerror = resolve
    sheet.disabled = false
  })
}
