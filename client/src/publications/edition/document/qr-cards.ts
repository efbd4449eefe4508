/*
 * Builds the markup of two cards, one for a media with a record and one for a bare web address.
 * Both put a linked QR code before a block of lines and differ in what fills those lines. They
 * return plain strings, which the caller wraps in its figure.
 */
import type { FileRecord } from '#common/records.ts'
import { t, tValue } from '@/core/i18n/index.ts'
import { getFirstThumbURLForMedia, mediaPageAddress } from '@/core/medias/media-urls.ts'
import { formatDurationToHoursMinutesSeconds } from '@/core/values/formats.ts'
import { attributes, escapeMarkup } from './markup.ts'
import { drawQRCode } from './qr-code.ts'

const line = (name: string, text = '') => `<div class="${name}">${escapeMarkup(text)}</div>`

function code(address: string, alt: string, rel?: string) {
  // A text too long for a code gives an empty `src`, which is still written, so the link around it
  // remains.
  const picture = `<img${attributes({ class: '_qrCode', src: drawQRCode(address), alt })} />`
  return `<a${attributes({ href: address, target: '_blank', rel })}>${picture}</a>`
}

/** On paper: what leads a reader's phone to a film, a sound or a document. */
export function makeQREmbedForQR({ media, alt }: { media: FileRecord; alt?: string }): string {
  const { $path, $type, $infos, $media_filename, $credits, title, caption } = media
  const address = mediaPageAddress($path)
  const duration = $infos?.duration
  // A length of 0 counts as none. Without one, a pdf falls back to its title, file name or type,
  // and other media leave `false` here, which the filter below drops.
  const headline = duration
    ? `${tValue($type)} ${formatDurationToHoursMinutesSeconds(duration)}`
    : $type === 'pdf' && (title || $media_filename || t('pdf'))
  const thumb = getFirstThumbURLForMedia({ file: media, resolution: 220 })
  return [
    code(address, 'QR code for media'),
    '<div class="mediaInfos">',
    headline && line('mediaDuration', headline),
    // Both are stored as markup, of which the sanitiser leaves what is safe.
    `<div class="mediaSourceCaption">${caption ?? ''}</div>`,
    `<div class="mediaSourceCredits">${$credits ?? ''}</div>`,
    '</div>',
    thumb && `<div class="_thumbnail"><img${attributes({ src: thumb, alt: alt ?? '' })} /></div>`,
  ]
    .filter(Boolean)
    .join('')
}

export function makeQREmbedForExternalURL({ url, alt }: { url: string; alt?: string }): string {
  const infos = line('mediaDuration', url) + line('mediaSourceCaption', alt)
  return `${code(url, 'QR code for link', 'noopener')}<div class="mediaInfos">${infos}</div>`
}
