import DOMPurify, { type Config } from 'dompurify'
import { disguiseLooks, looks } from './strings.ts'

/**
 * For texts that may hold more than most, such as frames. By these attributes, a text could cover the whole page once
 * somebody taps on it, or press a button of ours.
 */
export const rules = {
  FORBID_TAGS: ['style', 'form', 'template'],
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

const has_lines = /^(p|h\d|[uo]l|li|div|blockquote|pre|table|t[dhr])$/i
/** Cells a thousand columns wide and all rows high take minutes. */
const longest_cells: Record<string, number> = { colspan: 30, rowspan: 8 }
DOMPurify.addHook('uponSanitizeAttribute', (node, attribute) => {
  const longest = longest_cells[attribute.attrName]
  if (longest) attribute.keepAttr = Number(attribute.attrValue) <= longest
  // so do thousands of lines within words of one direction inside the other
  if (attribute.attrName === 'dir') attribute.keepAttr = has_lines.test(node.tagName)
})

/** One with nothing but words in it, as most are. */
const closed_look = new RegExp(`<(${looks.join('|')}|a)( [\\w-]+="[^"<>]*")*>[^<]*</\\1>`, 'g')

const disguised = looks.map((name) => `x-${name}`)
const disguised_look = new RegExp(`((?:<|&lt;)/?)x-(?=(${looks.join('|')})([\\s/>]|&gt;))`, 'g')
/** A look inside eight others, and anything inside thirty: no text needs it, and each line would be drawn with all. */
const too_deep = [Array(9).fill(`:is(${disguised})`), Array(30).fill('*')].map((all) => all.join(' ')).join()

export function flatten(node: Node) {
  const element = node as Element
  if (!element.firstChild || !element.matches(too_deep)) return
  while (element.lastChild) element.after(element.lastChild)
  element.remove()
}
DOMPurify.addHook('uponSanitizeElement', flatten)

/** By any purifier. Looks end with their paragraph, and few are open at a time: see `disguiseLooks`. */
export function purify(purifier: typeof DOMPurify, markup: string, rules: Config): string {
  let others = markup
  // what takes their place fits into no tag, so that none comes together around it
  for (let depth = 0; depth < 8; depth++) others = others.replace(closed_look, ' >')
  if (disguiseLooks(others) === others) return purifier.sanitize(markup, rules)
  const ADD_TAGS = [...((rules.ADD_TAGS as string[] | undefined) ?? []), ...disguised]
  const closed = purifier.sanitize(`<body>${disguiseLooks(markup)}`, { ...rules, ADD_TAGS })
  // once more, since browsers may read looks in another way than what stood for them
  return purifier.sanitize(closed.replace(disguised_look, '$1'), rules)
}

/** What texts are made of. A thousand moving lines, or fields for dates, would stop the page of everybody who sees them. */
const kept_tags = [
  ...['div|p|h[1-6]|hr|br|pre|blockquote|center|ul|ol|li|dl|dt|dd|figure|figcaption'],
  ...['address|article|aside|footer|header|main|nav|section'],
  ...['table|caption|colgroup|col|thead|tbody|tfoot|tr|th|td'],
  ...['a|abbr|button|cite|del|ins|kbd|label|mark|samp|span|sub|sup|time|var|wbr'],
  ...['audio|img|source|video', ...looks],
].join('|')
/** Styles and scripts go with all that is in them. */
const other_tag = new RegExp(`</?(?!(${kept_tags}|style|script)[\\s/>])[a-z][^>]*>?`, 'gi')

/**
 * Stored text as markup that can do no harm: no scripts, and no style sheets or forms, which could cover the page
 * or send what is typed elsewhere. The `style` attribute stays: texts keep their font, size and colour in it.
 */
export function sanitize(markup: unknown): string {
  let players = 0
  const text = String(markup ?? '')
    .replace(other_tag, '</>') // which browsers skip
    .replace(/<(audio|video)/gi, (tag) => (++players > 100 ? '<span' : tag))
  return purify(DOMPurify, text, { ...rules, USE_PROFILES: { html: true } })
}
