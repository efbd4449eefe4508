/*
 * Pins down how a wish for a new version of a media comes about: from typed sizes and presets,
 * through the pickers, to the instructions the server gets. The pure functions are called
 * directly, while the components are mounted and judged by what they emit or send. The last test
 * replaces the server call by one that fails, so that one run covers both the instructions and the
 * way to try again.
 */
import { expect, test, vi } from 'vitest'
import type { FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { button, settle, show } from '@/kit/test-page.ts'
import { conversionOf, kindOf } from './conversion.ts'
import CustomResolutionInput from './CustomResolutionInput.vue'
import OptimizeMedia from './OptimizeMedia.vue'
import { sizeFor } from './quality-presets.ts'
import VideoAudioImageQualityPicker from './VideoAudioImageQualityPicker.vue'

// A side of 1000 at 0.5625 gives 562.5, which becomes 563 for a picture but an even 564 for a
// film. The typed height is rounded before the width follows from it: 563 / 0.5625 is about 1001,
// whereas 563.4 would give 1002.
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

test.each([
  [
    { width: 3000, height: 4000 },
    { width: 1440, height: 1920 },
  ],
  [
    { width: 4000, height: 3000 },
    { width: 1920, height: 1440 },
  ],
  [{}, { width: 1920 }],
])('a picture of %j fits 1920 pixels as %j', (source, size) =>
  expect(sizeFor({ largest_side: 1920 }, source)).toEqual(size),
)

// The ending decides only where the type is "other", and in either case of letters. HEIC is
// neither film nor sound, so it falls through to "image".
test.each([
  ['IMG_1.HEIC', 'other', 'image'],
  ['IMG_2.MOV', 'other', 'video'],
  ['memo.amr', 'other', 'audio'],
  ['clip.mp4', 'video', 'video'],
  ['list.xyz', 'other', undefined],
] as const)('%s of the type %s is known as %s', ($media_filename, $type, kind) =>
  expect(kindOf({ $path: 'a', $media_filename, $type })).toBe(kind),
)

const film: FileRecord = {
  $path: 'spaces/a/projects/b/clip.mov.meta.txt',
  $media_filename: 'clip.mov',
  $type: 'video',
  $infos: { duration: 9.87, width: 640, height: 360 },
  $processing: ['cropped'],
  caption: 'Us',
}

// The source path loses its `.meta.txt`, and the new step joins the earlier "cropped" instead of
// replacing it.
test('a conversion names its source, and takes over what was said about it', () => {
  expect(conversionOf(film, { trim_start: 1 })).toEqual({
    recipe: 'optimize_media',
    suggested_file_name: 'clip',
    base_media_path: '/spaces/a/projects/b/clip.mov',
    additional_meta: { caption: 'Us', $origin: 'collect', $processing: ['cropped', 'optimized'] },
    trim_start: 1,
  })
})

test('switching the picture off and on again begins with its own quality', async () => {
  const view = await show(VideoAudioImageQualityPicker, {
    media_type: 'video',
    media_width: 640,
    media_height: 360,
  })
  const said = () => view.emitted('update:video_bitrate')!.at(-1)![0]
  await view.findAll('select')[0]!.setValue('rough')
  expect(said()).toBe(1000)
  await view.find('[type=checkbox]').setValue(false)
  expect(said()).toBe('no_video')
  await view.find('[type=checkbox]').setValue(true)
  // 4000 belongs to the "source" preset of films; the "rough" choice with its 1000 is forgotten
  // once the picture was off.
  expect(said()).toBe(4000)
})

test('a film is cut between the chosen moments, and never from a later one to an earlier', async () => {
  vi.spyOn(HTMLMediaElement.prototype, 'pause').mockImplementation(() => {})
  const optimizeFile = vi.spyOn(api, 'optimizeFile').mockRejectedValue({ code: 'not_allowed' })
  const view = await show(OptimizeMedia, { media: film })
  const start = () => button('preview_new')!
  await view.getComponent({ name: 'ToggledSection' }).find('input').setValue(true)
  const [from, to] = view.findAllComponents({ name: 'MomentField' })
  // The text is read back only after the blur, since the field may correct what was typed.
  const type = async (field: typeof from, seconds: string) => {
    const box = field!.get<HTMLInputElement>('input')
    box.element.focus()
    await box.setValue(seconds)
    box.element.blur()
    await settle()
    return box.element.value
  }
  expect(await type(from, '8,04')).toBe('8')
  await type(to, '3')
  // An end at 3 lies before the start at 8, so nothing can be started.
  expect(start().disabled).toBe(true)
  // 30 lies beyond the film, whose duration of 9.87 becomes the end.
  expect(await type(to, '30')).toBe('9.87')
  start().click()
  await settle()
  expect(optimizeFile.mock.calls[0]![0].instructions).toMatchObject({ trim_start: 8, trim_end: 9.87 })
  expect(document.body.textContent).toContain('action_not_allowed')
  button('retry')!.click()
  await settle()
  expect(optimizeFile).toHaveBeenCalledTimes(2)
})
