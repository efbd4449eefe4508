import parse from 'postcss-safe-parser'
import type { Previewer } from 'pagedjs'

/** Stands for a comma in a selector, and is as good a selector itself. */
const COMMA = '[--comma] '
const withCommas = (styles: string) => styles.replace(/\[--comma\] ?/g, ',')

/** What is the first of its page isn't the first of its chapter: it would get a large initial, or be hidden. */
const withTrueFirst = (styles: string) =>
  styles.replaceAll(':first-child', ':first-child:where(:not([data-split-from] > *))')

/**
 * The engine divides selectors at each comma, also those inside `:is(h1, h2)`. Lets it read a sheet in which these are
 * hidden; answers with that sheet.
 */
export function adaptSheet({ polisher, chunker }: Previewer, css: string): string {
  const insert = polisher.insert.bind(polisher)
  polisher.insert = (styles) => insert(withTrueFirst(withCommas(styles)))
  function showCommas(box: ParentNode) {
    if (Object.hasOwn(box, 'querySelectorAll')) return
    const find = box.querySelectorAll.bind(box)
    box.querySelectorAll = (selector: string) => find(withCommas(selector))
  }
  chunker.hooks.filter.register(showCommas)
  chunker.hooks.beforePageLayout.register(({ element }) => {
    showCommas(element)
    showCommas(element.parentElement!)
  })

  const sheet = parse(css)
  sheet.walkRules((rule) => {
    rule.selectors = rule.selectors.map((selector) => selector.replaceAll(',', COMMA))
  })
  // All pages are printed on one paper: what is set wider, for some of them, would be cut off.
  sheet.walkAtRules('page', (rule) => {
    if (rule.params.trim()) rule.walkDecls('size', (size) => void size.remove())
  })
  return sheet.toString()
}

/** Whether the engine could read a rule. */
const tried = new Map<string, boolean>()

/**
 * The engine gives a whole book up for one rule that it can't read. This lays it out without such rules, and answers with
 * their selectors. `read` tries a sheet without a book.
 */
export async function withoutUnreadable<Result>(
  css: string,
  { layOut, read }: { layOut: (css: string) => Promise<Result>; read: (css: string) => Promise<void> },
): Promise<{ result: Result; unreadable: string[] }> {
  const rules = parse(css).nodes.map(String)
  const attempt = async () => ({
    result: await layOut(rules.filter((rule) => tried.get(rule) !== false).join('\n')),
    unreadable: rules.filter((rule) => tried.get(rule) === false).map((rule) => rule.split('{')[0]!.trim()),
  })

  /** All together, and by halves where that fails. */
  async function tryRules(some: string[]): Promise<void> {
    const is_readable = await read(some.join('\n')).then(
      () => true,
      () => false,
    )
    if (is_readable || some.length === 1) return some.forEach((rule) => tried.set(rule, is_readable))
    const half = some.length >> 1
    await tryRules(some.slice(0, half))
    await tryRules(some.slice(half))
  }

  try {
    return await attempt()
  } catch (error) {
    const untried = rules.filter((rule) => !tried.has(rule))
    if (untried.length) await tryRules(untried)
    if (untried.every((rule) => tried.get(rule))) throw error
    return attempt()
  }
}
