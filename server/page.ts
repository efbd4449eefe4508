import { readFile } from 'node:fs/promises'
import path from 'node:path'
import {
  desktop_mark,
  empty_instance,
  no_sites,
  type CustomFont,
  type InstanceMeta,
  type PageGlobals,
} from '#common/app_infos.ts'
import type { FolderRecord } from '#common/records.ts'
import type { SchemaItem } from '#common/schema.ts'
import { notice_for_old_browsers } from './old-browsers.ts'
import { runtime } from './runtime.ts'
import { filesOfView, screenAt } from './view-files.ts'

export interface PageValues {
  /** Its path, decoded: what is shown there is loaded with the page. */
  address?: string
  schema?: SchemaItem
  debug_mode?: boolean
  /** The client comes from its development server and follows its sources. */
  is_livereload?: boolean
  instance_meta?: Partial<InstanceMeta>
  enable_indexing?: boolean
  favicon_url?: string
  custom_fonts?: CustomFont[]
  stadia_maps_api_key?: string
  resources_base_url?: string
  public_address?: string
  /** The page is a file of its own that shows one publication, `folder_data`. */
  page_is_standalone_html?: boolean
  folder_data?: FolderRecord
}

/** The one page of the client, whatever its address. */
export async function renderPage(values: PageValues): Promise<string> {
  const standalone = values.page_is_standalone_html === true
  const address = values.address ?? ''
  const is_built = !standalone && !values.is_livereload
  /** The client turns on their typefaces when it shows one, or has time. */
  const begins_without_publications = is_built && screenAt(address)?.is_beginning === true
  const instance_meta = { ...empty_instance, ...values.instance_meta }
  const app_infos: Omit<PageGlobals['app_infos'], 'is_desktop'> = {
    schema: values.schema ?? {},
    version: runtime.appInfos.version,
    debug_mode: values.debug_mode ?? false,
    page_is_standalone_html: standalone,
    stadia_maps_api_key: values.stadia_maps_api_key ?? '',
    resources_base_url: values.resources_base_url ?? '',
    public_address: values.public_address,
    instance_meta,
    custom_fonts: values.custom_fonts ?? [],
    sites: { ...no_sites, ...runtime.settings.sites },
  }
  const head = [
    `<base href="${standalone ? '.' : '/'}" />`,
    '<meta charset="UTF-8" />',
    '<meta name="viewport" content="width=device-width, initial-scale=1, maximum-scale=5.0" />',
    '<meta name="apple-mobile-web-app-capable" content="yes" />',
    standalone && '<meta name="referrer" content="origin" />',
    !values.enable_indexing && '<meta name="robots" content="noindex" />',
    !values.enable_indexing && '<meta name="pinterest" content="nopin" />',
    `<title>${escapeHTML(instance_meta.name || 'tresk')}</title>`,
    `<link rel="shortcut icon" href="${escapeHTML(values.favicon_url || '_client/favicon.ico')}" />`,
    '<link rel="manifest" href="site.webmanifest" />',
    // Scripts would wait for the style sheets above them.
    `<script>
      window.app_infos = ${json(app_infos)}
      window.app_infos.is_desktop = navigator.userAgent.toLowerCase().includes('${desktop_mark}')
      window.folder_data = ${json(values.folder_data ?? [])}
    </script>`,
    !standalone && !instance_meta.has_general_password && firstAnswers(address),
    is_built && (await linksToView(address)),
    is_built ? await interfaceFonts() : '<link rel="stylesheet" href="_client/fonts/fira.css" />',
    `<link rel="stylesheet" href="_client/fonts/default_fonts.css"${begins_without_publications ? ' disabled' : ''} />`,
  ]
  return `<!doctype html>
<html>
  <head>
    ${head.filter(Boolean).join('\n    ')}
  </head>
  <body>
    <div id="app"><div class="u-loader"></div></div>
    ${notice_for_old_browsers}
    <div hidden>${await playerIcons()}</div>
    ${standalone ? await inlineClient() : clientScripts(values.is_livereload)}
  </body>
</html>
`
}

/** Tablets take a second to start the program. What the page shows first arrives meanwhile. */
function firstAnswers(address: string) {
  return `<script>{
      window.first_answers = {}
      const ask = async (path) => {
        const headers = { Authorization: (window === top && localStorage.getItem('tokenpath')) || '{}' }
        const answer = await fetch('/_api2/' + path, { headers })
        if (answer.ok) return { headers: Object.fromEntries(answer.headers), data: await answer.json() }
      }
      for (const path of ${json(screenAt(address)?.folders ?? [])}) first_answers[path] = ask(path).catch(() => {})
    }</script>`
}

