import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import type { Plugin } from 'vite'
import { interface_fonts, publication_fonts, type Typeface } from './src/core/page/typefaces.ts'

const sheets = { 'fira.css': interface_fonts, 'default_fonts.css': publication_fonts }
const packages = new URL('../node_modules/@fontsource/', import.meta.url)

/** Serves the typefaces in `fonts/` of the client's files, where exported pages find them too. */
export const fontSheets: Plugin = {
  name: 'font-sheets',
  generateBundle() {
    for (const [name, typefaces] of Object.entries(sheets)) {
      const sheet = typefaces.map(facesOf).join('')
      this.emitFile({ type: 'asset', fileName: `fonts/${name}`, source: sheet })
      // The sheet itself tells which files to emit: the pattern takes what stands between `url(`
      // and the `?` of the mark.
      for (const [, file] of sheet.matchAll(/url\((.+?)\?/g))
        this.emitFile({
          type: 'asset',
          fileName: `fonts/${file}`,
          source: readFileSync(new URL(file!, packages)),
        })
    }
  },
  configureServer({ config, middlewares }) {
    middlewares.use(`${config.base}fonts`, (request, response, next) => {
      // `/fira.css?x` becomes `fira.css`, which is then looked up among the sheets.
      const name = request.url?.slice(1).split('?')[0] ?? ''
      if (name in sheets) {
        response.setHeader('Content-Type', 'text/css')
        response.end(sheets[name as keyof typeof sheets].map(facesOf).join(''))
      } else if (/^[a-z-]+\/files\/[a-z\d-]+\.woff2$/.test(name))
        response.end(readFileSync(new URL(name, packages)))
      else next()
    })
  },
}

/** Browsers keep a file for as long as its address stays the same. */
const markOf = (file: string) =>
  createHash('sha256')
    .update(readFileSync(new URL(file, packages)))
    .digest('hex')
    .slice(0, 8)

function facesOf({ family, source, weights = [400, 700], is_substitute }: Typeface) {
  const variants = weights.flatMap((weight) => [`${weight}`, `${weight}-italic`])
  // A package may lack a variant, such as an italic; a sheet that doesn't exist is left out.
  const files = variants.map((variant) => new URL(`${source}/${variant}.css`, packages)).filter(existsSync)
  const faces = files.flatMap((file) => readFileSync(file, 'utf8').split(/(?=\/\* )/))
  return faces
    .filter((face) => /^\/\* \S+-latin(-ext)?-\d/.test(face))
    .map((face) => {
      // `./files/x-latin-700-italic.woff2` gives the file without its `./`, the weight 700 and the
      // style `italic`.
      const [, file, weight, style] = face.match(/url\(\.\/(\S+-(\d+)-(\w+)\.woff2)\)/) ?? []
      const variant = [Number(weight) >= 700 && 'Bold', style === 'italic' && 'Italic'].filter(Boolean)
      // A substitute tries an installed font first, such as `local('Name Bold Italic')`; at weight
      // 400 and upright it is the bare family name.
      const own = is_substitute ? `local('${[family, ...variant].join(' ')}'), ` : ''
      return face
        .replace(/^.*\n/, '')
        .replace(/font-family: .*;/, `font-family: '${family}';`)
        .replace(
          /src: .*;/,
          `src: ${own}url(${source}/${file}?v=${markOf(`${source}/${file}`)}) format('woff2');`,
        )
    })
    .join('')
}
