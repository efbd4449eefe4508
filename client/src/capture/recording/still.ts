const QUALITY = 0.95

export type PictureSource = HTMLVideoElement | HTMLCanvasElement

/** One canvas serves every picture. */
const canvas = document.createElement('canvas')
const context = () => canvas.getContext('2d', { willReadFrequently: true })!

/** Answers whether there is a picture yet: a camera's first one comes a moment after its stream. */
function draw(source: PictureSource, { height: wanted }: { height?: number } = {}): boolean {
  const is_video = source instanceof HTMLVideoElement
  const width = is_video ? source.videoWidth : source.width
  const height = is_video ? source.videoHeight : source.height
  if (!width || !height) return false
  const scale = wanted ? wanted / height : 1
  Object.assign(canvas, { width: Math.floor(width * scale), height: wanted ?? height })
  context().drawImage(source, 0, 0, canvas.width, canvas.height)
  return true
}

/** The picture that is shown at this moment, in its own size. */
export async function grabStill(source: PictureSource): Promise<Blob> {
  if (!draw(source)) throw new Error('There is no picture yet')
  return new Promise((resolve, reject) =>
    canvas.toBlob(
      (blob) => (blob ? resolve(blob) : reject(new Error('No picture was made'))),
      'image/jpeg',
      QUALITY,
    ),
  )
}

/** The points of the same picture, made smaller; nothing while there is none. */
export function grabPixels(source: PictureSource, height: number): ImageData | undefined {
  if (draw(source, { height })) return context().getImageData(0, 0, canvas.width, canvas.height)
}
