import Feature from 'ol/Feature.js'
import type { Geometry } from 'ol/geom.js'
import VectorLayer from 'ol/layer/Vector.js'
import VectorSource from 'ol/source/Vector.js'
import { withOwnIds } from '#common/list-changes.ts'
import type { Drawing } from '#common/publications.ts'
import type { Space } from '../ground/space.ts'
import { spaceNameOf } from './drawings.ts'
import { toGeometry } from './geometry.ts'
import { createShapeStyles } from './shape-styles.ts'

/** The drawings on a map. What arrives changes them one by one, and leaves alone what somebody is moving. */
export function createShapeLayer() {
  const source = new VectorSource<Feature<Geometry>>({ wrapX: false })
  const layer = new VectorLayer({ source })
  /** Every drawing as it was loaded last, and how it was made to look. */
  const shown = new Map<string, { given: Drawing; drawing: Drawing; text: string; look?: string }>()
  let space_now: Space | undefined

  const featureOf = (id: string) => source.getFeatureById(id) as Feature<Geometry> | null

  function load(drawings: readonly Drawing[], space: Space, isHeld: (id: string) => boolean) {
    if (space !== space_now) clear()
    space_now = space
    const here = withOwnIds(drawings).filter((drawing) => spaceNameOf(drawing, space.name) === space.name)
    for (const [place, drawing] of here.entries()) show(drawing, place + 1, space, isHeld)
    const ids = new Set(here.map(({ id }) => id))
    for (const id of shown.keys()) if (!ids.has(id)) hide(id)
  }

  function show(given: Drawing, place: number, space: Space, isHeld: (id: string) => boolean) {
    const id = given.id!
    const last = shown.get(id)
    const { z_index = place } = given
    // most are the same ones: what arrives replaces only what it changes
    if (last?.given === given && last.drawing.z_index === z_index) return
    const drawing = { ...given, z_index }
    const text = JSON.stringify(drawing)
    if (last?.text === text) return void (last.given = given)
    const geometry = toGeometry(drawing, space)
    if (!geometry) return console.warn('A drawing that can’t be shown stays as it is stored:', drawing)
    const known = featureOf(id)
    if (known && !isHeld(id)) known.setGeometry(geometry)
    if (!known) {
      const feature = new Feature(geometry)
      feature.setId(id)
      source.addFeature(feature)
    }
    shown.set(id, { given, drawing, text })
  }

  function hide(id: string) {
    shown.delete(id)
    const feature = featureOf(id)
    if (feature) source.removeFeature(feature)
  }

  function clear() {
    source.clear(true)
    shown.clear()
  }

  /** Those that are selected stand out; those without a colour take the one given. */
  function restyle({ color, selected }: { color?: string; selected: readonly string[] }) {
    for (const [id, entry] of shown) {
      const is_selected = selected.includes(id)
      const look = `${is_selected} ${color}`
      // each new style has the map draw anew, and a class brings several drawings a second
      if (entry.look === look) continue
      entry.look = look
      featureOf(id)!.setStyle(createShapeStyles(entry.drawing, { color, is_selected }))
    }
  }

  return {
    layer,
    source,
    load,
    restyle,
    featureOf,
    ids: () => [...shown.keys()],
    extent: () => (shown.size ? source.getExtent()! : undefined),
  }
}

export type ShapeLayer = ReturnType<typeof createShapeLayer>
