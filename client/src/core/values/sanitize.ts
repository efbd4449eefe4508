import DOMPurify, { type Config } from 'dompurify'
import { disguiseLooks, looks } from './strings.ts'

/**
 * For texts that may hold more than most, such as frames. By these attributes, a text could cover the whole page once
 * somebody taps on it, or press a button of ours.
 */
export const rules = {
  FORBID_TAGS: ['style', 'form'],
  FORBID_ATTR: ['popover', 'popovertarget', 'command', 'for'],
  ADD_ATTR: ['target'],
}

/** What opens in another tab must not lead this one away, for instance to a page that looks like our login. */
export function openApart(node: Element) {
  if (!node.hasAttribute('target')) return
  node.setAttribute('target', '_blank')
  node.setAttribute('rel', 'noopener')
}
DOMPurify.addHook('afterSanitizeAttributes', openApart)

/** What texts are made of. A few hundred letters with columns or blurs would stop the page of everybody who sees them. */
const kept_styles =
  /^(color|background-color|font-.*|line-height|text-(align|decoration|indent).*|white-space.*|direction|width|height)$/
DOMPurify.addHook('afterSanitizeAttributes', (node) => {
  const { style } = node as HTMLElement
  for (const name of Array.from(style ?? [])) if (!kept_styles.test(name)) style.removeProperty(name)
})

const disguised = looks.map((name) => `x-${name}`)
const disguised_look = new RegExp(`((?:<|&lt;)/?)x-(?=(${looks.join('|')})([\\s/>]|&gt;))`, 'g')
/** One inside eight others, which no text needs. */
const deep_look = Array(9).fill(`:is(${disguised})`).join(' ')

/** By any purifier. Looks end with their paragraph, and few are open at a time: see `disguiseLooks`. */
export function purify(purifier: typeof DOMPurify, markup: string, rules: Config): string {
  const hidden = disguiseLooks(markup)
  if (hidden === markup) return purifier.sanitize(markup, rules)
  const ADD_TAGS = [...((rules.ADD_TAGS as string[] | undefined) ?? []), ...disguised]
  const body = purifier.sanitize(hidden, { ...rules, ADD_TAGS, RETURN_DOM: true })!
  for (const deep of body.querySelectorAll(deep_look)) {
    while (deep.firstChild) deep.before(deep.firstChild)
    deep.remove()
  }
  return body.innerHTML.replace(disguised_look, '$1')
}

/**
 * Stored text as markup that can do no harm: no scripts, and no style sheets or forms, which could cover the page
 * or send what is typed elsewhere. The `style` attribute stays: texts keep their font, size and colour in it.
 */
export const sanitize = (markup: unknown): string =>
  purify(DOMPurify, String(markup ?? ''), {
    ...rules,
    USE_PROFILES: { html: true },
    // cells a thousand columns wide and all rows high take minutes
    FORBID_ATTR: [...rules.FORBID_ATTR, 'rowspan'],
  })
