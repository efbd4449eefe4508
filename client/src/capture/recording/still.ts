const QUALITY = 0.95

/** One canvas serves every picture. */
let canvas: HTMLCanvasElement | undefined

/** The picture that a film shows now, in its own size unless another is given. */
export async function grabStill(
  source: HTMLVideoElement | HTMLCanvasElement,
  size?: { width: number; height: number },
): Promise<Blob> {
  const own =
    source instanceof HTMLVideoElement
      ? [source.videoWidth, source.videoHeight]
      : [source.width, source.height]
  const [width, height] = size ? [size.width, size.height] : (own as [number, number])
  if (!width || !height) throw new Error('There is no picture yet')
  canvas ??= document.createElement('canvas')
  Object.assign(canvas, { width, height })
  canvas.getContext('2d')!.drawImage(source, 0, 0, width, height)
  return new Promise((resolve, reject) =>
    canvas!.toBlob(
      (blob) => (blob ? resolve(blob) : reject(new Error('No picture was made'))),
      'image/jpeg',
      QUALITY,
    ),
  )
}
