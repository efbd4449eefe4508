import { readFileSync } from 'node:fs'
import type { Plugin } from 'vite'
import { first_icons, icon_names, type IconName } from './src/core/icon-names.ts'

/** The drawings of the first screens come with the program, the others after them. */
const modules: Record<string, (name: IconName) => boolean> = {
  'virtual:icon-drawings/first': (name) => first_icons.includes(name),
  'virtual:icon-drawings/others': (name) => !first_icons.includes(name),
}

/** Gives the client the drawings of the icons that it names, and none of the two thousand others. */
export const iconDrawings: Plugin = {
  name: 'icon-drawings',
  resolveId: (id) => (id in modules ? `\0${id}` : undefined),
  load(id) {
    const isPart = modules[id.slice(1)]
    if (!isPart) return undefined
    const drawings = icon_names.filter(isPart).map((name) => [name, drawing(name)])
    return `export default ${JSON.stringify(Object.fromEntries(drawings))}`
  },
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
