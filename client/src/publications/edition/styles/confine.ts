import postcss, { type Plugin } from 'postcss'

const PSEUDO_ELEMENT = /(::[\w-]+(\([^)]*\))?|:(before|after|first-line|first-letter))?$/

/** Lets rules reach only what lies in the given box, which also stands for the page: `:root`, `html` and `body`. */
export const confineTo = (box: string): Plugin => ({
  postcssPlugin: 'confine',
  Rule(rule) {
    const is_done = rule.selector.includes(box)
    if (is_done || (rule.parent as { name?: string }).name?.endsWith('keyframes')) return
    rule.selectors = rule.selectors.map((selector) => {
      const own = selector.replace(/^(:root|html|body)(?![\w-])/, box)
      // Weightless, so that rules keep their order.
      return own === selector ? selector.replace(PSEUDO_ELEMENT, `:where(${box}, ${box} *)$&`) : own
    })
  },
})

export const confine = (styles: string, box: string) =>
  postcss([confineTo(box)]).process(styles, { from: undefined }).css
