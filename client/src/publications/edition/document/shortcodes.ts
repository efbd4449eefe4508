/** The words that place something in a text: `(image: ../hen.jpg.meta.txt caption: Our hen)`. */
export const tags_list = ['image', 'video', 'audio', 'embed', 'pdf', 'break'] as const
export type Tag = (typeof tags_list)[number]

export interface Shortcode {
  tag: Tag
  /** A media's name, a web address, or the kind of a break. */
  source: string
  /** `src` is the source, unless the text gives another one. */
  attributes: Record<string, string>
  /** As it was typed. */
  markup: string
}

/** A line of a text is taken apart into its shortcodes and the words between them. */
export type Piece = { text: string } | { shortcode: Shortcode }

const ATTRIBUTE = /\s[\w-]+:\s/

/** Nothing for a line without any. */
export function readShortcodes(line: string): Piece[] | undefined {
  const pieces: Piece[] = []
  let text_start = 0
  for (const { start, end, tag, body_start } of candidates(line)) {
    const shortcode = readOne(line.slice(start, end), tag, line.slice(body_start, end - 1))
    if (!shortcode) continue
    const text = line.slice(text_start, start).trim()
    if (text) pieces.push({ text })
    pieces.push({ shortcode })
    text_start = end
  }
  if (!pieces.length) return undefined
  const text = line.slice(text_start).trim()
  return text ? [...pieces, { text }] : pieces
}

export const hasShortcode = (line: string) => !candidates(line).next().done

/** What begins like a shortcode and is closed on its line. Those inside another one are part of it. */
function* candidates(line: string) {
  const opening = new RegExp(`\\((${tags_list.join('|')}):\\s`, 'g')
  let ends: Map<number, number> | undefined
  for (let found = opening.exec(line); found; found = opening.exec(line)) {
    ends ??= endsIn(line)
    const end = ends.get(found.index)
    if (end === undefined) {
      opening.lastIndex = found.index + 1
      continue
    }
    yield { start: found.index, end, tag: found[1] as Tag, body_start: opening.lastIndex }
    opening.lastIndex = end
  }
}

/**
 * From each parenthesis that is closed on its line to the place past its end. Those between double quotes count apart. All
 * at once: a line of many that are never closed would keep its readers waiting for ever.
 */
function endsIn(line: string) {
  const ends = new Map<number, number>()
  const open: [number[], number[]] = [[], []]
  let quoted: 0 | 1 = 0
  for (let at = 0; at < line.length; at++) {
    const character = line[at]
    if (character === '"') quoted = quoted ? 0 : 1
    else if (character === '(') open[quoted].push(at)
    else if (character === ')') ends.set(open[quoted].pop() ?? -1, at + 1)
  }
  return ends
}

function readOne(markup: string, tag: Tag, body: string): Shortcode | undefined {
  const first = body.search(ATTRIBUTE)
  const source = (first === -1 ? body : body.slice(0, first)).trim()
  // The closing parenthesis ends the last value.
  const attributes = first === -1 ? {} : readAttributes(`${body.slice(first)})`)
  if (!source && first === -1) return undefined
  return { tag, source, attributes: { src: source, ...attributes }, markup }
}

function readAttributes(text: string) {
  const attributes: Record<string, string> = {}
  let rest = text
  for (let key = nextKey(rest); key; key = nextKey(rest)) {
    rest = rest.slice(key[0].length)
    const { value, length } = readValue(rest)
    attributes[key[1]!] = value
    rest = rest.slice(length)
  }
  return attributes
}

const nextKey = (text: string) => /^\s*([\w-]+)\s*:\s*(?=[^\s])/.exec(text)

/** A value and how much of the text it takes. */
function readValue(text: string) {
  const quoted = /^(["'])(.*?)\1\s*/.exec(text)
  if (quoted) return { value: quoted[2]!, length: quoted[0].length }
  // A quote that is never closed takes all that follows.
  const next = /^["']/.test(text) ? -1 : text.search(ATTRIBUTE)
  const end = next === -1 ? text.indexOf(')') : next
  return { value: text.slice(0, end).trim(), length: next === -1 ? text.length : next }
}
