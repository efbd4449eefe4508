import { onScopeDispose, watch, type Ref } from 'vue'
import { fitBackground } from './background.ts'
import { areActive, type Effects } from './effects.ts'
import { createSurface, type Surface } from './surface.ts'

/** Draws a film with its effects into a canvas, for as long as somebody looks at it or records it. */
export function useEffects({
  video,
  canvas,
  effects,
  is_recorded,
}: {
  video: Ref<HTMLVideoElement | null>
  canvas: Ref<HTMLCanvasElement | null>
  effects: () => Effects
  is_recorded: () => boolean
}) {
  /** One for the whole life of the view: a page has only a few. */
  let surface: Surface | undefined
  let frame = 0

  async function loadBackground() {
    const { replacement_image } = effects()
    const { videoWidth: width = 0, videoHeight: height = 0 } = video.value ?? {}
    if (!width || !surface) return
    const nothing = Object.assign(document.createElement('canvas'), { width: 1, height: 1 })
    nothing.getContext('2d')!.fillRect(0, 0, 1, 1)
    // One that can't be read leaves the one before.
    const image = replacement_image ? fitBackground(replacement_image, { width, height }) : nothing
    await Promise.resolve(image).then(
      (image) => surface?.setBackground(image),
      () => {},
    )
  }

  function findSurface() {
    if (surface && !surface.isLost()) return surface
    surface = createSurface()
    if (surface) loadBackground()
    else effects().is_supported = false
    return surface
  }

  function draw() {
    const drawn = findSurface()
    if (!drawn || !video.value?.videoWidth || !canvas.value) return
    drawn.draw(video.value, effects())
    const { width, height } = drawn.canvas
    if (canvas.value.width !== width || canvas.value.height !== height)
      Object.assign(canvas.value, { width, height })
    canvas.value.getContext('2d')!.drawImage(drawn.canvas, 0, 0)
  }

  function drawOn() {
    draw()
    if (surface) frame = requestAnimationFrame(drawOn)
  }

  watch(
    () => areActive(effects()) || is_recorded(),
    (is_needed) => {
      cancelAnimationFrame(frame)
      if (is_needed) drawOn()
    },
    { flush: 'post', immediate: true },
  )
  watch(() => effects().replacement_image, loadBackground)
  onScopeDispose(() => {
    cancelAnimationFrame(frame)
    surface?.release()
  })

  return { draw }
}
