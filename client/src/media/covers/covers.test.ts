/*
 * Follows an image from the clipboard to its place as a cover: pasting only changes the dialog,
 * and saving either calls the server or, without a path, emits the image to the parent.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { askAboutChanges } from '@/kit/dialogs/open-frames.ts'
import { button, settle, show } from '@/kit/test-page.ts'
import ImageSelect from './ImageSelect.vue'

const updateCover = vi.spyOn(api, 'updateCover')
// The spy and the list of toasts outlive a test, so calls, answers and messages are cleared. The
// list is emptied in place because other modules hold the same array.
beforeEach(() => {
  updateCover.mockReset().mockResolvedValue()
  toasts.length = 0
})

/**
 * A plain event with `clipboardData` attached stands for the browser's own; called without files,
 * it is a paste that holds no image.
 */
function paste(...files: File[]) {
  const event = Object.assign(new Event('paste', { cancelable: true }), { clipboardData: { files } })
  window.dispatchEvent(event)
  return settle()
}
const photo = new File(['…'], 'photo.jpg', { type: 'image/jpeg' })

it('keeps the chosen image until it is saved', async () => {
  const dialog = await show(ImageSelect, { path: 'spaces/s' })
  await paste()
  expect(toasts.map(({ kind }) => kind)).toEqual(['error'])
  expect(askAboutChanges()).toBe(false)
  await paste(photo)
  expect(askAboutChanges()).toBe(true)
  await settle()
  button('continue_editing')!.click()
  await settle()
  // Only the first save fails. The dialog must stay open with its image, so that the second can
  // send it.
  updateCover.mockRejectedValueOnce({ code: 'not_allowed' })
  button('save')!.click()
  await settle()
  expect(dialog.emitted('close')).toBeUndefined()

  button('save')!.click()
  await settle()
  expect(updateCover).toHaveBeenLastCalledWith({ path: 'spaces/s', new_cover_data: photo })
  expect(dialog.emitted('close')).toHaveLength(1)
})

it('takes the image away only when that is saved', async () => {
  await show(ImageSelect, { path: 'spaces/s', existing_preview: 'data:,' })
  // Nothing has changed yet, so there is nothing to save.
  expect(button('save')).toBeUndefined()
  button('replace_remove_image')!.click()
  await settle()
  expect(updateCover).not.toHaveBeenCalled()
  button('save')!.click()
  expect(updateCover).toHaveBeenCalledWith({ path: 'spaces/s', new_cover_data: '' })
})

it('hands the image over when there is no folder yet', async () => {
  const dialog = await show(ImageSelect)
  await paste(photo)
  button('save')!.click()
  await settle()
  expect(dialog.emitted('newPreview')).toEqual([[photo]])
  expect(updateCover).not.toHaveBeenCalled()
})
