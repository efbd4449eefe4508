/*
 * Puts useCapturedItem through the life of a capture: kept, saved, dropped, or left behind by a
 * view that closes and found by the next one. `open` mounts a bare component around it and hands
 * back its functions, so unmounting stands for closing the view, and another `open` shows what is
 * offered there. Captures left behind live in module state that outlasts a test, so the tests end
 * by saving or dropping theirs. For the same reason the tests that change the login or cause
 * toasts clear them by hand.
 */
import { mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { h } from 'vue'
import { api } from '@/core/api.ts'
import { hub } from '@/core/hub.ts'
import { t } from '@/core/i18n/index.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { settle } from '@/kit/test-page.ts'
import type { CapturedItem } from './captured-item.ts'
import { useCapturedItem } from './useCapturedItem.ts'

/**
 * Only the sending is replaced, so the path and metadata that reach the server call can be read
 * from its recorded calls.
 */
const uploadFile = vi.spyOn(api, 'uploadFile')
// The reset also empties the list of calls, so `calls[0]` is the first upload of the current test.
// A `mockRejectedValueOnce` in a test fails one upload, and the next falls back to this answer.
beforeEach(() => {
  uploadFile.mockReset().mockImplementation(async ({ path, filename }) => ({
    uploaded_meta: { $path: `${path}/${filename}.meta.txt` },
    meta_filename: `${filename}.meta.txt`,
  }))
})

/**
 * A new object each time, because captures are told apart by identity: the item is the key in the
 * map of undecided ones.
 */
const photo = (): CapturedItem => ({
  mode: 'photo',
  type: 'image',
  rawData: new Blob(['…'], { type: 'image/jpeg' }),
})

/**
 * The defaults matter: a capture left behind is offered only if its mode is among `modes`,
 * validation is on and the view is idle. It is taken during setup, so tests can read
 * `media_to_validate` right after `open`.
 */
function open({ path = 'garden', must_validate_media = true, modes = ['photo' as const] } = {}) {
  const inserted: string[] = []
  let keeping!: ReturnType<typeof useCapturedItem>
  const view = mount({
    setup() {
      keeping = useCapturedItem({
        path: () => path,
        origin: () => 'capture',
        modes: () => modes,
        must_validate_media: () => must_validate_media,
        handOver: () => undefined,
        is_idle: () => true,
        insertMedia: (name) => inserted.push(name),
      })
      return () => h('div')
    },
  })
  return { ...keeping, view, inserted }
}

/** Whether the browser would ask before it leaves the page. */
function asksBeforeLeaving() {
  // Without `cancelable`, `preventDefault` would do nothing and the answer would be false every
  // time.
  const event = new Event('beforeunload', { cancelable: true })
  window.dispatchEvent(event)
  return event.defaultPrevented
}

test('what nobody has decided about waits for the next view of its project', async () => {
  const item = photo()
  const first = open()
  first.keep(item)
  first.view.unmount()
  expect(asksBeforeLeaving()).toBe(true)
  // The item's project still exists, so only a view at `garden` may take it.
  expect(open({ path: 'sea' }).media_to_validate.value).toBeUndefined()

  const next = open()
  expect(next.media_to_validate.value).toBe(item)
  await next.save({ fav: true })
  // The name starts with the type `image`, not with the mode `photo`.
  expect(next.inserted).toEqual([expect.stringMatching(/^image-\d+-[0-9a-z]{3}\.jpeg\.meta\.txt$/)])
  expect(uploadFile.mock.calls[0]![0].additional_meta).toMatchObject({ fav: true, $type: 'image' })
  expect([next.media_to_validate.value, asksBeforeLeaving()]).toEqual([undefined, false])
})

test('a capture that is still on its way when its view closes is lost neither by success nor by failure', async () => {
  const first = open()
  uploadFile.mockRejectedValueOnce({ code: 'failed_to_save_file' })
  first.keep(photo())
  // Not awaited on purpose: `save` sets `upload` before its first pause, so the unmount finds a
  // capture being sent and leaves it alone. The failure then puts it among those left behind.
  first.save()
  first.view.unmount()
  await settle()
  const next = open()
  expect(next.media_to_validate.value).toBeDefined()
  next.drop()
  expect(asksBeforeLeaving()).toBe(false)
})

test('whoever records in a project that moves finds the film at its new place', () => {
  const before = open({ path: 'class/trip' })
  hub.emit('folder.removed', { path: 'class/trip', moved_to: 'school/trip' })
  before.view.unmount()
  // The view is already closed, so `keep` skips `media_to_validate` and leaves the film directly.
  before.keep(photo())
  // This move comes after the film was left. It is found only because the list holds the following
  // `pathNow`, not the path of that moment.
  hub.emit('folder.removed', { path: 'school/trip', moved_to: 'class/trip' })
  expect(open({ path: 'school/trip' }).media_to_validate.value).toBeUndefined()
  const back = open({ path: 'class/trip' })
  expect(back.media_to_validate.value).toBeDefined()
  back.drop()
})

test('a photo goes to its own project, also when another one has the address by now at which its view was opened', async () => {
  const view = open({ path: 'class/pool' })
  hub.emit('folder.removed', { path: 'class/pool', moved_to: 'school/pool' })
  // Now `class/pool` is a different project, while the open view still follows the first one to
  // `school/pool`.
  hub.emit('folder.removed', { path: 'town/pool', moved_to: 'class/pool' })
  view.keep(photo())
  await view.save()
  expect(uploadFile.mock.calls[0]![0].path).toBe('school/pool')
})

test('a new project with the name of one that moved keeps its own captures', () => {
  hub.emit('folder.removed', { path: 'class/walk', moved_to: 'school/walk' })
  const first = open({ path: 'class/walk' })
  first.keep(photo())
  first.view.unmount()
  const next = open({ path: 'class/walk' })
  expect(next.media_to_validate.value).toBeDefined()
  next.drop()
})

// The three ways differ: two are told by an event, the third only shows in the rights of the
// stored folder.
test.each<[string, () => void]>([
  ['was removed', () => hub.emit('folder.removed', { path: 'class/farm' })],
  [
    'was closed to its maker',
    () => hub.emit('folder.closed', { path: 'class/farm', code: 'folder_private' }),
  ],
  [
    'takes nothing more from its maker',
    () => (api.store['class/farm'] = { $path: 'class/farm', $admins: [] }),
  ],
])('a capture whose project %s is offered in another one, and its maker hears so', (_what, end) => {
  const first = open({ path: 'class/farm' })
  first.keep(photo())
  end()
  first.view.unmount()
  // Whether there is a place was decided and noted at the unmount, so `end` has to run before it,
  // and the note outlasts the stored folder.
  delete api.store['class/farm'] // as once no screen shows it
  expect(toasts.map(({ message }) => message)).toContain(t('capture_has_no_place'))
  const other = open({ path: 'class/river' })
  expect(other.media_to_validate.value).toBeDefined()
  other.drop()
  // Otherwise the toast of one case would satisfy the check of the next.
  toasts.length = 0
})

test('whoever logs in after somebody else gets no capture from a project closed to them', () => {
  api.tokenpath.token_path = 'authors/mia'
  const first = open({ path: 'class/diary' })
  api.tokenpath.token_path = ''
  hub.emit('folder.closed', { path: 'class/diary', code: 'folder_private' })
  first.view.unmount()
  // `keep` fills in `by` only where it is empty, so the film stays with `authors/mia` though
  // nobody is logged in now.
  first.keep({ ...photo(), by: 'authors/mia' }) // a film ends after the login
  api.tokenpath.token_path = 'authors/noa'
  expect(open({ path: 'class/river' }).media_to_validate.value).toBeUndefined()
  api.tokenpath.token_path = 'authors/mia'
  const back = open({ path: 'class/river' })
  expect(back.media_to_validate.value).toBeDefined()
  back.drop()
  api.tokenpath.token_path = ''
  toasts.length = 0
})

test('whoever logs in while the view is open keeps what they capture there', () => {
  api.tokenpath.token_path = 'authors/mia'
  const view = open({ path: 'class/pond' })
  api.tokenpath.token_path = 'authors/noa'
  // The maker is noted here and not when the view opens, so the photo belongs to `authors/noa`.
  view.keep(photo())
  hub.emit('folder.closed', { path: 'class/pond', code: 'folder_private' })
  view.view.unmount()
  const other = open({ path: 'class/river' })
  expect(other.media_to_validate.value).toBeDefined()
  other.drop()
  api.tokenpath.token_path = ''
  toasts.length = 0
})

test('without validation it is saved at once, and a failure asks what becomes of it', async () => {
  const view = open({ must_validate_media: false })
  // Has to precede `keep`, which starts the upload by itself when nothing needs validating.
  uploadFile.mockRejectedValueOnce({ code: 'failed_to_save_file' })
  view.keep(photo())
  expect(view.awaits_validation.value).toBe(false)
  await settle()
  expect(view.awaits_validation.value).toBe(true)
  // The second `save` returns at once because `upload` is set. With the failed attempt that makes
  // two uploads, but one insertion.
  await Promise.all([view.save(), view.save()])
  expect([uploadFile.mock.calls.length, view.inserted.length]).toEqual([2, 1])
})
