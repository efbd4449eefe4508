import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { runtime } from './runtime.ts'

/** What the client's router shows beside the home page. Where nothing is named, it finds the files by itself, later. */
export const views: [address: RegExp, source: string][] = [
  [/^\/\+[^/]+$/, 'src/app/pages/SpaceView.vue'],
  [/^\/\+[^/]+\/[^/]+$/, 'src/app/pages/ProjectView.vue'],
  [/^\/\+[^/]+\/[^/]+\/publications\//, 'src/app/pages/PublicationView.vue'],
  [/^\/@$/, 'src/accounts/pages/AuthorsView.vue'],
  [/^\/@[^/]+$/, 'src/accounts/pages/AuthorView.vue'],
  [/^\/p\/[^/]+$/, 'src/app/pages/PageView.vue'],
]

const languages = ['en', 'fr', 'it']

/** What the build says of each source: its file, its style sheets, and the files that it can't run without. */
type Manifest = Record<string, { file: string; css?: string[]; imports?: string[] }>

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
  const [, view] = views.find(([pattern]) => pattern.test(address)) ?? []
  const needed = closure(built, ['src/main.ts', ...(view ? [view] : [])])
  const scriptsOf = (sources: string[]) => sources.map((source) => built[source]!.file)
  return {
    scripts: scriptsOf(needed),
    sheets: [...new Set(needed.flatMap((source) => built[source]!.css ?? []))],
    texts: Object.fromEntries(
      languages.map((code) => {
        const sources = closure(built, [`src/core/i18n/${code}/index.ts`])
        return [code, scriptsOf(sources.filter((source) => !needed.includes(source)))]
      }),
    ),
  }
}

/** The sources with everything that they import, each after what it builds on: its styles count more. */
function closure(built: Manifest, sources: string[], found = new Set<string>(), seen = new Set<string>()) {
  for (const source of sources) {
    if (!built[source] || seen.has(source)) continue
    seen.add(source)
    closure(built, built[source].imports ?? [], found, seen)
    found.add(source)
  }
  return [...found]
}
