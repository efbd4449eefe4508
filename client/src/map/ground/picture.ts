import type { FileRecord } from '#common/records.ts'
import { getFirstThumbURLForMedia, makeMediaFileURL } from '@/core/medias/media-urls.ts'

/** A picture below a map, and the size in which the positions on it are counted. */
export interface Picture {
  image: HTMLImageElement | HTMLCanvasElement
  width: number
  height: number
}

/** Fails when the browser can draw neither the picture nor its thumbnail. */
export async function loadPicture(media: FileRecord): Promise<Picture> {
  const image = await load(makeMediaFileURL(media)).catch((error) => {
    const thumb = getFirstThumbURLForMedia({ file: media, resolution: 1600 })
    if (!thumb) throw error
    return load(thumb)
  })
  // Browsers and the server disagree about the size of drawings that have none; positions keep to the server's.
  const width = media.$infos?.width || image.naturalWidth || 1000
  const height = media.$infos?.height || image.naturalHeight || 1000
  const is_drawing = media.$media_filename?.toLowerCase().endsWith('.svg')
  return { image: is_drawing ? painted(image, width, height) : image, width, height }
}

/** Through an element, since pages opened from a disk may fetch nothing. */
async function load(src: string) {
  const image = new Image()
  image.src = src
  await image.decode()
  return image
}

function painted(image: HTMLImageElement, width: number, height: number) {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width, height })
  canvas.getContext('2d')!.drawImage(image, 0, 0, width, height)
  return canvas
}
