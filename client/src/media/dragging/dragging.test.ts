/*
 * Plays a whole drag between a handle and its drop zones with made-up events, and checks when the
 * handle may report success. That report matters because it is the sign that the media may leave
 * its former place. Handles and zones know of each other through state outside the page, so each
 * test unmounts what it mounted.
 */
import { expect, test } from 'vitest'
import { mount } from '@vue/test-utils'
import { defineComponent, nextTick } from 'vue'
import type { FileRecord, MediaType } from '#common/records.ts'
import { root } from '@/core/root.ts'
import { settle } from '@/kit/test-page.ts'
import DragFile from './DragFile.vue'
import DropZone from './DropZone.vue'

const photo: FileRecord = { $path: 'spaces/a/projects/b/c.jpg.meta.txt', $type: 'image' }

/** A media beside the places that may take it. */
function page(zones: { types?: MediaType[]; store?: (media: FileRecord) => unknown }[]) {
  const view = mount(
    defineComponent({
      components: { DragFile, DropZone },
      setup: () => ({ photo, zones }),
      template: `
        <DragFile :file="photo" />
        <DropZone v-for="{ types, store } in zones" :media_types_allowed="types" @media-dropped="store" />`,
    }),
    { global: { stubs: { 'b-icon': true, LoaderSpinner: true, transition: true } } },
  )
  // Stands in for the browser's transfer: what `dragstart` writes here is what `drop` reads. It is
  // returned too, so that a test can swap the text in between.
  const data: Record<string, string> = {}
  const dataTransfer = {
    setData: (type: string, text: string) => (data[type] = text),
    getData: (type: string) => data[type] ?? '',
  }
  return {
    view,
    handle: () => view.findComponent(DragFile),
    // Looked up anew at each call, since zones come and go with the drag.
    zones: () => view.findAll('._dropZone'),
    act: async (element: { trigger: (name: string, event: object) => unknown }, name: string) => {
      await element.trigger(name, { dataTransfer })
      await settle()
    },
    data,
  }
}

test('a media leaves its place once the other place has stored it, however long that takes', async () => {
  // Replaced by the promise's own `resolve` once `store` runs, which lets the test decide when
  // storing ends.
  let stored = () => {}
  const received: FileRecord[] = []
  const { view, handle, zones, act } = page([
    { types: ['video'] },
    {
      store(media) {
        received.push(media)
        return new Promise<void>((resolve) => (stored = resolve))
      },
    },
  ])
  // The handle is drawn again here, after the zones beside it have been mounted.
  await nextTick()
  await act(handle(), 'dragstart')
  // Of the two zones only the one without a list of types shows; the other takes nothing but
  // films.
  expect(zones()).toHaveLength(1)
  await act(zones()[0]!, 'drop')
  await act(handle(), 'dragend')
  // The drag is over and the zones are gone, yet success is not reported while the promise is
  // open.
  expect([received, zones().length, handle().emitted('dragfileSuccess')]).toEqual([[photo], 0, undefined])
  stored()
  await settle()
  expect(handle().emitted('dragfileSuccess')).toHaveLength(1)
  view.unmount()
})

test.each([
  ['fails', () => Promise.reject(new Error('full'))],
  ['is refused', () => false],
])('a media stays where it was when storing %s', async (_how, store) => {
  const { view, handle, zones, act } = page([{ store }])
  await nextTick()
  await act(handle(), 'dragstart')
  await act(zones()[0]!, 'drop')
  expect(handle().emitted('dragfileSuccess')).toBeUndefined()
  view.unmount()
})

test('handles are there only while a place would take their media, and no dialog is open', async () => {
  const { view, handle } = page([{ types: ['video'] }, { types: ['image', 'pdf'] }])
  // The comma waits for the redraw first and only then looks for the handle.
  const is_offered = async () => (await nextTick(), handle().find('span').exists())
  expect(await is_offered()).toBe(true)
  root.opened_modals = 1
  const with_dialog = await is_offered()
  // `root` is shared, so the count goes back to 0 before anything else is mounted.
  root.opened_modals = 0
  view.unmount()
  const alone = page([{ types: ['video'] }])
  expect([with_dialog, await alone.handle().find('span').exists()]).toEqual([false, false])
  alone.view.unmount()
})

test('what is no media is ignored', async () => {
  const received: unknown[] = []
  const { view, handle, zones, act, data } = page([{ store: (media) => received.push(media) }])
  await nextTick()
  await act(handle(), 'dragstart')
  // In turn: no JSON at all, JSON that is a mere text, null, an object without the fields of a
  // media, and nothing.
  for (const text of ['some words', '"a text"', 'null', '{}', '']) {
    data['text/plain'] = text
    await act(zones()[0]!, 'drop')
  }
  expect(received).toEqual([])
  view.unmount()
})
