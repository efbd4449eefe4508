import Collection from 'ol/Collection.js'
import { getCenter, intersects } from 'ol/extent.js'
import type Feature from 'ol/Feature.js'
import type { Geometry } from 'ol/geom.js'
import Circle from 'ol/geom/Circle.js'
import Draw from 'ol/interaction/Draw.js'
import Interaction from 'ol/interaction/Interaction.js'
import Snap from 'ol/interaction/Snap.js'
import Translate from 'ol/interaction/Translate.js'
import type OlMap from 'ol/Map.js'
import type MapBrowserEvent from 'ol/MapBrowserEvent.js'
import { computed, ref, shallowRef, watch } from 'vue'
import type { Drawing } from '#common/publications.ts'
import { t } from '@/core/i18n/index.ts'
import { countInHand } from '@/core/page/in-hand.ts'
import type { Space } from '../ground/space.ts'
import type { ShapeLayer } from './createShapeLayer.ts'
import { freeId, type DrawingChange } from './drawings.ts'
import { fromGeometry } from './geometry.ts'
import { formatDistance, radiusOf } from './measures.ts'
import { createShapeStyles } from './shape-styles.ts'
import { tools, type Tool } from './tools.ts'

interface Options {
  map: OlMap
  shapes: ShapeLayer
  space: () => Space
  drawings: () => readonly Drawing[]
  /** Of drawings that have none of their own. */
  color: () => string | undefined
  /** Stores what one act changes. */
  change: (changes: readonly DrawingChange[]) => void
}

