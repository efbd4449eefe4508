import type { Layout } from './formats.ts'

const POINTS_PER_MILLIMETRE = 72 / 25.4

/** A document of one page, which a JPEG picture fills. */
export function createPdf(jpeg: Blob, { paper, page }: Pick<Layout, 'paper' | 'page'>) {
  const [width, height] = [paper.width, paper.height].map((side) => (side * POINTS_PER_MILLIMETRE).toFixed(2))
  const drawing = `${width} 0 0 ${height} 0 0 cm /Map Do`
  const objects: BlobPart[][] = [
    ['<< /Type /Catalog /Pages 2 0 R >>'],
    ['<< /Type /Pages /Kids [3 0 R] /Count 1 >>'],
    [
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${width} ${height}] /Contents 4 0 R`,
      ' /Resources << /XObject << /Map 5 0 R >> >> >>',
    ],
    [`<< /Length ${drawing.length} >> stream\n${drawing}\nendstream`],
    [
      `<< /Type /XObject /Subtype /Image /Width ${page.width} /Height ${page.height} /ColorSpace /DeviceRGB`,
      ` /BitsPerComponent 8 /Filter /DCTDecode /Length ${jpeg.size} >> stream\n`,
      jpeg,
      '\nendstream',
    ],
  ]

  let pdf = new Blob(['%PDF-1.4\n'])
  // Readers find every object by its place in the file, which the table at the end tells in lines of 20 bytes.
  const places = objects.map((object, index) => {
    const place = pdf.size
    pdf = new Blob([pdf, `${index + 1} 0 obj `, ...object, ' endobj\n'])
    return `${String(place).padStart(10, '0')} 00000 n \n`
  })
  const size = objects.length + 1
  const table = ['xref\n', `0 ${size}\n`, '0000000000 65535 f \n', ...places]
  const trailer = `trailer << /Size ${size} /Root 1 0 R >>\nstartxref\n${pdf.size}\n%%EOF\n`
  return new Blob([pdf, ...table, trailer], { type: 'application/pdf' })
}
