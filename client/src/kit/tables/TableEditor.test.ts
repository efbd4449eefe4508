/*
 * Mounts the table editor on rows written as JSON and works it through its buttons and the events
 * of its stubbed children. What it saves is read from the calls of the `updateMeta` spy, where
 * `$content` holds the whole table as text. The spy answers without touching the props, so a test
 * plays another person by setting `content` anew, or by letting a save fail.
 */
import { flushPromises, type VueWrapper } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { button, settle, show } from '../test-page.ts'
import TableEditor from './TableEditor.vue'
import { emptyCell, readTable } from './table.ts'

const project = 'spaces/s/projects/p'
const path = `${project}/publications/book/table.txt.meta.txt`
const photo = { $path: `${project}/photo.jpg.meta.txt`, $type: 'image' as const, $infos: { ratio: 0.5 } }

const updateMeta = vi.spyOn(api, 'updateMeta')
// The reset drops earlier calls and answers, so that `lastCall` and the call counts belong to one
// test; the usual answer must therefore be set again after it. The project is put back too, as one
// test replaces the whole store.
beforeEach(() => {
  updateMeta.mockReset()
  updateMeta.mockResolvedValue({ status: 'ok', changed_data: {} })
  api.store[project] = { $path: project, $files: [photo] }
})

/**
 * Plain strings will do as cells, since `readCell` turns them into content. `props` comes last and
 * can thus override `can_edit`.
 */
const table = (rows: unknown[][], props = {}) =>
  show(TableEditor, { path, content: JSON.stringify(rows), can_edit: true, ...props })
const medias = (editor: VueWrapper) =>
  editor.findAllComponents({ name: 'MediaContent' }).map((media) => media.vm.$attrs.file)

test('a picked media fills its cell and is listed with the table', async () => {
  const editor = await table([['Bean', '']])
  button('add_media')!.click()
  await settle()
  editor.getComponent({ name: 'MediaPicker' }).vm.$emit('pickMedias', [photo])
  await flushPromises()

  const source_medias = [{ meta_filename_in_project: 'photo.jpg.meta.txt' }]
  // Taking `$content` out first lets the next check prove that nothing but the list of medias is
  // saved beside it.
  const { $content, ...others } = updateMeta.mock.lastCall![0].new_meta
  expect(others).toEqual({ source_medias })
  expect(readTable($content as string)[0]![1]).toEqual({
    ...emptyCell(),
    content_type: 'image',
    source_medias,
  })
  // `content` still holds the old rows here, so the photo can only show if the editor keeps what
  // it has just saved.
  expect(medias(editor)).toEqual([photo])

  button('remove')!.click()
  await settle()
  expect(updateMeta.mock.lastCall![0].new_meta.source_medias).toEqual([])
})

test.for([
  {
    meanwhile: 'the row has gone, and the one below stands in its place',
    tables: [
      [['Plant', 'green']],
      [
        ['Plant', 'green'],
        ['Rose', 'red'],
      ],
    ],
  },
  {
    meanwhile: 'its cell was written in',
    tables: [
      [
        ['Plant', 'green'],
        ['Bean', 'white'],
      ],
    ],
  },
])('a picture that comes late changes no cell of somebody else: $meanwhile', async ({ tables }) => {
  let copied = (_name: string) => {}
  // The executor of a promise runs at once, so from here on `copied` ends the copying, at the
  // moment that the test chooses.
  vi.spyOn(api, 'copyFile').mockReturnValue(new Promise((resolve) => (copied = resolve)))
  const editor = await table([
    ['Plant', 'green'],
    ['Bean', ''],
  ])
  button('add_media')!.click()
  await settle()
  // It lies in project `q`, not in `p`, so it has to be copied before the cell can name it.
  const elsewhere = { ...photo, $path: 'spaces/s/projects/q/photo.jpg.meta.txt' }
  editor.getComponent({ name: 'MediaPicker' }).vm.$emit('pickMedias', [elsewhere])
  await flushPromises()
  // The steps must arrive one by one. Given Rose in one go, `followLines` would take its row for a
  // changed Bean, by its place; with the shorter table in between, Bean's id is dropped and Rose
  // gets a new one.
  for (const rows of tables) {
    await editor.setProps({ content: JSON.stringify(rows) })
    await settle()
  }
  copied('photo.jpg.meta.txt')
  await flushPromises()
  expect(updateMeta).not.toHaveBeenCalled()
})

test('readers without the project see the medias that come with the table', async () => {
  // With an empty store there is no project in which to look a media up, which leaves the `_media`
  // records in `table_file`.
  api.store = {}
  const source_media = { meta_filename_in_project: 'photo.jpg.meta.txt' }
  const cell = { content_type: 'image', source_medias: [source_media] }
  const gone = { meta_filename: 'gone' }
  const table_file = {
    source_medias: [
      { ...source_media, _media: photo },
      { ...gone, _media: { $path: 'gone', $status: 'missing' } },
    ],
  }
  const editor = await table([[cell, { ...cell, source_medias: [gone] }]], {
    table_file,
    can_edit: false,
  })
  expect(medias(editor)).toEqual([photo])
  // The dash stands for the media whose record says `missing`; it reaches no `MediaContent`.
  expect([editor.findAll('button').length, editor.text()]).toEqual([0, '-'])
})

