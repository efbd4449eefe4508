import { createReadStream } from 'node:fs'
import { buffer } from 'node:stream/consumers'

const pixels_in: Record<string, number> = { pt: 1, pc: 12, in: 72, cm: 72 / 2.54, mm: 72 / 25.4 }

/** A length in pixels; nothing for one that depends on the page around the drawing. */
function pixelsOf(length = ''): number | undefined {
  const [, number, unit = 'px'] = /^([\d.]+(?:e\d+)?)\s*([a-z]+)?$/i.exec(length.trim()) ?? []
  return Number(number) * (pixels_in[unit] ?? 1) || undefined
}

/**
 * The size that an SVG gives itself, or else the one that browsers give it; nothing when the file is none. Nobody
 * measures it: to do so would take as long as to draw it.
 */
export async function sizeOfSvg(source: string): Promise<{ width: number; height: number } | undefined> {
  const beginning = await buffer(createReadStream(source, { end: 65_535 }))
  // Most files are photos, whose bytes take long to decode as UTF-8.
  if (!/^(\xEF\xBB\xBF)?\s*</.test(beginning.toString('latin1'))) return undefined
  // a process that looks at photos starts without it in four fifths of the time
  const { Parser } = await import('htmlparser2')
  let outermost: { name: string; attributes: Record<string, string> } | undefined
  const parser = new Parser(
    {
      onopentag(name, attributes) {
        outermost ??= { name, attributes }
        // thousands of others may follow, each in the one before
        parser.pause()
      },
    },
    { xmlMode: true },
  )
  parser.end(beginning.toString())
  if (!outermost || !/(^|:)svg$/.test(outermost.name)) return undefined

  const { attributes } = outermost
  const box = (attributes.viewBox ?? '').trim().split(/[\s,]+/)
  const [across, down] = [Number(box[2]) || 300, Number(box[3]) || 150]
  const [width, height] = [pixelsOf(attributes.width), pixelsOf(attributes.height)]
  return {
    width: Math.ceil(width ?? (height ? (height * across) / down : across)),
    height: Math.ceil(height ?? (width ? (width * down) / across : down)),
  }
}
