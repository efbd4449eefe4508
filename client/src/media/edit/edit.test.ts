/*
 * Checks the arithmetic of frames, the naming of edited pictures and the swap of an original for
 * its new version. The swap runs against a small server kept in `items`, which the mocked calls
 * change as they go, so the tests compare the state left behind instead of the calls made.
 */
import { beforeEach, expect, it, test, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { largestFrame, ratioOf } from './crop-ratios.ts'
import { editedName } from './final-image.ts'
import { getCopyableMediaMeta } from './media-meta.ts'
import { replaceOriginalWithNewFile } from './replace-original.ts'

// `3 / 2` has no number in the list and is worked out from its name, while `A_portrait` is looked
// up. `/ 2` must not count as 0 / 2, which would be a finite 0.
test.each([
  ['3 / 2', 1.5],
  ['1/1', 1],
  ['A_portrait', 21 / 29.7],
  ['1 / 0', undefined],
  ['/ 2', undefined],
  ['1 / 2 / 3', undefined],
  ['wide', undefined],
])('a frame of %s has the ratio %s', (text, ratio) => expect(ratioOf(text)).toBe(ratio))

// At 90 degrees the sides change places, so a ratio of 2 allows min(1600, 1200 / 2) = 600 in
// height and 1200 in width. At 45 degrees the square has 1200 / 1.414, about 849.
test.each([
  ['keeps all of a picture', 0, undefined, [1600, 1200]],
  ['keeps all of one that was set upright', -90, undefined, [1200, 1600]],
  ['is as wide as the picture', 0, 2, [1600, 800]],
  ['is as wide as a turned one', 90, 2, [1200, 600]],
  ['leaves out the empty corners of a tilted one', 45, 1, [849, 849]],
])('the largest frame %s', (_what, degrees, ratio, sides) => {
  const { width, height } = largestFrame({ width: 1600, height: 1200 }, degrees, ratio)
  expect([width, height]).toEqual(sides)
})

// Only the last ending is replaced, so `drawing.v2` keeps its dot.
test.each([
  ['plan.png', 'plan_edit.png'],
  ['SCAN.PNG', 'SCAN_edit.jpg'],
  ['drawing.v2.svg', 'drawing.v2_edit.jpg'],
])('%s is saved as %s', ($media_filename, name) =>
  expect(editedName({ $path: 'a', $media_filename })).toBe(name),
)

const media = {
  $path: 'spaces/s/projects/p/a.jpg.meta.txt',
  $media_filename: 'a.jpg',
  $type: 'image' as const,
  $date_created: '2025-01-01',
  $processing: ['optimized'],
  caption: 'Us',
}

test('a copy takes over what people said, and lists what was done to it', () => {
  const overrides = { $origin: 'collect', $processing: ['cropped'] }
  const copied = { caption: 'Us', $origin: 'collect', $processing: ['optimized', 'cropped'] }
  expect(getCopyableMediaMeta(media, overrides)).toEqual(copied)
  // A `$processing` that is no list is dropped, not joined letter by letter.
  expect(getCopyableMediaMeta({ ...media, $processing: 'no list' }, overrides).$processing).toEqual([
    'cropped',
  ])
  expect(getCopyableMediaMeta(undefined, { $origin: 'collect' })).toEqual({ $origin: 'collect' })
})

/** A server that keeps which file each item shows. */
let items: Record<string, Record<string, unknown>>
/**
 * The code with which the next deletions fail; undefined lets them pass.
 */
let refused: string | undefined
beforeEach(() => {
  refused = undefined
  items = { [media.$path]: { $media_filename: 'a.jpg' }, new: { $media_filename: 'b.jpg' } }
  // The check inside runs after each single write. A swap must therefore give `a.jpg` to the new
  // item before the original item takes `b.jpg`.
  vi.spyOn(api, 'updateMeta').mockImplementation(async ({ path, new_meta }) => {
    Object.assign(items[path]!, new_meta)
    // whatever happens next, the original is found
    expect(Object.values(items).map(({ $media_filename }) => $media_filename)).toContain('a.jpg')
    return { status: 'ok', changed_data: new_meta }
  })
  vi.spyOn(api, 'deleteItem').mockImplementation(async ({ path }) => {
    // Thrown before the item is marked, so a refused deletion leaves no trace in `items`.
    if (refused) throw { code: refused }
    items[path]!.is_in_bin = true
    return { status: 'ok' }
  })
})
const replace = (keep_original_path: boolean) =>
  replaceOriginalWithNewFile({
    original_media: media,
    new_file: { $path: 'new', $media_filename: 'b.jpg', $type: 'image' },
    processing_label: 'cropped',
    keep_original_path,
  })

it('replaces a media and sends its former file to the bin', async () => {
  await replace(true)
  expect(items[media.$path]).toMatchObject({
    $media_filename: 'b.jpg',
    $processing: ['optimized', 'cropped'],
  })
  // The items trade files: the old path shows the new file, and the new item carries the old one
  // into the bin.
  expect(items.new).toMatchObject({ $media_filename: 'a.jpg', is_in_bin: true })
})

it('can keep the new item instead', async () => {
  await replace(false)
  expect(items[media.$path]).toMatchObject({ $media_filename: 'a.jpg', is_in_bin: true })
  // An exact comparison: the new item must not be written to at all.
  expect(items.new).toEqual({ $media_filename: 'b.jpg' })
})

it('leaves each item its own file when the replacement fails', async () => {
  refused = 'not_allowed'
  await expect(replace(true)).rejects.toEqual({ code: 'not_allowed' })
  // Both the file name and the list of steps must be back as they were, without "cropped".
  expect(items[media.$path]).toMatchObject({ $media_filename: 'a.jpg', $processing: ['optimized'] })
  expect(items.new).toMatchObject({ $media_filename: 'b.jpg' })
})
