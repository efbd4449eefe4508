/*
 * Mounts a page to see which thumbnail its photo takes at three zooms, then checks the blur filter
 * without mounting anything.
 */
import { expect, test } from 'vitest'
import type { ModuleRecord } from '#common/publications.ts'
import { settle, show } from '@/kit/test-page.ts'
import SinglePage from './SinglePage.vue'
import { lookOf } from './module-look.ts'

test('the photos of a preview are as large as they are shown', async () => {
  const $thumbs = { 50: 'small.jpeg', 220: 'medium.jpeg', 440: 'large.jpeg' }
  const photo = { $path: 'project/photo.meta.txt', $type: 'image', $thumbs }
  const module = { $path: 'book/a.meta.txt', width: 300, height: 200, source_medias: [{ _media: photo }] }
  const page = await show(SinglePage, {
    context: 'preview',
    layout_mode: 'screen',
    page_modules: [module as unknown as ModuleRecord],
  })
  const shown = []
  // The module is 300 wide, so it shows at 30, 150 and 300 pixels; the next larger thumbs are 50,
  // 220 and 440.
  for (const zoom of [0.1, 0.5, 1]) {
    await page.setProps({ zoom })
    await settle()
    shown.push(page.find('img').attributes('src'))
  }
  expect(shown).toEqual(['small', 'medium', 'large'].map((name) => `./thumbs/project/${name}.jpeg`))
})

test('no blur is so wide that it stops the page', () => {
  const filterOf = (blur: number) => lookOf({ blur } as ModuleRecord, 4)['--filter']
  // At magnification 4, 2.5 becomes 10 pixels; 1e6 would be four million and is held to 40.
  expect([2.5, 1e6].map(filterOf)).toEqual(['blur(10px)', 'blur(40px)'])
})
