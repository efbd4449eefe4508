/*
 * Prints a publication by opening its own page with a query that says what to show, and handing
 * that address to the exporter when its turn comes. The two recipes at the end share everything
 * but the format, which goes into the query as well as into the wish.
 */
import { createURLFromPath } from '#common/paths.ts'
import { runInTurn } from '../../media/turns.ts'
import { exportToPDFOrImage } from '../../media/webpreview.ts'
import { runtime } from '../../runtime.ts'
import { keyOf } from '../../store/address-keys.ts'
import { flag, number, optional, orElse, pages, text, word } from '../instructions.ts'
import { recipe } from '../recipe.ts'

/** Prints the pages of a publication as visitors see them. */
const loadPageAndPrint = (format: 'pdf' | 'png') =>
  recipe(
    {
      page: orElse(pages, undefined),
      page_width: orElse(number({ min: 1, max: 20_000 }), 210),
      page_height: orElse(number({ min: 1, max: 20_000 }), 297),
      layout_mode: orElse(word('print', 'screen'), 'print'),
      make_preview: flag,
      ...{ view_mode: optional(text), style: optional(text), display: optional(text), view: optional(text) },
      public_address: optional(text),
      /** Of whoever wants it: what the page says may be for them. */
      language: optional(text),
    },
    (
      { path_to_folder, report, reportBetween },
      { page_width, page_height, layout_mode, make_preview, page, ...shown },
    ) => {
      report(5)
      const query = new URLSearchParams()
      // The page shows one stretch of itself; several are taken out of the whole print.
      const [stretch, ...others] = page ?? []
      const is_stretch = stretch && !others.length
      // The set drops a repeated number: from 3 to 3 becomes "3", from 2 to 5 becomes "2-5".
      if (is_stretch) query.set('page', [...new Set(stretch)].join('-'))
      // Wishes that are missing or empty stay out of the address.
      for (const [name, value] of Object.entries(shown)) if (value) query.set(name, value)
      if (make_preview) query.set('make_preview', 'true')
      query.set('captured_as', format)
      query.set('superadmintoken', keyOf(path_to_folder))

      // A page that shows only one stretch counts its sheets from 1 again, so 3 to 5 is printed as
      // "1-3". Several stretches keep their numbers, as in "1-2,5-6", and without a wish for pages
      // the value is undefined.
      const wish = {
        url: `${runtime.appInfos.homeURL}${createURLFromPath(path_to_folder)}?${query}`,
        recipe: format,
        layout_mode,
        document_width: page_width,
        document_height: page_height,
        pages: is_stretch ? `1-${stretch[1] - stretch[0] + 1}` : page?.map((range) => range.join('-')).join(),
        reportProgress: reportBetween(10, 90),
      }
      return runInTurn(() => exportToPDFOrImage(wish))
    },
  )

export const pdf = loadPageAndPrint('pdf')
export const png = loadPageAndPrint('png')
