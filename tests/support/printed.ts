/*
 * Measures what a PDF looks like when printed, with the `pdftotext` and `pdftoppm` commands, which
 * must be installed. Words and colours both come as boxes in points from the top left, so
 * `overlap` can compare them.
 */
import { execFile } from 'node:child_process'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import sharp from 'sharp'

const run = promisify(execFile)

interface Box {
  left: number
  top: number
  right: number
  bottom: number
}
export type Word = Box & { text: string }

/** The words of each page of a PDF with their places, in points of 1/72 inch. */
export async function wordsOfPages(pdf: string) {
  // The default limit of `execFile` would end the command when a long document prints more than
  // that.
  const { stdout } = await run('pdftotext', ['-bbox', pdf, '-'], { maxBuffer: Infinity })
  return [...stdout.matchAll(/<page width="([\d.]+)" height="([\d.]+)">(.*?)<\/page>/gs)].map(
    ([, width, height, content]) => ({
      width: Number(width),
      height: Number(height),
      words: [...content!.matchAll(/xMin="(.*?)" yMin="(.*?)" xMax="(.*?)" yMax="(.*?)">(.*?)</g)].map(
        ([, left, top, right, bottom, text]): Word => ({
          ...{ left: Number(left), top: Number(top), right: Number(right), bottom: Number(bottom) },
          text: text!,
        }),
      ),
    }),
  )
}

/** Where a pure colour stands on each page of a PDF, in points; nothing on pages without it. */
export async function placesOfColour(pdf: string, colour: [number, number, number]) {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-print-'))
  // At 72 dots per inch one pixel is one point, so pixel positions need no conversion.
  await run('pdftoppm', ['-r', '72', '-png', pdf, path.join(folder, 'page')])
  const files = (await readdir(folder)).toSorted()
  const places = await Promise.all(files.map((file) => placeOfColour(path.join(folder, file), colour)))
  await rm(folder, { recursive: true })
  return places
}

async function placeOfColour(picture: string, colour: [number, number, number]): Promise<Box | undefined> {
  // Without the alpha channel each pixel takes three bytes, which the steps of 3 below rely on.
  const { data, info } = await sharp(picture).removeAlpha().raw().toBuffer({ resolveWithObject: true })
  let place: Box | undefined
  for (let at = 0; at < data.length; at += 3) {
    // Each channel may be off by up to 12, so 243 still passes for 255.
    if (colour.some((light, part) => Math.abs(data[at + part]! - light) > 12)) continue
    // With a width of 595, byte 3600 is pixel 1200, which is x 10 and y 2.
    const [x, y] = [(at / 3) % info.width, Math.floor(at / 3 / info.width)]
    place = {
      left: Math.min(place?.left ?? x, x),
      top: Math.min(place?.top ?? y, y),
      right: Math.max(place?.right ?? x, x),
      bottom: Math.max(place?.bottom ?? y, y),
    }
  }
  return place
}

/**
 * Boxes that only touch don't overlap: a right edge at 10 and a left edge at 10 give false.
 */
export const overlap = (one: Box, other: Box) =>
  one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom
