import { shallowReactive } from 'vue'
import first, { type Drawings } from 'virtual:icon-drawings/first'
import type { IconName } from '@/core/icon-names.ts'
import { awaited } from '@/core/page/publication-ready.ts'

const known = shallowReactive<Drawings>({ ...first })
let coming: Promise<void> | undefined

/** The drawings of the first screens are there at once, the others soon after somebody needs one. */
export function drawingOf(icon: IconName) {
  if (!known[icon]) loadOtherIcons()
  return known[icon]
}

export function loadOtherIcons() {
  coming ??= awaited(import('virtual:icon-drawings/others')).then(
    ({ default: others }) => void Object.assign(known, others),
    () => (coming = undefined),
  )
}
