/*
 * Mounts MediaContent with sample files and checks what each kind shows as a preview and in full:
 * a thumbnail, the file itself, its text, its name or a way to download it. The records in medias
 * are completed by show, which also waits for pending promises. Rights are played through
 * api.store, where the folder's $admins decide which buttons appear. The arithmetic of placeZoomed
 * is checked on its own, without mounting anything.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import type { FileRecord, FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { kitComponents } from '@/kit/global-components.ts'
import MediaContent from './MediaContent.vue'
import { placeZoomed } from './zoom.ts'

/** A busy machine takes its time to load the parts that come later. */
const PATIENCE_MS = 20_000

const folder = 'spaces/a/projects/b'
/**
 * Thumbnails by resolution: the small one is expected wherever an address with s.jpeg is, even for
 * the full form, unless the original is shown.
 */
const sizes = { 220: 's.jpeg?v=1', 1600: 'l.jpeg?v=1' }
const medias: Record<string, Partial<FileRecord>> = {
  photo: { $type: 'image', $media_filename: 'p.jpg', $thumbs: sizes, $infos: { width: 4000, height: 3000 } },
  animation: {
    $type: 'image',
    $media_filename: 'a.gif',
    $thumbs: sizes,
    $infos: { width: 900, height: 600 },
  },
  'huge animation': {
    ...{ $type: 'image', $media_filename: 'a.gif', $thumbs: sizes },
    $infos: { width: 23_000, height: 23_000 },
  },
  'photo that no one can read': { $type: 'image', $media_filename: 'p.jpg', $thumbs: 'no_preview' },
  document: { $type: 'pdf', $media_filename: 'd.pdf', $thumbs: { 'page-1': sizes } },
  'document without preview': { $type: 'pdf', $media_filename: 'd.pdf', $thumbs: 'no_preview' },
  markdown: { $type: 'text', $media_filename: 't.md', $content: '# <b>Title</b>' },
  note: { $type: 'text', $media_filename: 't.txt', $content: 'Hello' },
  film: { $type: 'video', $media_filename: 'f.webm' },
  archive: { $type: 'other', $media_filename: 'a.zip' },
}

/**
 * The creation date of 7 ms is what the addresses below carry as ?v=7. The editor is replaced by a
 * bare element, so that only its presence is checked.
 */
async function show(name: string, props: object = {}) {
  const file = { $path: `${folder}/m.meta.txt`, $date_created: new Date(7), ...medias[name] }
  const stubs = { CollaborativeEditor3: { template: '<i class="editor" />' } }
  const wrapper = mount(MediaContent, {
    props: { file, ...props },
    global: { components: kitComponents, stubs },
  })
  await flushPromises()
  return wrapper
}

// The preview's size is known before loading: 4000 by 3000 fitted into 220 is scaled by 0.055,
// giving 220 by 165. An animation plays from its own file in full, but one of 23,000 by 23,000
// pixels stays a thumbnail.
test.each([
  ['photo', 'preview', { src: `./thumbs/${folder}/s.jpeg?v=1`, width: '220', height: '165' }],
  ['photo', 'full', { src: `./thumbs/${folder}/s.jpeg?v=1` }],
  ['animation', 'preview', { src: `./thumbs/${folder}/s.jpeg?v=1` }],
  ['animation', 'full', { src: `/${folder}/a.gif?v=7` }],
  ['huge animation', 'full', { src: `./thumbs/${folder}/s.jpeg?v=1` }],
  ['document', 'preview', { src: `./thumbs/${folder}/s.jpeg?v=1` }],
])('a %s in its %s form is a picture', async (name, context, attributes) => {
  const wrapper = await show(name, { context })
  expect(wrapper.get('img').attributes()).toMatchObject(attributes)
})

test('an image loads its own file when no resolution is asked for', async () => {
  const wrapper = await show('photo', { context: 'full', resolution: 0 })
  expect(wrapper.get('img').attributes('src')).toBe(`/${folder}/p.jpg?v=7`)
})

// The markdown case expects its tags as plain characters, so HTML inside a text is shown and not
// rendered.
test.each([
  ['photo that no one can read', 'preview', ''],
  ['document without preview', 'preview', 'd.pdf'],
  ['archive', 'preview', 'a.zip'],
  ['archive', 'full', 'a.zip'],
  ['markdown', 'full', '# <b>Title</b>'],
])('a %s in its %s form shows "%s"', async (name, context, text) => {
  const wrapper = await show(name, { context })
  expect(wrapper.find('img').exists()).toBe(false)
  expect(wrapper.text()).toBe(text)
})

