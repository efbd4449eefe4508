import { writeFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { markFields } from '#common/field-marks.ts'
import type { ContentPath } from '#common/records.ts'
import { readSmallText } from '../disk/slices.ts'
import { copyFile, updateFile } from '../file.ts'
import { createFolder } from '../folder.ts'
import { getPathToMeta } from '../paths.ts'
import { useTestContent } from '../testing/setup.ts'

vi.mock('../disk/slices.ts', async (load) => {
  const slices = await load<typeof import('../disk/slices.ts')>()
  return { ...slices, readSmallText: vi.fn(slices.readSmallText) }
})

useTestContent()

const space = 'spaces/s'
const known = markFields({ fav: undefined })
const new_meta = { fav: true }

/** While it waited for another turn, hundreds of them would fill the memory. */
test.each<[string, (path_to_meta: ContentPath) => Promise<unknown>]>([
  ['copies', (path_to_meta) => copyFile({ path_to_meta, path_to_destination_folder: space, new_meta })],
  ['changes', (path_to_meta) => updateFile({ path_to_meta, data: new_meta, known })],
])('a long record that somebody %s is read once', async (_what, work) => {
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 's' } })
  const path_to_meta = `${space}/long.meta.txt`
  await writeFile(getPathToMeta(path_to_meta), `caption = "${'x'.repeat(60_000)}"\n`)
  vi.mocked(readSmallText).mockClear()
  await work(path_to_meta)
  const read = vi.mocked(readSmallText).mock.calls.map(([path]) => path)
  expect(read.filter((path) => path.includes('/long'))).toEqual([getPathToMeta(path_to_meta)])
})
