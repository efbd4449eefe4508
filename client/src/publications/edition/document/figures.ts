import type { FileRecord } from '#common/records.ts'
import { t } from '@/core/i18n/index.ts'
import { transformURL } from '@/core/medias/embeds.ts'
import { canMove, getFirstThumbURLForMedia, makeMediaFileURL } from '@/core/medias/media-urls.ts'
import { withoutTags } from '@/core/values/strings.ts'
import { thumbSize } from '@/media/viewer/thumb-size.ts'
import { attributes, escapeMarkup } from './markup.ts'
import { makeQREmbedForExternalURL, makeQREmbedForQR } from './qr-cards.ts'
import { isWebAddress } from './references.ts'
import type { Tag } from './shortcodes.ts'

export type ViewMode = 'web' | 'book'

/** What a text says of a media that it shows. */
export interface Figure {
  source: string
  /** The caption as it was typed. */
  alt?: string
  /** The same as markup, where it may hold links. */
  caption?: string
  /** Lengths of CSS. */
  width?: string
  height?: string
  /** `=full-page`, `=full-page-cover`, or a size such as `=300x200`. */
  title?: string
  /** Of a page of the book. */
  size?: 'full' | 'full-page' | 'full-cover' | 'full-page-cover' | (string & {})
  /** Absent for the images of plain markdown. */
  tag?: Tag
  classes?: string[]
}

export interface FigureContext {
  view_mode?: ViewMode
  /** The media that the source names. */
  getMediaSrc: (source: string) => FileRecord | undefined
}

interface Drawn {
  html: string
  /** On paper, a code leads to what only a screen can play. */
  is_qr_code: boolean
  is_missing?: boolean
}

/** The markup that shows a media in a text. */
export function renderMedia(figure: Figure, { view_mode, getMediaSrc }: FigureContext): Drawn {
  const is_book = view_mode === 'book'
  const { width, height } = sizeOf(figure)
  const classes = ['media', ...(figure.classes ?? []), ...(is_book ? pageClasses(figure) : [])]

  if (isWebAddress(figure.source)) {
    const type = figure.tag === 'embed' ? 'embed' : detectMediaTypeFromURL(figure.source)
    const is_qr_code = is_book && type === 'embed'
    const content = is_qr_code
      ? makeQREmbedForExternalURL({ url: figure.source, alt: figure.alt })
      : elementOf({ type, url: figure.source, is_book, width, height })
    return drawn(figure, { classes, type, content, is_qr_code })
  }

  const media = getMediaSrc(figure.source)
  if (!media) return { ...notice(classes, 'Media not found'), is_missing: true }
  if (media.$status === 'missing') return notice([...classes, 'media-missing'], t('source_media_missing'))

  const type = media.$type ?? 'other'
  const is_qr_code = is_book && ['video', 'audio', 'pdf'].includes(type)
  const content = is_qr_code
    ? makeQREmbedForQR({ media, alt: figure.alt })
    : elementOf({ type, media, url: makeMediaFileURL(media), is_book, width, height })
  return drawn(figure, { classes, type, content, is_qr_code, style: buildStyleAttribute(width, height) })
}

function drawn(
  { alt = '', caption = escapeMarkup(alt) }: Figure,
  {
    classes,
    type,
    content,
    is_qr_code,
    style = '',
  }: { classes: string[]; type: string; content: string; is_qr_code: boolean; style?: string },
): Drawn {
  const all = [...classes, `media-${type}`, ...(is_qr_code ? ['_isqrcode'] : [])]
  const below = alt.trim() && `\n<figcaption class="mediaCaption"><span>${caption}</span></figcaption>`
  return {
    html: `<figure${attributes({ class: all.join(' ') })}${style}>${content}${below}</figure>`,
    is_qr_code,
  }
}

const notice = (classes: string[], text: string): Drawn => ({
  html: `<figure${attributes({ class: classes.join(' ') })}><i>${escapeMarkup(text)}</i></figure>`,
  is_qr_code: false,
})

function pageClasses({ size = '', title = '' }: Figure) {
  const fills =
    ['full', 'full-page', 'full-cover', 'full-page-cover'].includes(size) || title.startsWith('=full-page')
  const covers = size.endsWith('-cover') || title.startsWith('=full-page-cover')
  return [...(fills ? ['full-page'] : []), ...(fills && covers ? ['full-page-cover'] : [])]
}

function sizeOf({ title = '', width, height }: Figure): { width?: string; height?: string } {
  if (!title.startsWith('=') || title.startsWith('=full-page')) return { width, height }
  const lengths = title
    .slice(1)
    .split('x')
    .map((length) => length.trim())
  const [first, second] = lengths.filter(Boolean)
  return { width: first, height: second }
}

/** The lengths are left to the style sheet, which knows what they mean for each kind of media. */
export function buildStyleAttribute(width?: string, height?: string) {
  const style = [width && `--media-width: ${width}`, height && `--media-height: ${height}`]
  return attributes({ style: style.filter(Boolean).join('; ') || undefined })
}

export function detectMediaTypeFromURL(url: string): 'video' | 'audio' | 'pdf' | 'image' {
  const address = url.toLowerCase()
  const holds = (...parts: string[]) => parts.some((part) => address.includes(part))
  if (holds('.mp4', '.webm', '.ogg', 'video')) return 'video'
  if (holds('.mp3', '.wav', 'audio')) return 'audio'
  return holds('.pdf') ? 'pdf' : 'image'
}

const FRAME_WITHOUT_SIZE = attributes({ style: 'width: 100%; min-height: 400px;' })

function elementOf({
  type,
  media,
  url,
  is_book,
  width,
  height,
}: {
  type: string
  media?: FileRecord
  url: string
  is_book: boolean
  width?: string
  height?: string
}): string {
  const style = buildStyleAttribute(width, height)
  switch (type) {
    case 'video':
    case 'audio': {
      // A chapter may hold many; each loads when it is played.
      const poster = type === 'video' && media && getFirstThumbURLForMedia({ file: media, resolution: 1600 })
      const waits = poster && { poster, preload: 'none' }
      return `<${type}${attributes({ src: url, controls: true, ...waits })}></${type}>`
    }
    case 'image':
      return `<img${media ? pictureAttributes(media) : attributes({ src: url })}${style} />`
    case 'pdf': {
      const frame = attributes({ src: url, type: 'application/pdf', frameborder: 0 })
      return `<iframe${frame}${style || (is_book ? '' : FRAME_WITHOUT_SIZE)}></iframe>`
    }
    case 'embed': {
      const frame = attributes({ src: transformURL({ url }).src, frameborder: 0, allowfullscreen: true })
      return `<iframe${frame}${style || FRAME_WITHOUT_SIZE}></iframe>`
    }
    case 'text':
      return media?.$content ?? ''
    default:
      return ''
  }
}

/**
 * A picture as screens and paper need it. Camera files are four times as large, and a book full of them is too much for
 * any browser; drawings and animations are only right as they are.
 */
export function pictureAttributes(media: FileRecord): string {
  const is_itself = /\.svg$/i.test(media.$media_filename ?? '') || canMove(media)
  const thumb = !is_itself && getFirstThumbURLForMedia({ file: media, resolution: 1600 })
  const size = thumbSize(media.$infos, thumb ? 1600 : Infinity)
  return attributes({
    // what the server couldn't draw may stop a browser
    src: thumb || (media.$thumbs === 'no_preview' ? undefined : makeMediaFileURL(media)),
    ...size,
    alt: withoutTags(media.caption ?? '').trim(),
  })
}
