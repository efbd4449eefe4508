import postcss, { type Root } from 'postcss'
import flatten from 'postcss-nesting'
import parse from 'postcss-safe-parser'
import { loadsFromElsewhere, spellsAddress } from './tells-address.ts'

/** A private book may have a sheet that somebody else wrote, and who may not read it. */
const discreet = {
  postcssPlugin: 'discreet',
  OnceExit(sheet: Root) {
    sheet.raws = {}
    sheet.walk((node) => {
      if (node.type === 'comment') return void node.remove()
      // between its parts, the parser keeps what makes no sense to it, but may to browsers
      node.raws =
        node.type === 'decl' ? { before: ' ', between: ': ' } : { before: '\n', between: ' ', after: '' }
      const [name, text] =
        node.type === 'decl'
          ? [node.prop, String(node)]
          : node.type === 'atrule'
            ? [`--${node.name}`, node.params]
            : ['', node.selector]
      if (loadsFromElsewhere(name, text) || spellsAddress(text)) node.remove()
    })
  },
}

/**
 * A sheet in the form that everything understands: its rules aren't nested, and what somebody is still typing is
 * closed.
 */
export const readSheet = (styles: string): string =>
  postcss([flatten(), discreet]).process(styles, { from: undefined, parser: parse }).css