test('a note opens in the shared editor, also as a preview', async () => {
  expect((await show('note')).find('.editor').exists()).toBe(true)
})

test('a text that came without its words fetches them, or says where they are', async () => {
  // Without $content the component has to ask the server for the text.
  medias.long = { $type: 'text', $media_filename: 'long.md' }
  const getText = vi.spyOn(api, 'getText').mockResolvedValue('Once upon a time')
  expect((await show('long', { context: 'full' })).text()).toBe('Once upon a time')
  await show('long')
  // The full form asks without a limit, the other for the first 20,000 bytes only.
  expect(getText.mock.calls.map(([asked]) => asked.bytes)).toEqual([undefined, 20_000])

  getText.mockRejectedValue(new Error('offline'))
  // When fetching fails, a link to the file takes the place of the text.
  const wrapper = await show('long', { context: 'full' })
  expect(wrapper.get('a').attributes('href')).toBe(`/${folder}/long.md`)
})

test('a document loads only once somebody asks for it', async () => {
  const wrapper = await show('document', { context: 'full' })
  // The iframe would start loading the document as soon as it existed, so it must be absent until
  // the click.
  expect(wrapper.find('iframe').exists()).toBe(false)
  await wrapper.get('button[title=play]').trigger('click')
  expect(wrapper.get('iframe').attributes('src')).toBe(`/${folder}/d.pdf?v=7`)
})

test('a missing preview can be asked for again by those who work there', async () => {
  api.store[folder] = { $path: folder, $admins: [] }
  const regenerate = vi.spyOn(api, 'regenerateThumbs').mockRejectedValue({ code: undefined })
  const wrapper = await show('document without preview', { context: 'full' })
  // Searches anew on each call, because the button comes and goes with the rights.
  const button = () => wrapper.findAll('button').find((one) => one.text() === 'regenerate_thumbs')
  expect(button()).toBeUndefined()
  // Replacing the folder in the store is enough to make the mounted component show the button.
  api.store[folder] = { $path: folder, $admins: 'everyone' }
  await flushPromises()
  await button()!.trigger('click')
  await flushPromises()
  expect(regenerate).toHaveBeenCalledWith({ path: `${folder}/m.meta.txt` })
  // The request was refused, so the button must still be there for another try.
  expect(button()).toBeDefined()
})

// The box is 500 by 400 and the window 1000 wide, so the margin is 200. Widths: 4000 / 500 / 2 = 4
// times the box gives 2000, while 600 would give 0.6 and is raised to 2 times, 1000. At the bottom
// right, left is -(1000 - 500 + 200) + 100 = -600 and top is -(1000 - 400 + 200) + 100 = -700.
test.each([
  ['a large photo at half its pixels', { image_width: 4000, ratio: 0.5 }, { width: 2000, height: 1000 }],
  ['a small one twice the box', { image_width: 600, ratio: 0.5 }, { width: 1000, height: 500 }],
  ['the top left corner inside the box', { pointer: { x: 0, y: 0 }, ratio: 1 }, { left: 100, top: 100 }],
  ['the bottom right corner too', { pointer: { x: 500, y: 400 }, ratio: 1 }, { left: -600, top: -700 }],
])('magnified, an image shows %s', (_what, zoom, place) => {
  const box = { width: 500, height: 400 }
  expect(placeZoomed({ box, window_width: 1000, ...zoom })).toMatchObject(place)
})

test.each([
  { who: 'one who works there', $admins: 'everyone', button: 'convert_to_format', link: false },
  { who: 'a reader', $admins: [], button: undefined, link: true },
])('a film that the device can’t play says so, and leads $who on', async ({ $admins, button, link }) => {
  // An empty answer is how a browser says that it can't play a type; canPlay asks this for webm.
  vi.spyOn(HTMLMediaElement.prototype, 'canPlayType').mockReturnValue('')
  api.store[folder] = { $path: folder, $admins } as FolderRecord
  const wrapper = await show('film', { context: 'full' })
  await vi.waitFor(() => {
    expect(wrapper.text()).toContain('video_cant_be_played')
    // Gives false when there is no such button, which matches the reader's case, where none is
    // expected.
    expect(wrapper.find('button.u-button').exists() && wrapper.get('button.u-button').text()).toBe(
      button ?? false,
    )
  }, PATIENCE_MS)
  expect(wrapper.find('a[download="f.webm"]').exists()).toBe(link)
})
