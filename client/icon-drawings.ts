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

/** What stands between the tags of an icon's file. */
function drawing(name: string) {
  const file = new URL(`../node_modules/bootstrap-icons/icons/${name}.svg`, import.meta.url)
  return readFileSync(file, 'utf8').replace(/^<svg[^>]*>|<\/svg>|\n\s*/g, '')
}
