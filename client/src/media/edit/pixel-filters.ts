export interface Adjustments {
  /** In percent. */
  saturation: number
  brightness: number
  contrast: number
  /** In pixels. */
  blur: number
}

/**
 * Draws an image through the filters of the browser. Some tablets have none for canvases: there the same is worked
 * out by hand. With `is_opaque`, nothing of the result is left transparent.
 */
export function drawAdjusted(
  canvas: HTMLCanvasElement,
  image: HTMLImageElement,
  adjustments: Adjustments,
  { is_opaque = false, has_filters = 'filter' in CanvasRenderingContext2D.prototype } = {},
) {
  const { naturalWidth: width, naturalHeight: height } = image
  Object.assign(canvas, { width, height })
  const context = canvas.getContext('2d', { willReadFrequently: !has_filters })!
  const { saturation, brightness, contrast, blur } = adjustments

  if (has_filters) {
    const colours = `saturate(${saturation}%) brightness(${brightness}%) contrast(${contrast}%)`
    context.filter = `${colours} blur(${blur}px)`
    context.drawImage(image, 0, 0)
    // A blur fades towards the borders: the sharp image shows through there.
    context.globalCompositeOperation = 'destination-over'
    context.filter = colours
    if (is_opaque && blur) context.drawImage(image, 0, 0)
    context.filter = 'none'
  } else {
    context.drawImage(image, 0, 0)
    const picture = context.getImageData(0, 0, width, height)
    changeColours(picture.data, adjustments)
    if (blur) for (const radius of boxesFor(blur)) blurOnce(picture, radius)
    context.putImageData(picture, 0, 0)
    context.globalCompositeOperation = 'destination-over'
  }

  if (is_opaque) {
    context.fillStyle = 'white'
    context.fillRect(0, 0, width, height)
  }
}

/** A small copy of an image in which no detail is left, also at its borders. The radius is in pixels of the copy. */
export function blurredCopy(
  image: HTMLImageElement,
  { width, height }: { width: number; height: number },
  radius: number,
  { has_filters = 'filter' in CanvasRenderingContext2D.prototype } = {},
) {
  // Beyond the border a filter sees nothing, and would fade: there the picture goes on, enlarged a little.
  const border = has_filters ? radius * 3 : 0
  const [source, copy] = [makeCanvas(width + 2 * border, height + 2 * border), makeCanvas(width, height)]
  const context = source.getContext('2d', { willReadFrequently: !has_filters })!
  if (border) context.drawImage(image, 0, 0, source.width, source.height)
  context.drawImage(image, border, border, width, height)
  if (!has_filters) {
    const picture = context.getImageData(0, 0, width, height)
    for (const box of boxesFor(radius)) blurOnce(picture, box)
    context.putImageData(picture, 0, 0)
  }
  const copied = copy.getContext('2d')!
  if (has_filters) copied.filter = `blur(${radius}px)`
  copied.drawImage(source, -border, -border)
  return copy
}

export const makeCanvas = (width: number, height: number) =>
  Object.assign(document.createElement('canvas'), { width, height })

function changeColours(data: Uint8ClampedArray, { saturation, brightness, contrast }: Adjustments) {
  const [saturate, light, steep] = [saturation / 100, brightness / 100, contrast / 100]
  for (let i = 0; i < data.length; i += 4) {
    const grey = 0.213 * data[i]! + 0.715 * data[i + 1]! + 0.072 * data[i + 2]!
    for (let channel = i; channel < i + 3; channel++) {
      const lit = Math.min(255, Math.max(0, grey + (data[channel]! - grey) * saturate)) * light
      data[channel] = (Math.min(255, lit) - 127.5) * steep + 127.5
    }
  }
}

/** Three boxes one after the other come close to a bell curve. */
function boxesFor(deviation: number) {
  const width = Math.sqrt(4 * deviation ** 2 + 1)
  const radius = Math.max(1, Math.round((width - 1) / 2))
  return [radius, radius, radius]
}

function blurOnce({ data, width, height }: ImageData, radius: number) {
  const line = new Float32Array(Math.max(width, height))
  const along = (start: number, step: number, length: number) => {
    const at = (n: number) => data[start + Math.min(length - 1, Math.max(0, n)) * step]!
    let sum = 0
    for (let n = -radius; n <= radius; n++) sum += at(n)
    for (let n = 0; n < length; n++) {
      line[n] = sum / (2 * radius + 1)
      sum += at(n + radius + 1) - at(n - radius)
    }
    for (let n = 0; n < length; n++) data[start + n * step] = line[n]!
  }
  for (let channel = 0; channel < 4; channel++) {
    for (let y = 0; y < height; y++) along(y * width * 4 + channel, 4, width)
    for (let x = 0; x < width; x++) along(x * 4 + channel, width * 4, height)
  }
}
