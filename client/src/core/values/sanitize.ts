import DOMPurify from 'dompurify'
import { renameTags } from './strings.ts'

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

const has_lines = /^(p|h\d|[uo]l|li|div|blockquote|pre|table|t[dhr])$/i
/** Cells a thousand columns wide and all rows high take minutes. */
const longest_cells: Record<string, number> = { colspan: 30, rowspan: 8, span: 30 }
DOMPurify.addHook('uponSanitizeAttribute', (node, attribute) => {
  const longest = longest_cells[attribute.attrName]
  if (longest) attribute.keepAttr = Number(attribute.attrValue) <= longest
  // so do thousands of lines within words of one direction inside the other
  if (attribute.attrName === 'dir') attribute.keepAttr = has_lines.test(node.tagName)
})

const looks = ['b', 'big', 'code', 'em', 'font', 'i', 's', 'small', 'strike', 'strong', 'tt', 'u']
const unknown_looks = looks.map((name) => `x-${name}`)

/**
 * Copies all into an element but notes, beside which the purifier would take a "<3" for harm, and elements inside thirty
 * others or looks inside eight: no text needs them, and each line would be drawn with all. What they hold stays. To move
 * an element, browsers go through all that it holds: with hundreds inside each other, that would take half a minute.
 */
function copyInto(into: Element, from: Element, others = 2, looks = 0) {
  for (const node of from.childNodes) {
    if (node instanceof Text) into.append(node.data)
    if (!(node instanceof Element)) continue
    const is_look = unknown_looks.includes(node.localName)
    const is_too_deep = others === 30 || (is_look && looks === 8)
    if (is_too_deep && node.firstChild) copyInto(into, node, others, looks)
    else {
      const copy = node.cloneNode() as Element
      into.append(copy)
      copyInto(copy, node, others + Number(!is_look), looks + Number(is_look))
    }
  }
}

/** Where markup is read: nothing in it loads or runs. */
const { body } = document.implementation.createHTMLDocument()

/**
 * Markup whose looks end with their paragraph. Browsers begin those that were left open anew in all paragraphs that follow,
 * unless they don't know them: a few kilobytes would become millions of elements, and stop the page of everybody who sees them.
 */
export function closeLooks(markup: string): string {
  body.innerHTML = renameTags(markup, (name) => {
    // The purifier takes these away. Nothing in a template would be found here, fields in a form answer in its place, and
    // lines that the others keep apart would end each other. An `x-` would be taken for one of ours.
    if (/^(template|form|object|applet|listing|x-.*)$/.test(name)) return 'param'
    return looks.includes(name) || name === 'a' || name === 'nobr' ? `x-${name}` : name
  })
  const copy = body.cloneNode() as Element
  copyInto(copy, body)
  // lines that stood in a table by mistake only now end those around them
  body.innerHTML = copy.innerHTML
  return renameTags(body.innerHTML, (name) => name.replace('x-', ''))
}

/** What texts are made of. A thousand moving lines, or fields for dates, would stop the page of everybody who sees them. */
const kept_tags = [
  ...['div|p|h[1-6]|hr|br|pre|blockquote|center|ul|ol|li|dl|dt|dd|figure|figcaption'],
  ...['address|article|aside|footer|header|main|nav|section'],
  ...['table|caption|colgroup|col|thead|tbody|tfoot|tr|th|td'],
  ...['a|abbr|button|cite|del|ins|kbd|label|mark|samp|span|sub|sup|time|var|wbr'],
  ...['audio|img|source|video', ...looks],
  'style|script', // they go with all that is in them
]
const kept_tag = new RegExp(`^(${kept_tags.join('|')})$`)

/** A browser looks through the whole text again for each line in it, until it finds a letter. */
const asks_for_direction = /dir(?=\s*=(?!\s*["']?(ltr|rtl)))/gi

/**
 * Stored text as markup that can do no harm: no scripts, and no style sheets or forms, which could cover the page
 * or send what is typed elsewhere. The `style` attribute stays: texts keep their font, size and colour in it.
 */
export function sanitize(markup: unknown): string {
  let players = 0
  const text = renameTags(String(markup ?? ''), (name) => {
    if (!kept_tag.test(name)) return 'param' // which shows nothing and holds nothing
    return /^(audio|video)$/.test(name) && ++players > 200 ? 'span' : name
  })
  const closed = closeLooks(text.replace(asks_for_direction, '$&\u2060'))
  // in words, what was disguised comes back
  return DOMPurify.sanitize(closed, { ...rules, USE_PROFILES: { html: true } }).replace(/(dir)\u2060/gi, '$1')
}