/** The tools that draw on a map, and the one that selects what was drawn. */
export function useDrawing({ map, shapes, space, drawings, color, change }: Options) {
  const tool = ref<Tool>()
  /** What was selected, or drawn last with the tool that is still in hand. */
  const held_ids = shallowRef<readonly string[]>([])
  const has_begun = ref(false)
  countInHand(() => has_begun.value)
  const can_be_finished = computed(
    () => has_begun.value && (tool.value === 'LineString' || tool.value === 'Polygon'),
  )
  /** What to do next. */
  const tip = computed(() => {
    const key = tools.find(({ key }) => key === tool.value)?.tips?.[has_begun.value ? 1 : 0]
    return key && t(key)
  })
  const selected = computed(() =>
    drawings().filter(({ id }) => tool.value === 'Select' && held_ids.value.includes(id!)),
  )

  let interactions: Interaction[] = []
  let draw: Draw | undefined
  let is_moving = false
  let picked_at = 0
  let radius_tip = ''
  const moved = new Collection<Feature<Geometry>>()

  /** Puts down the tool in hand, and takes another one unless it is the same. */
  function pick(wanted?: Tool) {
    const next = wanted === tool.value ? undefined : wanted
    draw?.abortDrawing()
    for (const interaction of interactions) map.removeInteraction(interaction)
    interactions = []
    draw = undefined
    has_begun.value = false
    held_ids.value = []
    tool.value = next
    picked_at = performance.now()
    if (next === 'Select') interactions = [createMove(), createArrowGuard()]
    else if (next) interactions = [createDraw(next), new Snap({ source: shapes.source })]
    for (const interaction of interactions) map.addInteraction(interaction)
  }

  function createDraw(kind: Exclude<Tool, 'Select'>) {
    const freehand = kind === 'FreehandLineString'
    const interaction = new Draw({
      type: freehand ? 'LineString' : kind,
      freehand,
      style(feature) {
        const text = has_begun.value && kind === 'Circle' ? radius_tip : tip.value
        return createShapeStyles({}, { color: color(), tip: isPointer(feature) ? text : undefined })
      },
    })
    interaction.on('drawstart', ({ feature }) => {
      has_begun.value = true
      radius_tip = ''
      const geometry = feature.getGeometry()
      if (geometry instanceof Circle && space().name === 'gps')
        geometry.on('change', () => (radius_tip = formatDistance(radiusOf(geometry))))
    })
    interaction.on('drawabort', () => (has_begun.value = false))
    interaction.on('drawend', ({ feature }) => {
      has_begun.value = false
      const geometry = feature.getGeometry()!
      // What nobody can see needn't be stored, and a line drawn by hand has hundreds of points.
      add(freehand ? geometry.simplify(map.getView().getResolution()!) : geometry)
    })
    draw = interaction
    return interaction
  }

  function add(geometry: Geometry) {
    // Somebody tapped one spot only: there is nothing to see.
    const [left, bottom, right, top] = geometry.getExtent()
    if (left === right && bottom === top) return
    const { type, ...shape } = fromGeometry(geometry, space())
    const id = freeId(type, drawings())
    const z_index = Math.max(0, ...drawings().map((drawing) => drawing.z_index ?? 0)) + 1
    held_ids.value = [id]
    change([[id, { type, ...shape, id, z_index, coordinate_space: space().name }]])
  }

  function createMove() {
    const interaction = new Translate({ features: moved, hitTolerance: 6 })
    interaction.on('translatestart', () => (is_moving = true))
    interaction.on('translateend', () => {
      is_moving = false
      storeMoved()
    })
    return interaction
  }

  function storeMoved() {
    const shapeOf = (feature: Feature<Geometry>) => fromGeometry(feature.getGeometry()!, space())
    change(moved.getArray().map((feature) => [String(feature.getId()), shapeOf(feature)]))
  }

  /** While a drawing is selected, the arrows move it and not the map. */
  const createArrowGuard = () =>
    new Interaction({
      handleEvent: ({ originalEvent }) =>
        !(
          held_ids.value.length &&
          originalEvent instanceof KeyboardEvent &&
          originalEvent.key.startsWith('Arrow')
        ),
    })

  /** Moves what is selected, by pixels of the screen to the right and up. */
  function moveBy(right: number, up: number) {
    if (tool.value !== 'Select' || !moved.getLength()) return false
    const resolution = map.getView().getResolution()!
    for (const feature of moved.getArray())
      feature.getGeometry()!.translate(right * resolution, up * resolution)
    storeMoved()
    return true
  }

  /** Selects every drawing under the pointer, for there is no other way to one that lies below. */
  function select({ pixel, originalEvent }: MapBrowserEvent) {
    // The map waits whether a second tap follows. This one may have been the last of a drawing.
    if (originalEvent.timeStamp < picked_at) return
    const is_finger = (originalEvent as PointerEvent).pointerType === 'touch'
    const found = map.getFeaturesAtPixel(pixel, {
      layerFilter: (layer) => layer === shapes.layer,
      hitTolerance: is_finger ? 12 : 4,
    })
    held_ids.value = found.map((feature) => String((feature as Feature).getId()))
  }

  /** Selects the next drawing, or the one before, for whoever can't point at it. */
  function selectBeside(by: 1 | -1) {
    const ids = shapes.ids()
    const place = held_ids.value.length ? ids.indexOf(held_ids.value[0]!) : Math.min(0, -by)
    const id = ids.at((place + by) % ids.length)
    if (!id) return
    held_ids.value = [id]
    const view = map.getView()
    const extent = shapes.featureOf(id)!.getGeometry()!.getExtent()
    if (!intersects(view.calculateExtent(), extent)) view.setCenter(getCenter(extent))
  }

  const restyle = () =>
    shapes.restyle({ color: color(), selected: tool.value === 'Select' ? held_ids.value : [] })
  watch([held_ids, color], () => {
    moved.clear()
    if (tool.value === 'Select') moved.extend(held_ids.value.flatMap((id) => shapes.featureOf(id) ?? []))
    restyle()
  })

  /** Shows the drawings as they are now; a shape that is being moved stays under the pointer. */
  function load() {
    shapes.load(drawings(), space(), (id) => is_moving && held_ids.value.includes(id))
    const here = held_ids.value.filter((id) => shapes.featureOf(id))
    if (here.length < held_ids.value.length) held_ids.value = here
    restyle()
  }

  function paint(fields: Partial<Drawing>) {
    const { stroke_color, stroke_width, ...fill } = fields
    const for_lines = Object.fromEntries(
      Object.entries({ stroke_color, stroke_width }).filter(([, value]) => value !== undefined),
    )
    change(
      selected.value.map(({ id, type }) => [
        id!,
        type === 'LineString' ? for_lines : { ...for_lines, ...fill },
      ]),
    )
  }

  function remove() {
    const ids = held_ids.value
    held_ids.value = []
    if (ids.length) change(ids.map((id) => [id, null]))
  }

  return {
    tool,
    selected,
    can_be_finished,
    tip,
    pick,
    select,
    selectBeside,
    moveBy,
    load,
    paint,
    remove,
    finish: () => draw?.finishDrawing(),
    abort: () => draw?.abortDrawing(),
  }
}

/** The point that follows the pointer, among the features of a sketch. */
const isPointer = (feature: { getGeometry: () => unknown }) =>
  (feature.getGeometry() as Geometry | undefined)?.getType() === 'Point'

export type DrawingTools = ReturnType<typeof useDrawing>
