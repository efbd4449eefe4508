import type { Previewer } from 'pagedjs'

const HYPHEN = '\u2011'

/**
 * The engine finds the rest of a text again by its words, and takes the first place where they stand: a song would lose
 * all that follows its refrain. Here each text on a page knows where it comes from.
 */
export function breakExactly(chunker: Previewer['chunker']) {
  const sources = new WeakMap<Node, Text>()

  chunker.hooks.renderNode.register((rendered, source) => {
    const texts = textsIn(source)
    for (const [place, text] of textsIn(rendered).entries()) sources.set(text, texts[place]!)
  })

  chunker.hooks.onBreakToken.register((rest, overflow) => {
    if (!rest || !overflow) return
    const { startContainer: start, startOffset } = overflow
    const text = start instanceof Text ? start : start.childNodes[startOffset]
    const source = text && sources.get(text)
    if (!source) return
    const offset = source.length - (text as Text).length + (text === start ? startOffset : 0)
    const is_whole = !offset && !source.previousSibling
    Object.assign(rest, { node: is_whole ? source.parentNode : source, offset })
  })

  chunker.on('renderedPage', ({ element }) => {
    for (const broken of element.querySelectorAll('.pagedjs_hyphen')) removeHyphenWithoutRoom(broken)
  })
}

/** Where a word is longer than its line, the engine's hyphen would push letters off the page. */
function removeHyphenWithoutRoom(broken: Element) {
  const text = textsIn(broken).findLast(({ data }) => data.endsWith(HYPHEN))
  if (!text) return
  const range = document.createRange()
  range.selectNodeContents(text)
  const lines = range.getClientRects().length
  text.deleteData(text.length - 1, 1)
  if (range.getClientRects().length === lines) text.appendData(HYPHEN)
}

function textsIn(node: Node): Text[] {
  return node instanceof Text ? [node] : [...node.childNodes].flatMap(textsIn)
}