/** The browser asks for everything at once that the page will need. Only it knows which language is spoken. */
async function linksToView(address: string) {
  const { scripts, sheets, texts } = await filesOfView(address)
  return [
    ...scripts.map((file) => `<link rel="modulepreload" href="_client/${file}" />`),
    `<script>{
      const texts = ${json(texts)}
      const spoken = localStorage.getItem('language') || navigator.language.slice(0, 2)
      for (const file of texts[spoken] || texts.en)
        document.head.append(Object.assign(document.createElement('link'), { rel: 'modulepreload', href: '_client/' + file }))
    }</script>`,
    ...sheets.map((file) => `<link rel="stylesheet" href="_client/${file}" />`),
  ].join('\n    ')
}

let interface_fonts: Promise<string> | undefined

/** Every page needs them, so they come with it, and their first files at once. */
const interfaceFonts = () => (interface_fonts ??= readInterfaceFonts())

async function readInterfaceFonts() {
  const file = path.join(runtime.appRoot, 'dist/client/fonts/fira.css')
  const sheet = (await readFile(file, 'utf8').catch(() => '')).replaceAll('url(', 'url(_client/fonts/')
  const first = [...sheet.matchAll(/url\((\S+sans-latin-[45]00-normal\S+)\)/g)]
  return [
    ...first.map(([, url]) => `<link rel="preload" href="${url}" as="font" type="font/woff2" crossorigin />`),
    `<style>${sheet}</style>`,
  ].join('\n    ')
}

function clientScripts(is_livereload = false) {
  if (!is_livereload) return '<script type="module" src="_client/build.js"></script>'
  return ['@vite/client', 'src/main.ts']
    .map((file) => `<script type="module" src="https://localhost:5173/${file}"></script>`)
    .join('\n    ')
}

async function inlineClient() {
  const code = await readFile(path.join(runtime.appRoot, 'dist/standalone/bundle.js'), 'utf8')
  return `<script>${script(code)}</script>`
}

let player_icons: Promise<string> | undefined

/** The player would fetch its icons from another site if the page had none. */
const playerIcons = () => (player_icons ??= readPlayerIcons())

async function readPlayerIcons() {
  const file = path.join(runtime.appRoot, 'node_modules/plyr/dist/plyr.svg')
  const sprite = await readFile(file, 'utf8').catch(() => '')
  return sprite.slice(Math.max(0, sprite.indexOf('<svg')))
}

/** A page of many small copies of the instance, to see how it bears them. */
export function renderLoadTest(): string {
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="UTF-8" />
    <title>Perf tester</title>
    <style>
      body { margin: 10px; }
      #frames { display: flex; flex-wrap: wrap; gap: 5px; margin-top: 10px; }
      iframe { border: 0; height: 700px; }
    </style>
  </head>
  <body>
    <label>Address <input id="address" type="url" size="40" /></label>
    <label>Number <input id="number" type="number" min="0" value="2" /></label>
    <label>Width <input id="width" type="range" min="100" max="800" value="600" /></label>
    <div id="frames"></div>
    <script>
      const [address, number, width, frames] = ['address', 'number', 'width', 'frames'].map((id) =>
        document.getElementById(id),
      )
      address.value = location.origin
      const show = () => {
        while (frames.children.length > number.value) frames.lastChild.remove()
        while (frames.children.length < number.value) frames.append(document.createElement('iframe'))
        for (const frame of frames.children) {
          frame.width = width.value
          if (frame.getAttribute('src') !== address.value) frame.src = address.value
        }
      }
      for (const input of [address, number, width]) input.addEventListener('change', show)
      width.addEventListener('input', show)
      show()
    </script>
  </body>
</html>
`
}

/** JSON as a script may hold it: no text in it can end the script. */
const json = (value: unknown) => JSON.stringify(value).replaceAll('<', '\\u003c')

const script = (code: string) => code.replace(/<\/(?=script)/gi, '<\\/').replaceAll('<!--', '\\x3c!--')

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }
const escapeHTML = (text: string) => text.replace(/[&<>"]/g, (character) => entities[character]!)
