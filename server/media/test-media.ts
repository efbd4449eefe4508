import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { readFile, writeFile } from 'node:fs/promises'
import sharp, { type Color } from 'sharp'

const run = promisify(execFile)

/** For tests: makes a film or a sound from the transcoder's own test pictures. */
export async function film(path: string, ...args: string[]) {
  await run('ffmpeg', ['-v', 'error', '-y', ...args, path])
}

export const picture = (size = '320x180', seconds = 1, rate = 25) => [
  ...['-f', 'lavfi', '-i', `testsrc2=s=${size}:d=${seconds}:r=${rate}`],
]

export const tone = (seconds = 1) => ['-f', 'lavfi', '-i', `sine=frequency=440:duration=${seconds}`]

/** How loud the second second of a sound is, in decibels: that of `tone` -21. */
export async function loudness(path: string): Promise<number> {
  const { stderr } = await run('ffmpeg', [
    '-ss',
    '1',
    '-t',
    '1',
    '-i',
    path,
    '-af',
    'volumedetect',
    '-f',
    'null',
    '-',
  ])
  return Number(/mean_volume: (.*) dB/.exec(stderr)?.[1])
}

/** A film as new phones make it: beside its sound it has a surround track that the transcoder can't read. */
export async function phoneFilm(path: string, seconds = 1) {
  const tracks = ['-map', '0', '-map', '1', '-map', '1', '-ac:a:1', '4', '-disposition:a', 'default']
  await film(path, ...picture('320x180', seconds), ...tone(seconds), ...tracks)
  const bytes = await readFile(path)
  for (const name of ['mp4a', 'esds']) bytes.write('apac', bytes.lastIndexOf(name))
  await writeFile(path, bytes)
}

interface Photo {
  width?: number
  height?: number
  colour?: Color
  left?: Color
  orientation?: number
}

/** A picture of one colour, its left half in another when that is given. */
export async function photo(
  path: string,
  { width = 100, height = 50, colour = 'green', left = colour, orientation = 1 }: Photo = {},
) {
  const half = { create: { width: width >> 1, height, channels: 4, background: left } } as const
  await sharp({ create: { width, height, channels: 4, background: colour } })
    .composite([{ input: half, left: 0, top: 0 }])
    .withMetadata({ orientation })
    .toFile(path)
}

/** A document of one page in landscape, drawn with a filled rectangle. */
export async function pdf(path: string) {
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 288 144]/Contents 4 0 R>>',
    '<</Length 26>>stream\n1 0 0 rg 0 0 288 72 re f  \nendstream',
  ]
  const body = objects.map((object, place) => `${place + 1} 0 obj${object}endobj\n`).join('')
  await writeFile(path, `%PDF-1.4\n${body}trailer<</Root 1 0 R>>`)
}

/** The colour of one point of a picture, as `[red, green, blue]`. */
export async function colourAt(path: string, left: number, top: number): Promise<number[]> {
  const point = sharp(path).extract({ left, top, width: 1, height: 1 }).removeAlpha()
  return [...(await point.raw().toBuffer())]
}
