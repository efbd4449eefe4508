/*
 * Registers each font file of the instance with the document under its typeface's title, leaving
 * out titles that the program's own families have reserved.
 */
import type { CustomFont } from '#common/app_infos.ts'
import { isReservedFamily } from '@/core/page/typefaces.ts'

/** Makes the instance's own typefaces usable by their titles. */
export function loadCustomFonts(fonts: CustomFont[]) {
  for (const { title, path, font_files } of fonts.filter(({ title }) => !isReservedFamily(title)))
    for (const [variant, filename] of Object.entries(font_files ?? {})) {
      if (!filename) continue
      // `bold-italic` becomes weight 700 in italic; a weight other than `bold` becomes 400.
      const [weight, style] = variant.split('-')
      const source = `url("/${path}/${encodeURIComponent(filename)}") format('woff2')`
      document.fonts.add(new FontFace(title, source, { weight: weight === 'bold' ? '700' : '400', style }))
    }
}
