import postcss, { list } from 'postcss'
import flatten from 'postcss-nesting'
import parse from 'postcss-safe-parser'
import { isReservedFamily } from '@/core/page/typefaces.ts'

export const PAGE = /^(:root|html|body)(?![\w-])/
export const PSEUDO_ELEMENT = /(::[\w-]+(\([^)]*\))?|:(before|after|first-line|first-letter))?$/

/**
 * Lets rules reach only what lies in the given box, which also stands for the page: `:root`, `html` and `body`. They
 * keep their weights, and so their order.
 */
export function confine(styles: string, box: string): string {
  const inside = `:where(${box}, ${box} *)`
  const sheet = parse(styles)
  sheet.walkRules((rule) => {
    if ((rule.parent as { name?: string }).name?.endsWith('keyframes')) return
    rule.selectors = rule.selectors.map((selector) =>
      selector.replace(PAGE, box).replace(PSEUDO_ELEMENT, `${inside}$&`),
    )
  })
  if (!staysInside(sheet.toString(), inside))
    for (const rule of [...sheet.nodes]) if (!staysInside(rule.toString(), inside)) rule.remove()
  return sheet.toString()
}

/** Nothing in it is loaded or drawn. */
const aside = document.implementation.createHTMLDocument()
const end = '.end'

/** Whether to the browser, too, a sheet reaches no further: a text that goes on in the next line is over for it. */
function staysInside(styles: string, inside: string): boolean {
  const style = aside.createElement('style')
  style.textContent = `${styles}\n${end} {}`
  aside.head.replaceChildren(style)
  const rules = [...style.sheet!.cssRules]
  const last = rules.pop()
  return (
    last instanceof CSSStyleRule && last.selectorText === end && rules.every((rule) => isInside(rule, inside))
  )
}

function isInside(rule: CSSRule, inside: string): boolean {
  if (rule instanceof CSSFontFaceRule) return !isReservedFamily(rule.style.getPropertyValue('font-family'))
  if (rule instanceof CSSKeyframesRule) return true
  // it declares a variable for the whole page, such as one of ours
  if (rule.cssText.startsWith('@property')) return false
  const selectors = rule instanceof CSSStyleRule ? list.comma(rule.selectorText) : []
  const held = (rule as Partial<CSSGroupingRule>).cssRules ?? []
  return (
    selectors.every((selector) => selector.replace(PSEUDO_ELEMENT, '').endsWith(inside)) &&
    [...held].every((rule) => isInside(rule, inside))
  )
}

/**
 * A sheet in the form that everything understands: its rules aren't nested, and what somebody is still typing is
 * closed.
 */
export const readSheet = (styles: string): string =>
  postcss([flatten()]).process(styles, { from: undefined, parser: parse }).css
