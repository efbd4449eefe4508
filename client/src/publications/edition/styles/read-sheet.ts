import postcss from 'postcss'
import flatten from 'postcss-nesting'
import parse from 'postcss-safe-parser'

/**
 * A sheet in the form that everything understands: its rules aren't nested, and what somebody is still typing is
 * closed.
 */
export const readSheet = (styles: string): string =>
  postcss([flatten()]).process(styles, { from: undefined, parser: parse }).css
