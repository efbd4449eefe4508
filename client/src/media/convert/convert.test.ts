import { expect, test } from 'vitest'
import { show } from '@/kit/test-page.ts'
import CustomResolutionInput from './CustomResolutionInput.vue'

test.each([
  [{ ratio: 0.5625, is_video: true }, 'width', '1000', [1000, 564]],
  [{ ratio: 0.5625 }, 'width', '1000', [1000, 563]],
  [{ ratio: 0.5625 }, 'height', '563,4', [1001, 563]],
  [{ ratio: NaN }, 'width', '1000', [1000, undefined]],
  [{}, 'height', '', [undefined, 0]],
])('with %j, a %s of "%s" gives %j', async (props, side, typed, sides) => {
  const view = await show(CustomResolutionInput, props)
  await view.find(`[name=custom_${side}]`).setValue(typed)
  const said = (name: string) => view.emitted(name)?.at(-1)?.[0]
  expect([said('update:width'), said('update:height')]).toEqual(sides)
})
