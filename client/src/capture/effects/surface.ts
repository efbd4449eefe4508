/*
 * Keeps one WebGL canvas on which a shader redraws a film, one picture at each call. Making it
 * sets up what stays the same: the program, a rectangle over the whole canvas, and a texture unit
 * each for film and background. A draw then loads the video's present picture, sets the uniforms
 * from the effects and paints. The background stays as last loaded, so an image has to be set
 * before it can stand in for the key colour. Where WebGL is missing or the program doesn't link,
 * callers get undefined.
 */
import type { Colour } from '@/core/values/colours.ts'
import { areActive, filter_names, filters, getChromaKeyTuning, type Effects } from './effects.ts'
import { fragment_shader, OFF, vertex_shader } from './shader.ts'

const VIDEO = 0
const BACKGROUND = 1

/** Draws films with effects on the graphics processor; nothing where there is none. */
export function createSurface() {
  const canvas = document.createElement('canvas')
  // The shader doesn't multiply its colours by their alpha, which can fall below 1 where a
  // replacement image is transparent.
  const gl = canvas.getContext('webgl', { premultipliedAlpha: false })
  const program = gl && link(gl)
  if (!gl || !program) return undefined

  // Two triangles cover it all.
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
  // Top left, bottom left, bottom right, top right: a fan takes the first corner into both
  // triangles, so this order matters.
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, 1, -1, -1, 1, -1, 1, 1]), gl.STATIC_DRAW)
  const corners = gl.getAttribLocation(program, 'c')
  gl.enableVertexAttribArray(corners)
  gl.vertexAttribPointer(corners, 2, gl.FLOAT, false, 0, 0)
  for (const unit of [VIDEO, BACKGROUND]) addTexture(gl, unit)

  // Each name is looked up once, not at each picture. A null is kept too, and WebGL ignores values
  // set at a null place.
  const places = new Map<string, WebGLUniformLocation | null>()
  function placeOf(name: string) {
    if (!places.has(name)) places.set(name, gl!.getUniformLocation(program!, name))
    return places.get(name)!
  }
  const setNumber = (name: string, value: number) => gl.uniform1f(placeOf(name), value)
  // Whole numbers and samplers need `uniform1i`; WebGL refuses `uniform1f` for them and leaves the
  // old value. Booleans become 0 or 1.
  const setChoice = (name: string, value: number | boolean) => gl.uniform1i(placeOf(name), Number(value))
  const setColour = (name: string, { r, g, b }: Colour) =>
    gl.uniform3f(placeOf(name), r / 255, g / 255, b / 255)

  function load(unit: number, image: TexImageSource) {
    // `texImage2D` fills the texture bound to the active unit, so without this a film could
    // overwrite the background.
    gl!.activeTexture(gl!.TEXTURE0 + unit)
    gl!.texImage2D(gl!.TEXTURE_2D, 0, gl!.RGBA, gl!.RGBA, gl!.UNSIGNED_BYTE, image)
  }

  return {
    canvas,
    isLost: () => gl.isContextLost(),
    setBackground: (image: TexImageSource) => load(BACKGROUND, image),

    draw(video: HTMLVideoElement, effects: Effects) {
      const { videoWidth: width, videoHeight: height } = video
      // Setting a canvas's size clears it and makes its buffer anew, even when the size is the
      // same, so it is set only on a change.
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
      gl.viewport(0, 0, width, height)
      load(VIDEO, video)

      const is_on = areActive(effects)
      const { similarity, smoothness, spill, luma_weight } = getChromaKeyTuning(effects)
      const key_mode = effects.replacement_mode === 'image' ? 1 : 0
      setChoice('videoTex', VIDEO)
      setChoice('replacementImage', BACKGROUND)
      setNumber('texWidth', width)
      setNumber('texHeight', height)
      setNumber('zoom', is_on ? effects.zoom : 1)
      setChoice('flipHorizontally', effects.flip_horizontally)
      setChoice('flipVertically', effects.flip_vertically)
      // 1 reads the replacement image, 0 takes the plain colour, and OFF skips the key step.
      setChoice('chromaKeyMode', effects.chroma_key ? key_mode : OFF)
      setColour('keyColor', effects.key_color)
      setColour('replacementColor', effects.replacement_color)
      setNumber('similarity', similarity)
      setNumber('smoothness', smoothness)
      setNumber('spill', spill)
      setNumber('lumaWeight', luma_weight)
      for (const name of filter_names) {
        const value = effects.filters[name]
        // A filter at its normal value is skipped, not computed. For `dotscreen` this is needed:
        // its normal 0 would be a divisor in the shader.
        setNumber(name, value === filters[name].normal ? OFF : value)
      }
      gl.drawArrays(gl.TRIANGLE_FAN, 0, 4)
    },

    /** Browsers give a page only a few of these. */
    release: () => gl.getExtension('WEBGL_lose_context')?.loseContext(),
  }
}

export type Surface = NonNullable<ReturnType<typeof createSurface>>

/**
 * Compiles both shaders and makes the program current, which has to happen before uniforms can be
 * set.
 */
function link(gl: WebGLRenderingContext) {
  const program = gl.createProgram()
  for (const [type, source] of [
    [gl.VERTEX_SHADER, vertex_shader],
    [gl.FRAGMENT_SHADER, fragment_shader],
  ] as const) {
    const shader = gl.createShader(type)!
    gl.shaderSource(shader, source)
    gl.compileShader(shader)
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) console.error(gl.getShaderInfoLog(shader))
    gl.attachShader(program, shader)
  }
  gl.linkProgram(program)
  // A shader that failed to compile makes linking fail as well, so this one check catches both;
  // the log above tells which it was.
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) return undefined
  gl.useProgram(program)
  return program
}

/** Holds a black point until it is given an image. */
function addTexture(gl: WebGLRenderingContext, unit: number) {
  // The texture stays bound to its unit, so later loads need only choose the unit.
  gl.activeTexture(gl.TEXTURE0 + unit)
  gl.bindTexture(gl.TEXTURE_2D, gl.createTexture())
  // WebGL 1 reads a texture whose sides aren't powers of two, such as a film 426 wide, as black
  // unless it is clamped and filtered without mipmaps. The defaults are repeating and mipmaps, so
  // both have to be changed.
  for (const axis of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T])
    gl.texParameteri(gl.TEXTURE_2D, axis, gl.CLAMP_TO_EDGE)
  for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER])
    gl.texParameteri(gl.TEXTURE_2D, filter, gl.LINEAR)
  const black = new Uint8Array([0, 0, 0, 255])
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, 1, 1, 0, gl.RGBA, gl.UNSIGNED_BYTE, black)
}
