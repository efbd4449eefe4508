import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { language_codes } from '#common/languages.ts'
import { screens, type Screen } from '#common/screens.ts'
import { runtime } from './runtime.ts'

/** Finds the screen at an address, and what it shows at once. */
export function screenAt(address: string): (Screen & { view: string }) | undefined {
  for (const [view, screen] of Object.entries<Screen>(screens)) {
    const pattern = screen.address.replace('+', '\\+').replace(/:(\w+)/g, '(?<$1>[^/]+)')
    const found = new RegExp(`^${pattern}$`).exec(address)
    if (!found) continue
    const slugs = found.groups ?? {}
    const are_slugs = Object.values(slugs).every((slug) => /^[\w-]+$/.test(slug))
    const folders = are_slugs ? screen.folders : []
    return {
      ...screen,
      view,
      folders: folders?.map((path) => path.replace(/:(\w+)/g, (_name, name: string) => slugs[name]!)),
    }
  }
}

/** What the build says of each part: its file, its style sheets, and the parts that it can't run without. */
type Manifest = Record<string, { file: string; name?: string; css?: string[]; imports?: string[] }>

export interface ViewFiles {
  scripts: string[]
  sheets: string[]
  /** The scripts of each language; only the browser knows which one is spoken. */
  texts: Record<string, string[]>
}

let manifest: Promise<Manifest> | undefined

/** The built files with which the page at an address begins, so that the browser asks for all of them at once. */
export async function filesOfView(address: string): Promise<ViewFiles> {
  manifest ??= readFile(path.join(runtime.appRoot, 'dist/client/.vite/manifest.json'), 'utf8').then(
    JSON.parse,
    () => ({}),
  )
  const built = await manifest
  const named = (name: string) => Object.keys(built).filter((part) => built[part]!.name === name)
  const scriptsOf = (parts: string[]) => parts.map((part) => built[part]!.file)
  const screen = screenAt(address)
  const needed = closure(built, [...named('main'), ...(screen ? named(screen.view) : [])])
  return {
    scripts: scriptsOf(needed),
    sheets: [...new Set(needed.flatMap((part) => built[part]!.css ?? []))],
    texts: Object.fromEntries(
      language_codes.map((code) => [
        code,
        scriptsOf(closure(built, named(code)).filter((part) => !needed.includes(part))),
      ]),
    ),
  }
}

/** The parts with everything that they import, each after what it builds on: its styles count more. */
function closure(built: Manifest, parts: string[], found = new Set<string>(), seen = new Set<string>()) {
  for (const part of parts) {
    if (!built[part] || seen.has(part)) continue
    seen.add(part)
    closure(built, built[part].imports ?? [], found, seen)
    found.add(part)
  }
  return [...found]
}
