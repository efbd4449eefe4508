import { pathToFileURL } from 'node:url'
import type { Plugin } from 'vite'

/**
 * Puts the texts of a language into the built client as one piece of JSON, which browsers read ten times as fast as
 * the objects that its files are made of.
 */
export const textCatalogues: Plugin = {
  name: 'text-catalogues',
  apply: 'build',
  async load(id) {
    const [, code] = /core\/i18n\/(\w+)\/index\.ts$/.exec(id) ?? []
    if (!code) return undefined
    const { [code]: texts } = (await import(pathToFileURL(id).href)) as Record<string, Record<string, string>>
    return `export const ${code} = JSON.parse(${JSON.stringify(JSON.stringify(texts))})`
  },
}
