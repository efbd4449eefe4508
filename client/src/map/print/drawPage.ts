import type Layer from 'ol/layer/Layer.js'
import type BaseLayer from 'ol/layer/Base.js'
import OlMap from 'ol/Map.js'
import { unByKey } from 'ol/Observable.js'
import { withoutTags } from '@/core/values/strings.ts'
import type { Ground } from '../ground/ground.ts'
import type { Layout } from './formats.ts'

/** All the time that the ground has to come, and the share of what the screen has already. */
const PATIENCE_MS = 20_000
const PATIENCE_FOR_KNOWN_MS = 5000

interface Options {
  /** The map on the screen; nothing happens to it. */
  map: OlMap
  ground: Ground
  /** What is printed above the ground. */
  layers: readonly Layer[]
  opacity: number
  is_grey: boolean
  layout: Layout
  signal: AbortSignal
}

/**
 * Draws what the screen shows on a page, the ground as finely as the paper takes it. What hasn't come after a while is
 * left out; the answer says whether all is there.
 */
export async function drawPage(options: Options) {
  const { ground, opacity, is_grey, layout } = options
  const { page, scale, map } = layout
  const canvas = document.createElement('canvas')
  Object.assign(canvas, page)
  const context = canvas.getContext('2d')
  context?.fillRect(0, 0, 1, 1)
  if (!context || context.getImageData(0, 0, 1, 1).data[3] !== 255)
    throw new Error('The browser can’t hold so large a picture')
  context.fillStyle = 'white'
  context.fillRect(0, 0, page.width, page.height)

  const layers = () => {
    const layer = ground.createLayer?.()
    layer?.setOpacity(opacity)
    return layer ? [layer] : []
  }
  // The ground as the screen has it is here at once, and stays wherever the finer one doesn't come in time.
  if (opacity === 1)
    await draw({ ...options, layers: layers(), pixelRatio: scale, patience: PATIENCE_FOR_KNOWN_MS }, put)
  // Finer ground takes a larger map; signs and words on it are the same map, only sharper.
  const is_complete = await draw(
    { ...options, layers: layers(), enlarge: scale, patience: PATIENCE_MS - PATIENCE_FOR_KNOWN_MS },
    put,
  )
  await draw({ ...options, pixelRatio: scale }, put)

  if (is_grey) {
    context.globalCompositeOperation = 'saturation'
    context.fillStyle = 'grey'
    context.fillRect(0, 0, page.width, page.height)
  }
  writeCredits()
  return { canvas, is_complete }

  function put(drawn: HTMLCanvasElement) {
    if (drawn.width) context!.drawImage(drawn, map.x, map.y, map.width, map.height)
  }

  /** The services that give the tiles ask for it. */
  function writeCredits() {
    const screen = options.map
    const credits = screen.getAllLayers().flatMap((layer) => layer.getAttributions(screen.getView()))
    const text = withoutTags(credits.join(' '))
    if (!text) return
    const [padding, line] = [4 * scale, 16 * scale]
    context!.font = `${10 * scale}px Fira Sans, sans-serif`
    const width = Math.min(context!.measureText(text).width, map.width - 2 * padding)
    const [right, bottom] = [map.x + map.width, map.y + map.height]
    context!.fillStyle = 'rgb(255 255 255 / 0.8)'
    context!.fillRect(right - width - 2 * padding, bottom - line, width + 2 * padding, line)
    context!.fillStyle = 'black'
    context!.textBaseline = 'middle'
    context!.fillText(text, right - width - padding, bottom - line / 2, width)
  }
}

/** Draws layers on a map that nobody sees, and hands over its pictures. */
async function draw(
  {
    map,
    ground,
    layers,
    signal,
    enlarge = 1,
    pixelRatio = 1,
    patience = PATIENCE_MS,
  }: Pick<Options, 'map' | 'ground' | 'signal'> & {
    layers: readonly BaseLayer[]
    enlarge?: number
    pixelRatio?: number
    patience?: number
  },
  put: (canvas: HTMLCanvasElement) => void,
) {
  if (!layers.length) return true
  const [width, height] = map.getSize()!
  const target = document.createElement('div')
  target.style.cssText = `position: fixed; left: -100000px; width: ${width! * enlarge}px; height: ${height! * enlarge}px`
  document.body.append(target)
  const view = map.getView()
  const hidden = new OlMap({
    target,
    controls: [],
    interactions: [],
    layers: [...layers],
    pixelRatio,
    maxTilesLoading: 32,
    view: ground.createView({
      center: view.getCenter(),
      resolution: view.getResolution()! / enlarge,
      zoom: undefined,
      minZoom: undefined,
      maxZoom: undefined,
      extent: undefined,
      multiWorld: true,
    }),
  })
  let is_complete = true
  const missing = ground.source?.on('tileloaderror', () => (is_complete = false))
  try {
    await new Promise<void>((resolve, reject) => {
      hidden.once('rendercomplete', () => resolve())
      signal.addEventListener('abort', () => reject(signal.reason))
      setTimeout(() => {
        is_complete = false
        resolve()
      }, patience)
    })
    hidden.getViewport()!.querySelectorAll('canvas').forEach(put)
    return is_complete
  } finally {
    if (missing) unByKey(missing)
    hidden.setLayers([])
    hidden.dispose()
    target.remove()
  }
}
