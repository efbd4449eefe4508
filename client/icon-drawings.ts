import { readFileSync } from 'node:fs'
import type { Plugin } from 'vite'
import { icon_names } from './src/core/icon-names.ts'

const module_name = 'virtual:icon-drawings'

/** Gives the client the drawings of the icons that it names, and none of the two thousand others. */
export const iconDrawings: Plugin = {
  name: 'icon-drawings',
  resolveId: (id) => (id === module_name ? `\0${module_name}` : undefined),
  load: (id) => (id === `\0${module_name}` ? `export default ${JSON.stringify(readDrawings())}` : undefined),
}

function readDrawings() {
  return Object.fromEntries(icon_names.map((name) => [name, drawing(name)]))
}

/** The paths of an icon's file, each with its fill rule when it has one. */
function drawing(name: string) {
  const file = new URL(`../node_modules/bootstrap-icons/icons/${name}.svg`, import.meta.url)
  const shapes = readFileSync(file, 'utf8').matchAll(/<(path|circle) ([^>]*)\/>/g)
  return [...shapes].map(([, shape, text]) => {
    const { d, 'fill-rule': rule, ...circle } = attributesIn(text!)
    return [shape === 'path' ? d : circlePath(circle), ...(rule ? [rule] : [])]
  })
}

const attributesIn = (text: string): Record<string, string> =>
  Object.fromEntries([...text.matchAll(/([\w-]+)="([^"]*)"/g)].map(([, name, value]) => [name, value]))

const circlePath = ({ cx, cy, r }: Record<string, string>) =>
  `M${Number(cx) - Number(r)} ${cy}a${r} ${r} 0 1 0 ${2 * Number(r)} 0a${r} ${r} 0 1 0 ${-2 * Number(r)} 0`
