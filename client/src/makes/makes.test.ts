/*
 * Runs the export dialog and `createMake` against a mocked `api`, with `hub` events standing in
 * for the server. A test opens the dialog, presses `preview_new`, and then emits what happens to
 * the task whose id `exportFolder` has just given out. Mocks and the counter are shared by all
 * tests, so `beforeEach` puts back what a test may have changed.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { FileRecord, FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { hub } from '@/core/hub.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { button, settle, show } from '@/kit/test-page.ts'
import { createMake } from '@/projects/library/create-make.ts'
import ExportSaveMakeModal2 from './ExportSaveMakeModal2.vue'

/**
 * Both sides are odd on purpose: the first case below expects 1279 × 719 to be asked for as 1280 ×
 * 720.
 */
const reference_media = { $path: 'p/film.mp4', $infos: { width: 1279, height: 719, ratio: 0.5622 } }
const made: FileRecord = { $path: 'p/made.mp4.meta.txt', $media_filename: 'made.mp4', $type: 'video' }

const exportFolder = vi.spyOn(api, 'exportFolder')
/** Its preview is drawn after it was told of. */
const drawn = { ...made, $infos: { width: 641, height: 360 } }
vi.spyOn(api, 'getFolder').mockResolvedValue({ $path: 'p', $files: [drawn] } as FolderRecord)
const deleteItem = vi.spyOn(api, 'deleteItem').mockResolvedValue({ status: 'ok' })
/**
 * Never set back, so each accepted export in the whole file gets an id of its own.
 */
let count = 0
beforeEach(() => {
  vi.spyOn(api, 'join').mockResolvedValue(undefined as never)
  // The reset also drops a rejection that an earlier test left in place; clearing the calls alone
  // would keep it.
  exportFolder.mockReset().mockImplementation(async () => `film-${++count}`)
  deleteItem.mockClear()
})

const text = () => document.body.textContent
/**
 * Reads `count` when called, so it ends the latest export and has to come after `preview_new` was
 * pressed.
 */
const complete = () =>
  hub.emit('task.ended', { task_id: `film-${count}`, event: 'completed', message: { file: made } })
async function press(name: string) {
  button(name)!.click()
  await settle()
}

const openDialog = (props: object) =>
  show(ExportSaveMakeModal2, { make_path: 'p/makes/m', base_instructions: { recipe: 'a' }, ...props })

// Without `allow_disable_audio` no `keep_audio_track` is expected, and a format is expected where
// `possible_formats` offers one. `toEqual` takes an undefined key for a missing one, so the last
// case accepts instructions with no size at all.
test.each([
  {
    props: { reference_media, allow_disable_audio: true },
    asked: { output_width: 1280, output_height: 720, video_bitrate: 4000, keep_audio_track: true },
  },
  {
    props: { possible_formats: [{ key: 'mp4', text: 'film' }], default_resolution_preset: 'high' },
    asked: { output_width: 1920, output_height: 1080, video_bitrate: 4000, output_format: 'mp4' },
  },
  { props: {}, asked: { output_width: undefined, output_height: undefined, video_bitrate: 4000 } },
])('asks for $asked', async ({ props, asked }) => {
  await openDialog(props)
  await press('preview_new')
  const [{ instructions }] = exportFolder.mock.calls[0]!
  expect(instructions).toEqual({ recipe: 'a', ...asked, additional_meta: { $origin: 'make' } })
})

test('a film that waits says so; one that was lost, or isn’t taken on, leads back to the choices', async () => {
  await openDialog({ reference_media })
  await press('preview_new')
  hub.emit('task.status', { task_id: `film-${count}`, progress: 0, is_waiting: true })
  await settle()
  expect(text()).toContain('waits_its_turn')
  // The room is named `task_` and the task's id; closing it before any `task.ended` is what counts
  // as lost.
  hub.emit('room.closed', { room: `task_film-${count}` })
  await settle()
  expect(text()).toContain('task_was_lost')

  // Stays in force until `beforeEach` resets the mock.
  exportFolder.mockRejectedValue({ code: 'not_allowed' })
  await press('preview_new')
  expect(text()).toContain('not_allowed')
  expect(button('preview_new')!.disabled).toBe(false)
})

test('a stray Escape throws no film away, and a failed removal is told', async () => {
  const view = await openDialog({ reference_media })
  await press('preview_new')
  complete()
  await settle()
  dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape' }))
  await settle()
  expect(text()).toContain('made_not_kept')
  await press('dont_throw_away')
  // Neither a removal nor a `close` may have happened by now.
  expect([deleteItem.mock.calls, view.emitted('close')]).toEqual([[], undefined])

  // Refuses one removal; later ones are answered with `ok` again.
  deleteItem.mockRejectedValueOnce({ code: 'not_allowed' })
  await press('back')
  expect(toasts.at(-1)!.message).toBe('couldnt_remove\naction_not_allowed')
  expect(deleteItem).toHaveBeenCalledExactlyOnceWith({ path: made.$path })
  expect(button('preview_new')).toBeDefined()
})

test('a film is shown with what is drawn of it later, and goes without a question once it was downloaded', async () => {
  const view = await openDialog({ reference_media })
  await press('preview_new')
  complete()
  await settle()
  // 641 stands only in the record that `getFolder` returns, not in the event's, so finding it
  // shows that the folder was read.
  expect(text()).toContain('641')
  const link = document.querySelector<HTMLElement>('a[download]')!
  // Stops the browser from following the link, while the click still reaches the dialog's own
  // listeners.
  link.addEventListener('click', (event) => event.preventDefault())
  link.click()
  await settle()
  dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape' }))
  // Retried until it holds, as `close` may come later than the key press.
  await vi.waitFor(() => expect(view.emitted('close')).toHaveLength(1))
  expect(deleteItem).toHaveBeenLastCalledWith({ path: made.$path })
})

test('a make whose name is taken gets another', async () => {
  const createFolder = vi.spyOn(api, 'createFolder')
  createFolder.mockRejectedValueOnce({ code: 'unique_field_taken' }).mockResolvedValue('slug')
  expect(await createMake({ project_path: 'p', type: 'qr_code', joint: '-' })).toBe('slug')
  const titles = createFolder.mock.calls.map(([{ additional_meta }]) => String(additional_meta!.title))
  // Two different titles prove both that a second attempt was made and that it didn't repeat the
  // refused name.
  expect(new Set(titles).size).toBe(2)
  for (const title of titles) expect(title).toMatch(/^qr_code-[0-9a-z]{3}$/)
})
