import parseSelectors, { type Selector } from 'postcss-selector-parser'
import { isReservedFamily } from '@/core/page/typefaces.ts'

/**
 * Lets a sheet reach, and ask about, only what lies in the box of a class, which also stands for the page: for `:root`,
 * `html` and `body`. Its rules keep their weights, and so their order. They are changed as the browser has read them, so
 * that nothing can hide; it would read them anew if the element moved.
 */
export const confine = ({ sheet }: HTMLStyleElement, box: string) => confineRules(sheet!, box)

type Holder = CSSStyleSheet | CSSGroupingRule

function confineRules(holder: Holder, box: string) {
  for (let place = holder.cssRules.length; place--;) confineRule(holder, place, box)
}

/** The same for one rule of a sheet. */
export function confineRule(holder: Holder, place: number, box: string) {
  const rule = holder.cssRules[place]!
  const is_animation = rule instanceof CSSKeyframesRule
  if (is_animation || !mayStay(rule, box)) holder.deleteRule(place)
  // Ours of the same name win over those in a layer.
  if (is_animation) holder.insertRule(`@layer { ${rule.cssText} }`, place)
}

/** Most kinds of rules count for the whole page: `@property` can redefine our colours and distances. */
function mayStay(rule: CSSRule, box: string): boolean {
  switch (rule.constructor.name) {
    case 'CSSStyleRule':
      return confineSelectors(rule as CSSStyleRule, box)
    case 'CSSMediaRule':
    case 'CSSSupportsRule':
    case 'CSSContainerRule':
    case 'CSSLayerBlockRule':
      confineRules(rule as CSSGroupingRule, box)
      return true
    case 'CSSFontFaceRule':
      return !isReservedFamily((rule as CSSFontFaceRule).style.getPropertyValue('font-family'))
    case 'CSSCounterStyleRule':
      return !/^(lower|upper)-/.test((rule as CSSCounterStyleRule).name)
    case 'CSSLayerStatementRule':
    case 'CSSPageRule':
      return true
    default:
      return false
  }
}

function confineSelectors(rule: CSSStyleRule, box: string): boolean {
  const given = rule.selectorText
  try {
    const selectors = parseSelectors().astSync(given, { lossless: false })
    for (const { first } of selectors.nodes)
      if (/^(:root|html|body)$/.test(String(first)))
        first.replaceWith(parseSelectors.className({ value: box }))
    selectors.nodes.forEach((selector) => keepInside(selector, `.${box}`))
    rule.selectorText = String(selectors)
  } catch {
    return false
  }
  // Sheets come without nested rules, so these were hidden.
  return rule.selectorText !== given && !rule.cssRules?.length
}

/** What a selector means has to be in the box, and what it only asks about in a book: pages are parts of one. */
function keepInside(selector: Selector, box = '.edition') {
  const end = selector.nodes.findLastIndex(({ type }) => type === 'combinator')
  for (const [place, node] of [...selector.nodes].entries()) {
    if (node.type === 'combinator') continue
    if (node.type === 'pseudo' && !/^(::|:lang|:dir|:nth-)/.test(node.value)) {
      // what a browser can't read in `:is()` it keeps as it was written, but not here
      if (node.nodes.length && !CSS.supports(`selector(${node})`)) throw new Error('It may hold anything')
      node.nodes.forEach((asked) => keepInside(asked))
    }
    if (/^:nth-.* of /.test(String(node))) throw new Error('It asks about others')
    const is_first = (node.prev()?.type ?? 'combinator') === 'combinator'
    const around = place > end ? box : '.edition'
    const mark = parseSelectors.pseudo({ value: `:where(${around}, ${around} *)` })
    if (is_first && (node.type === 'tag' || node.type === 'universal')) selector.insertAfter(node, mark)
    else if (is_first) selector.insertBefore(node, mark)
  }
}
