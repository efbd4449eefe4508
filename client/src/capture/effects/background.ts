/** An image cut to the size of the film behind which it stands. */
export async function fitBackground(image: Blob, { width, height }: { width: number; height: number }) {
  const picture = await createImageBitmap(image)
  const scale = Math.max(width / picture.width, height / picture.height)
  const [w, h] = [picture.width * scale, picture.height * scale]
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  canvas.getContext('2d')!.drawImage(picture, (width - w) / 2, (height - h) / 2, w, h)
  picture.close()
  return canvas
}
