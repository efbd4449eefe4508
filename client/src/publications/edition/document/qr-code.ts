import generator from 'qrcode/lib/browser.js'

/** The QR code of a text as a picture, ten pixels for each of its squares; nothing for a text that is too long. */
export function drawQRCode(text: string): string {
  let picture = ''
  generator.toDataURL(text, { scale: 10 }, (_error, address) => (picture = address ?? ''))
  return picture
}
