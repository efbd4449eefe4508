/*
 * Works the dialogs `DuplicateMediaModal` and `BatchEditInformationsModal` through their buttons
 * and child components, with spies in place of the calls of `api`. The tests then compare what
 * these spies were asked for, or what they stored, with what was chosen. Spying again on a method
 * that is still spied on gives the same spy with its earlier calls, so tests that count calls may
 * need `mockClear` first. `refused_texts` is shared as well: the last test expects a single entry,
 * so no test before it may leave one.
 */
import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import type { Fields, FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { refused_texts } from '@/core/telling/refused-texts.ts'
import { button, settle, show } from '@/kit/test-page.ts'
import BatchEditInformationsModal from './BatchEditInformationsModal.vue'
import DuplicateMediaModal from './DuplicateMediaModal.vue'

const project = 'spaces/a/projects/b'
const media = (name: string, fields: Fields = {}): FileRecord => ({
  $path: `${project}/${name}.meta.txt`,
  ...fields,
})

test('a move that fails goes on where it stopped, and copies nothing twice', async () => {
  vi.spyOn(api, 'join').mockResolvedValue(undefined as never)
  vi.spyOn(api, 'getFolders').mockImplementation(async ({ path }) =>
    path === 'spaces'
      ? [{ $path: 'spaces/a', title: 'A' }]
      : [
          { $path: project, title: 'B' },
          { $path: 'spaces/a/projects/c', title: 'C' },
        ],
  )
  // Becomes the resolver of the first copy as soon as the spy below is set up, so that the test
  // decides when this copy ends.
  let arrive = (_name: string) => {}
  // The first copy waits for `arrive`, the second loses its connection, and those after it
  // succeed.
  const copyFile = vi
    .spyOn(api, 'copyFile')
    .mockReturnValueOnce(new Promise((resolve) => (arrive = resolve)))
    .mockRejectedValueOnce({ code: 'ERR_NETWORK' })
    .mockResolvedValue('')
  const paths = ['1', '2', '3'].map((name) => media(name).$path)
  const view = await show(DuplicateMediaModal, { paths })
  await view.findComponent({ name: 'ToggleInput' }).find('input').setValue(true)
  expect(button('move')!.disabled).toBe(true) // into the project where they are
  // The second `select` holds the projects, the first the spaces.
  await view
    .findComponent({ name: 'SpaceProjectPicker' })
    .findAll('select')[1]!
    .setValue('spaces/a/projects/c')
  button('move')!.click()
  await settle()
  // Asks to leave while the first copy is still under way, then stays: the batch has to go on to
  // the second media, whose failure is expected below.
  button('cancel')!.click()
  await settle()
  button('continue_editing')!.click()
  arrive('')
  await settle()
  expect(document.body.textContent).toContain('connection_lost_in')
  button('move')!.click()
  await settle()
  // A call without `remove_source` would leave no path here, so the comparison also proves that
  // each call was a move.
  const moved = copyFile.mock.calls.map(([{ path, remove_source }]) => remove_source && path)
  // The first run copies 1 and fails at 2. The next one skips 1, takes 3 and comes back to 2 at
  // the end, which gives 1, 2, 3, 2.
  expect(moved).toEqual([paths[0], paths[1], paths[2], paths[1]])
  expect(view.emitted('finished')).toHaveLength(1)
})

test('no other project takes the place of one that goes while somebody copies photos', async () => {
  // The stub hands out this very array, so that `shift` below takes a project from a list already
  // given.
  const projects = reactive(['b', 'c'].map((name) => ({ $path: `spaces/a/projects/${name}`, title: name })))
  vi.spyOn(api, 'join').mockResolvedValue(undefined as never)
  vi.spyOn(api, 'getFolders').mockImplementation(async ({ path }) =>
    path === 'spaces' ? [{ $path: 'spaces/a', title: 'A' }] : projects,
  )
  // Project b goes during the first copy, and `settle` leaves the dialog time to notice before the
  // second one begins.
  const copyFile = vi.spyOn(api, 'copyFile').mockImplementation(async () => {
    projects.shift()
    await settle()
    return ''
  })
  // Forgets the calls of the test before but keeps the implementation just given.
  copyFile.mockClear()
  await show(DuplicateMediaModal, { paths: ['1', '2'].map((name) => media(name).$path) })
  button('duplicate')!.click()
  await settle()
  await vi.waitFor(() => expect(copyFile).toHaveBeenCalledTimes(2))
  const destinations = copyFile.mock.calls.map(
    ([{ path_to_destination_folder }]) => path_to_destination_folder,
  )
  // The second copy still goes to b, though only c was left in the list when it began.
  expect(destinations).toEqual([project, project])
  await settle()
  // Each copy took one project away, so after two there is none to copy into.
  expect(button('duplicate')!.disabled).toBe(true)
})

test('keywords join those that each media has by now, and what was erased again changes nothing', async () => {
  const stored: Record<string, Fields> = {
    [media('1').$path]: { keywords: ['b', 'theirs'] },
    [media('2').$path]: {},
  }
  // Answers with what is stored at that moment, not with what the dialog was opened with.
  vi.spyOn(api, 'getFile').mockImplementation(async ({ path }) => ({ $path: path, ...stored[path] }))
  // Plays a server that refuses a change made from outdated keywords. Two missing lists count as
  // equal, since both are `undefined` once stringified.
  vi.spyOn(api, 'updateMeta').mockImplementation(async ({ path, new_meta, known }) => {
    if (JSON.stringify(known?.keywords) !== JSON.stringify(stored[path]!.keywords))
      throw { code: 'changed_meanwhile' }
    Object.assign(stored[path]!, new_meta)
    return { status: 'ok', changed_data: new_meta }
  })
  // The first media is outdated on purpose: `theirs` was stored after the dialog got its copy.
  const selected_medias = [media('1', { keywords: ['b'] }), media('2')]
  const view = await show(BatchEditInformationsModal, { selected_medias, keywords_suggestions: [] })
  const caption = view.findComponent({ name: 'CollaborativeEditor3' })
  caption.vm.$emit('input', '<p>Us</p>')
  await settle()
  expect(button('save')!.disabled).toBe(false)
  // An empty paragraph is what an editor leaves once its text is erased; it must count as no
  // caption at all.
  caption.vm.$emit('input', '<p><br></p>')
  const place = view.findComponent({ name: 'PositionPicker' })
  place.vm.$emit('newPosition', { longitude: 4, latitude: 45, zoom: 9 })
  place.vm.$emit('newPosition', {})
  await settle()
  expect(button('save')!.disabled).toBe(true)
  view.findComponent({ name: 'TagsField' }).vm.$emit('save', ['a', 'b'])
  await settle()
  button('save')!.click()
  await settle()
  // `theirs` survives, `b` is not doubled and `a` joins at the end. The second media had no
  // keywords and takes both in the order given.
  expect(Object.values(stored)).toEqual([{ keywords: ['b', 'theirs', 'a'] }, { keywords: ['a', 'b'] }])
  expect(view.emitted('close')).toHaveLength(1)
})

test('captions and places of many medias are emptied together', async () => {
  const selected_medias = ['1', '2'].map((name) => media(name, { caption: 'Us', $location: { latitude: 1 } }))
  const updateMeta = vi
    .spyOn(api, 'updateMeta')
    .mockClear()
    .mockResolvedValue(undefined as never)
  const view = await show(BatchEditInformationsModal, { selected_medias, keywords_suggestions: [] })
  const toggles = view.findAllComponents({ name: 'ToggleInput' })
  // Toggles 0 and 2 empty the caption and the place. Keywords are not touched, so `new_meta` must
  // not name them.
  await toggles[0]!.find('input').setValue(true)
  await toggles[2]!.find('input').setValue(true)
  button('save')!.click()
  await settle()
  expect(updateMeta.mock.calls.map(([{ path, new_meta }]) => [path, new_meta])).toEqual(
    selected_medias.map(({ $path }) => [$path, { caption: '', $location: {} }]),
  )
})

test('captions whose screen goes are shown to their writer, unless they were let go', async () => {
  // The list is read once after both rounds, so its one entry has to come from the round that
  // unmounts without `cancel`.
  for (const is_let_go of [true, false]) {
    const props = { selected_medias: [media('1')], keywords_suggestions: [] }
    const view = await show(BatchEditInformationsModal, props)
    view.findComponent({ name: 'CollaborativeEditor3' }).vm.$emit('input', '<p>Hens</p><p>eat</p>')
    if (is_let_go) button('cancel')!.click()
    view.unmount()
  }
  expect(refused_texts.value.map(({ text }) => text)).toEqual(['Hens\neat'])
})
