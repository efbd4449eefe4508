import postcss from 'postcss'
import flatten from 'postcss-nesting'
import parse from 'postcss-safe-parser'

export const PAGE = /^(:root|html|body)(?![\w-])/
export const PSEUDO_ELEMENT = /(::[\w-]+(\([^)]*\))?|:(before|after|first-line|first-letter))?$/

/**
 * Lets rules reach only what lies in the given box, which also stands for the page: `:root`, `html` and `body`. They
 * keep their weights, and so their order.
 */
export function confine(styles: string, box: string): string {
  const sheet = parse(styles)
  sheet.walkRules((rule) => {
    if ((rule.parent as { name?: string }).name?.endsWith('keyframes')) return
    rule.selectors = rule.selectors.map((selector) =>
      selector.replace(PAGE, box).replace(PSEUDO_ELEMENT, `:where(${box}, ${box} *)$&`),
    )
  })
  return sheet.toString()
}

/**
 * A sheet in the form that everything understands: its rules aren't nested, and what somebody is still typing is
 * closed.
 */
export const readSheet = (styles: string): string =>
  postcss([flatten()]).process(styles, { from: undefined, parser: parse }).css
