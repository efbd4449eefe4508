import postcss, { type Root } from 'postcss'
import flatten from 'postcss-nesting'
import parse from 'postcss-safe-parser'
import { tellsAddress } from './tells-address.ts'

const discreet = {
  postcssPlugin: 'discreet',
  OnceExit(sheet: Root) {
    sheet.walk((node) => {
      const text = node.type === 'decl' ? node.value : node.type === 'atrule' ? node.params : ''
      if (tellsAddress(text)) node.remove()
    })
  },
}

/**
 * A sheet in the form that everything understands: its rules aren't nested, and what somebody is still typing is
 * closed.
 */
export const readSheet = (styles: string): string =>
  postcss([flatten(), discreet]).process(styles, { from: undefined, parser: parse }).css
