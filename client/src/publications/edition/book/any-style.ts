import parse from 'postcss-safe-parser'

const PAGE = /^(:root|html|body)(?![\w-])/
const PSEUDO_ELEMENT = /(::[\w-]+(\([^)]*\))?|:(before|after|first-line|first-letter))?$/

/** They ask where something stands among others, or hold a comma, at which the engine divides selectors. */
const NEEDS_WHOLE = /[+~](?!=)|:(first|last|only|nth)-|,/
/** These are only on pages; and texts run from area to area there. */
const ONLY_ON_PAGES = /\.(pagedjs_|grid-cell)/

const LEADERS: Record<string, string> = { dotted: '.', solid: '_', space: ' ' }

/**
 * Makes a sheet one that the engine understands. `withWeights` completes it, once the engine has read it.
 *
 * On its page, a paragraph may be the first or follow nothing, though it isn't the first of its chapter. So the whole
 * book is asked which elements such selectors mean, before it is divided: these are marked, and selected by their marks.
 */
export function adaptSheet(css: string, book: DocumentFragment) {
  const sheet = parse(css)
  const asked: string[] = []
  sheet.walkRules((rule) => {
    if ((rule.parent as { name?: string }).name?.endsWith('keyframes')) return
    rule.selectors = rule.selectors.map((selector) => {
      const [part] = PSEUDO_ELEMENT.exec(selector)!
      const whole = selector.slice(0, selector.length - part.length).replace(/(^|[\s>+~])$/, '$1*')
      if (!NEEDS_WHOLE.test(whole) || ONLY_ON_PAGES.test(whole)) return selector
      for (const element of book.querySelectorAll<HTMLElement>(whole.replace(PAGE, '.edition')))
        element.dataset.styles = `${element.dataset.styles ?? ''} ${asked.length}`
      return `[data-styles~='${asked.push(whole) - 1}']${part}`
    })
  })
  // All pages are printed on one paper: what is set wider, for some of them, would be cut off.
  sheet.walkAtRules('page', (rule) => {
    if (rule.params.trim()) rule.walkDecls('size', (size) => void size.remove())
  })
  // No browser knows this, and each would leave out all that stands beside it, such as the numbers of pages.
  sheet.walkDecls('content', (content) => {
    content.value = content.value.replace(/leader\(\s*(['"]?)(.*?)\1\s*\)/g, (_leader, quote, sign) => {
      const mark = quote || '"'
      // Blanks end signs that are written as numbers, and would be lost.
      return `${mark} ${(LEADERS[sign] ?? sign).repeat(6)}\u00a0${mark}`
    })
  })
  const withWeights = (styles: string) =>
    styles.replace(/\[data-styles~='(\d+)'\]/g, (mark, place) => `:where(${mark}):is(${asked[place]}, *)`)
  return { css: sheet.toString(), withWeights }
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
  // a rule without a block, such as `@import`, would take the next one for its own
  const rules = parse(css).nodes.map((rule) => `${rule}${rule.type === 'atrule' && !rule.nodes ? ';' : ''}`)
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
