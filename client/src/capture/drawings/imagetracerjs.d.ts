/**
 * Tells TypeScript about the one imagetracerjs call that the worker makes; every option may be
 * left out.
 */
declare module 'imagetracerjs' {
  interface Options {
    colorsampling?: 0 | 1 | 2
    numberofcolors?: number
    colorquantcycles?: number
    scale?: number
    strokewidth?: number
    blurradius?: number
    blurdelta?: number
    viewbox?: boolean
  }
  const tracer: { imagedataToSVG(picture: ImageData, options: Options): string }
  export default tracer
}
