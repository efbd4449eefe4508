/** The box in which a text or a picture stands in a line; itself, where it is a box of its own. */
export function paragraphOf(node: Node): HTMLElement {
  const is_in_line = node instanceof Text || getComputedStyle(node as Element).display.startsWith('inline')
  return is_in_line ? paragraphOf(node.parentNode!) : (node as HTMLElement)
}
