/** They stay on the line of the words around them. */
const IN_LINE = 'code, pre, em, strong, span, a, b, i, br, q, s, u, sub, sup, small, mark'

/** Markup with a line for each element, those inside another one indented, so that people can read it. */
export function prettyMarkup(html: string): string {
  const template = document.createElement('template')
  template.innerHTML = html
  return linesOf(template.content).join('\n')
}

const linesOf = (parent: Node): string[] =>
  [...parent.childNodes].flatMap((node) => {
    if (node instanceof Comment) return `<!--${node.data}-->`
    if (!(node instanceof Element)) return textOf(node)
    if (!node.children.length || isInLine(node)) return oneLine(node.outerHTML)
    const [opening, closing] = tagsOf(node)
    return [opening, ...linesOf(node).map((line) => `  ${line}`), closing]
  })

const isInLine = (element: Element) =>
  element.matches(IN_LINE) || [...element.children].every((child) => child.matches(IN_LINE))

const textOf = ({ nodeValue }: Node) => (nodeValue?.trim() ? [oneLine(nodeValue).trim()] : [])
const oneLine = (text: string) => (text.includes('<pre') ? text : text.replace(/\s+/g, ' '))

function tagsOf(element: Element) {
  const closing = `</${element.localName}>`
  const empty = (element.cloneNode(false) as Element).outerHTML
  return [empty.slice(0, -closing.length), closing] as const
}
