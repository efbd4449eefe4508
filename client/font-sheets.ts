import { existsSync, readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

interface Typeface {
  family: string
  /** Its package under `@fontsource`. */
  source: string
  weights?: number[]
  /** The family isn't free: people who own it see it, the others see the source in its place. */
  is_substitute?: boolean
}

const interface_fonts: Typeface[] = [
  { family: 'Fira Sans', source: 'fira-sans', weights: [400, 500, 600, 700] },
  { family: 'Fira Mono', source: 'fira-mono' },
  { family: 'Fira Code', source: 'fira-code' },
]

const publication_fonts: Typeface[] = [
  { family: 'Alegreya', source: 'alegreya' },
  { family: 'Archivo', source: 'archivo' },
  { family: 'Belle Allure CE', source: 'playwrite-fr-moderne', is_substitute: true },
  { family: 'Belle Allure CM', source: 'playwrite-fr-moderne', is_substitute: true },
  { family: 'Faune', source: 'alegreya', is_substitute: true },
  { family: 'IBM Plex Mono', source: 'ibm-plex-mono' },
  { family: 'IBM Plex Sans', source: 'ibm-plex-sans' },
  { family: 'IBM Plex Serif', source: 'ibm-plex-serif' },
  { family: 'Karla', source: 'karla' },
  { family: 'Krub', source: 'krub' },
  { family: 'Luciole', source: 'atkinson-hyperlegible', is_substitute: true },
  { family: 'Marelle', source: 'playwrite-fr-moderne', is_substitute: true },
  { family: 'Marelle Baton', source: 'playwrite-fr-moderne', is_substitute: true },
  { family: 'Marelle LIGNES', source: 'playwrite-fr-moderne', is_substitute: true },
  { family: 'OpenDyslexic', source: 'opendyslexic' },
  { family: 'PT Serif', source: 'pt-serif' },
  { family: 'Raleway', source: 'raleway' },
  { family: 'Roboto', source: 'roboto' },
  { family: 'Roboto Mono', source: 'roboto-mono' },
  { family: 'Rubik', source: 'rubik' },
  { family: 'Source Sans Pro', source: 'source-sans-pro' },
  { family: 'Source Serif Pro', source: 'source-serif-pro' },
  { family: 'Spectral', source: 'spectral' },
  { family: 'Volkhov', source: 'volkhov' },
  { family: 'Work Sans', source: 'work-sans' },
]

const sheets = { 'fira.css': interface_fonts, 'default_fonts.css': publication_fonts }
const packages = new URL('../node_modules/@fontsource/', import.meta.url)

/** Serves the typefaces in `fonts/` of the client's files, where exported pages find them too. */
export const fontSheets: Plugin = {
  name: 'font-sheets',
  generateBundle() {
    for (const [name, typefaces] of Object.entries(sheets)) {
      const sheet = typefaces.map(facesOf).join('')
      this.emitFile({ type: 'asset', fileName: `fonts/${name}`, source: sheet })
      for (const [, file] of sheet.matchAll(/url\((.+?)\)/g))
        this.emitFile({
          type: 'asset',
          fileName: `fonts/${file}`,
          source: readFileSync(new URL(file!, packages)),
        })
    }
  },
  configureServer({ config, middlewares }) {
    middlewares.use(`${config.base}fonts`, (request, response, next) => {
      const name = request.url?.slice(1) ?? ''
      if (name in sheets) {
        response.setHeader('Content-Type', 'text/css')
        response.end(sheets[name as keyof typeof sheets].map(facesOf).join(''))
      } else if (/^[a-z-]+\/files\/[a-z\d-]+\.woff2$/.test(name))
        response.end(readFileSync(new URL(name, packages)))
      else next()
    })
  },
}

function facesOf({ family, source, weights = [400, 700], is_substitute }: Typeface) {
  const variants = weights.flatMap((weight) => [`${weight}`, `${weight}-italic`])
  const files = variants.map((variant) => new URL(`${source}/${variant}.css`, packages)).filter(existsSync)
  const faces = files.flatMap((file) => readFileSync(file, 'utf8').split(/(?=\/\* )/))
  return faces
    .filter((face) => /^\/\* \S+-latin(-ext)?-\d/.test(face))
    .map((face) => {
      const [, file, weight, style] = face.match(/url\(\.\/(\S+-(\d+)-(\w+)\.woff2)\)/) ?? []
      const variant = [Number(weight) >= 700 && 'Bold', style === 'italic' && 'Italic'].filter(Boolean)
      const own = is_substitute ? `local('${[family, ...variant].join(' ')}'), ` : ''
      return face
        .replace(/^.*\n/, '')
        .replace(/font-family: .*;/, `font-family: '${family}';`)
        .replace(/src: .*;/, `src: ${own}url(${source}/${file}) format('woff2');`)
    })
    .join('')
}
