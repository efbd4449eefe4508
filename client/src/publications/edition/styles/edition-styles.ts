import { lastSegment } from '#common/paths.ts'
import type { PublicationRecord } from '#common/publications.ts'
import type { FileRecord } from '#common/records.ts'
import default_styles from './default.css?raw'
import engine_styles from './engine.css?raw'

export { default_styles }

/** The style sheets that a book has of its own, in the order of their titles. */
export const styleFilesOf = ({ $files = [] }: PublicationRecord): FileRecord[] =>
  $files
    .filter(({ is_css_styles }) => is_css_styles === true)
    .sort((one, other) => (titleOf(one) < titleOf(other) ? -1 : Number(titleOf(one) > titleOf(other))))

export const titleOf = ({ css_title, $path }: FileRecord): string => css_title || lastSegment($path)

/** What both views of a book are drawn with; `style` is a file name, `default`, or `first` for the first sheet. */
export function stylesOf(publication: PublicationRecord, style = ''): string {
  const files = styleFilesOf(publication)
  const { page_width, page_height } = publication
  const size = page_width && page_height ? `${Number(page_width)}mm ${Number(page_height)}mm` : 'A4'
  return [
    `/* What the book relies on */\n${engine_styles}`,
    `/* Page size: ${size} */\n@page { size: ${size}; }`,
    `/* Styles: ${(style || 'default').replaceAll('/', '')} */\n${chosen(files, style)}`,
  ].join('\n\n')
}

function chosen(files: FileRecord[], style: string) {
  if (style === 'default' || !files.length) return default_styles
  if (!style || style === 'first') return files[0]!.$content ?? ''
  return files.find(({ $path }) => lastSegment($path) === style)?.$content ?? ''
}
