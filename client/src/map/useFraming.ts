import { easeOut } from 'ol/easing.js'
import { createEmpty, extend, type Extent } from 'ol/extent.js'
import type OlMap from 'ol/Map.js'
import { ref } from 'vue'
import { roundToDec } from '@/core/values/lists.ts'

const PADDING = 50
const GLIDE_MS = 1400
/** A single place is shown with the streets around it. */
const nearest_zoom = 15

/** Moves a map. It frames what it holds until a person has moved it: then it is theirs. */
export function useFraming({
  map,
  whole,
  contents,
  start_zoom,
  covered,
}: {
  map: OlMap
  /** The whole picture; nothing on the earth. */
  whole: () => Extent | undefined
  contents: () => (Extent | undefined)[]
  start_zoom: () => number | undefined
  /** Pixels at the edges that lie under buttons and panels. */
  covered: () => { top: number; right: number; left: number }
}) {
  const zoom = ref(0)
  let is_moved = false

  /** Around what is shown: top, right, bottom and left. */
  function padding() {
    const [width = 0, height = 0] = map.getSize() ?? []
    const least = Math.min(PADDING, width / 6, height / 6)
    const { top, right, left } = covered()
    const room = (covered: number, most: number) => Math.max(least, Math.min(covered, most))
    return [room(top, height / 3), room(right, width / 5), least, room(left, width / 2)]
  }

  function frame() {
    const size = map.getSize()
    if (!size?.[0] || !size[1]) return
    const view = map.getView()
    const extent = whole() ?? union(contents())
    if (extent) view.fit(extent, whole() ? {} : { padding: padding(), maxZoom: nearest_zoom })
    if (extent && start_zoom()) view.setZoom(start_zoom()!)
    noteZoom()
  }

  function noteZoom() {
    zoom.value = roundToDec(map.getView().getZoom() ?? 0)
  }
  map.on('moveend', noteZoom)
  map.on('change:size', () => !is_moved && frame())
  const noteMove = () => (is_moved = true)
  map.on('pointerdrag', noteMove)
  for (const name of ['wheel', 'dblclick', 'keydown'])
    map.getViewport()!.addEventListener(name, noteMove, { passive: true })

  /** Glides to a place. Where the map is too low for a popup above its middle, the place comes lower. */
  function glideTo(center: number[], { to_zoom, lower = 0 }: { to_zoom?: number; lower?: number } = {}) {
    noteMove()
    const view = map.getView()
    const wanted_zoom = to_zoom ?? view.getZoom() ?? 0
    const resolution = view.getResolutionForZoom(wanted_zoom)
    view.cancelAnimations()
    const duration = matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : GLIDE_MS
    view.animate({
      center: [center[0]!, center[1]! + lower * resolution],
      zoom: wanted_zoom,
      duration,
      easing: easeOut,
    })
  }

  function zoomBy(steps: number) {
    noteMove()
    const view = map.getView()
    view.cancelAnimations()
    view.animate({ zoom: (view.getZoom() ?? 0) + steps, duration: 150 })
  }

  function showExtent(extent: Extent) {
    noteMove()
    map.getView().fit(extent, { padding: padding() })
    noteZoom()
  }

  /** After a change of ground: nothing of the former place may stay. */
  function startAnew() {
    is_moved = false
    frame()
  }

  return { zoom, frame, startAnew, glideTo, zoomBy, showExtent }
}

export type Framing = ReturnType<typeof useFraming>

function union(extents: (Extent | undefined)[]) {
  const found = extents.filter((extent) => extent !== undefined)
  return found.length ? found.reduce(extend, createEmpty()) : undefined
}