test('a text that is being written stays with its cell while others move it', async () => {
  const editor = await table([['Plant'], ['Bean'], ['Rose']])
  // The headings are no `td`, so the first one is the cell with Bean, in the second row.
  await editor.findAll('td')[0]!.get('[title=edit]').trigger('click')
  await settle()
  // Bean goes from row 1 to row 2 while its dialog is open. Saved by its old place, the text would
  // overwrite Rose.
  await editor.setProps({ content: JSON.stringify([['Plant'], ['Rose'], ['Bean']]) })
  const writing = editor.getComponent({ name: 'CollaborativeEditor3' })
  writing.vm.$emit('input', 'Green bean')
  await settle()
  button('save')!.click()
  await settle()
  const saved = readTable(updateMeta.mock.lastCall![0].new_meta.$content as string)
  expect(saved.flat().map(({ content }) => content)).toEqual(['Plant', 'Rose', 'Green bean'])
})

test('a text keeps its dialog when somebody else writes in its cell, or takes the row away', async () => {
  const editor = await table([['Plant'], ['Bean'], ['Rose']])
  const stored = () => readTable(updateMeta.mock.lastCall![0].new_meta.$content as string).flat()
  const open = () => editor.findAll('td')[0]!.get('[title=edit]').trigger('click').then(settle)
  const writeAndSave = async (text: string) => {
    editor.getComponent({ name: 'CollaborativeEditor3' }).vm.$emit('input', text)
    await settle()
    button('save')!.click()
    await settle()
  }
  await open()
  await editor.setProps({ content: JSON.stringify([['Plant'], ['Pea'], ['Rose']]) })
  await writeAndSave('Green bean')
  // Nothing is saved yet: the alert shows the text of the other person, Pea, below the message and
  // leaves the choice to the user.
  expect([updateMeta.mock.calls.length, document.querySelector('[role=alert]')?.textContent]).toEqual([
    0,
    'changed_meanwhilePea',
  ])
  // Now the row goes as well, so there is no cell left to replace. The text must then end up in a
  // row of its own at the end, as `addRowWith` makes it.
  await editor.setProps({ content: JSON.stringify([['Plant'], ['Rose']]) })
  button('replace_theirs')!.click()
  await settle()
  expect(stored().map(({ content }) => content)).toEqual(['Plant', 'Rose', 'Green bean'])
  expect(document.querySelector('[role=dialog]')).toBe(null)
})

test('one press saves a text also while the table still stores that its cell is one', async () => {
  let answer = (_: Awaited<ReturnType<typeof api.updateMeta>>) => {}
  // Only the first save hangs, the one that makes the empty cell a text; later ones get the usual
  // answer.
  updateMeta.mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)))
  const editor = await table([['Plant'], ['']])
  await editor.findAll('td')[0]!.get('button').trigger('click')
  await settle()
  editor.getComponent({ name: 'CollaborativeEditor3' }).vm.$emit('input', 'Bean')
  await settle()
  // Pressed while that first save is still open. The press must be remembered, as nobody repeats
  // it after the answer.
  button('save')!.click()
  await settle()
  answer({ status: 'ok', changed_data: {} })
  await settle()
  const saved = readTable(updateMeta.mock.lastCall![0].new_meta.$content as string)
  expect([saved[1]![0]!.content, button('save')]).toEqual(['Bean', undefined])
})

test('of two who save one cell at once, the second is asked', async () => {
  const editor = await table([['Plant'], ['Bean']])
  await editor.findAll('td')[0]!.get('[title=edit]').trigger('click')
  await settle()
  editor.getComponent({ name: 'CollaborativeEditor3' }).vm.$emit('input', 'Green bean')
  await settle()
  // Here `content` stays as it was, so the editor learns of the conflict from the refused save and
  // of Pea from `getFile`. The count of 1 below shows that it doesn't try again unasked.
  updateMeta.mockRejectedValueOnce({ code: 'changed_meanwhile' })
  const theirs = { $path: path, $content: JSON.stringify([['Plant'], ['Pea']]), source_medias: [] }
  vi.spyOn(api, 'getFile').mockResolvedValue(theirs as never)
  button('save')!.click()
  await settle()
  await flushPromises()
  expect([updateMeta.mock.calls.length, document.querySelector('[role=alert]')?.textContent]).toEqual([
    1,
    'changed_meanwhilePea',
  ])
})

test('an empty row goes at once, a filled one after a question', async () => {
  await table([['Plant'], ['Bean'], ['']])
  const removed = () => updateMeta.mock.calls.length
  // `button` takes the last match, so the first press meets the empty row and saves at once. The
  // second meets Bean and only opens the question, which leaves the count at 1.
  for (const expected of [1, 1]) {
    button('remove_row')!.click()
    await settle()
    expect(removed()).toBe(expected)
  }
  button('remove')!.click()
  await settle()
  expect([removed(), document.querySelector('[role=dialog]')]).toEqual([2, null])
})
