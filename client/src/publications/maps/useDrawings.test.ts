import { expect, test, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import type { Drawing, SectionRecord } from '#common/publications.ts'
import { api } from '@/core/api.ts'
import { settle } from '@/kit/test-page.ts'
import { addDrawing } from '@/map/shapes/drawings.ts'
import { useDrawings } from './useDrawings.ts'

const line = (id: string): Drawing => ({ id, type: 'LineString', coords: [] })

test('a drawing that can’t be stored stays, and goes along with the next one', async () => {
  const view = shallowRef<SectionRecord>({ $path: 'map/view', map_geom_features: [line('old')] })
  const { drawings, has_failed, change } = effectScope().run(() => useDrawings(() => view.value))!
  const ids = () => drawings.value.map(({ id }) => id)
  const updateMeta = vi.spyOn(api, 'updateMeta').mockRejectedValueOnce({ code: 'ERR_NETWORK' })

  change(addDrawing(line('mine')))
  await settle()
  expect([ids(), has_failed.value]).toEqual([['old', 'mine'], true])

  // Somebody else draws meanwhile.
  view.value = { ...view.value, map_geom_features: [line('old'), line('theirs')] }
  await settle()
  updateMeta.mockResolvedValue({ status: 'ok', changed_data: {} })
  change(addDrawing(line('next')))
  await settle()
  expect([ids(), has_failed.value]).toEqual([['old', 'theirs', 'mine', 'next'], false])
  expect(updateMeta.mock.lastCall?.[0].new_meta.map_geom_features).toHaveLength(4)
})
