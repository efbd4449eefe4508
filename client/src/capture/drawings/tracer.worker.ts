import tracer from 'imagetracerjs'

/** Turns a picture into coloured shapes, beside the page: it takes a tenth of a second and more. */
export interface Order {
  picture: ImageData
  number_of_colors: number
}

addEventListener('message', ({ data: { picture, number_of_colors } }: MessageEvent<Order>) => {
  const svg = tracer.imagedataToSVG(picture, {
    colorsampling: 0,
    numberofcolors: number_of_colors,
    colorquantcycles: 1,
    scale: 1,
    strokewidth: 1,
    blurradius: 5,
    blurdelta: 64,
    viewbox: true,
  })
  postMessage(svg)
})
