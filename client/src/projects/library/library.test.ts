/*
 * Tests the logic of the library piece by piece: filters and selection are called directly, the
 * focus runs within a bare component, and `SelectionBar` is mounted with stubs for its children.
 * Several tests share `medias`, whose names of one letter let `names` tell a result as a short
 * string such as `ab`. `useFocus` listens on the document, so `wrapper` is unmounted after each
 * test; otherwise the listeners of one case would answer the keys of the next.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { flushPromises, mount } from '@vue/test-utils'
import { defineComponent, h, ref, shallowRef } from 'vue'
import type { FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { toasts } from '@/core/telling/toasts.ts'
import SelectionBar from './SelectionBar.vue'
import { useFilters } from './useFilters.ts'
import { useFocus } from './useFocus.ts'
import { useSelection } from './useSelection.ts'

const media = (name: string, fields: Partial<FileRecord>): FileRecord => ({ $path: `p/${name}`, ...fields })
const medias = [
  media('a', { $type: 'image', $origin: 'capture', keywords: ['sun', 'sea'], fav: true }),
  media('b', { $type: 'image', $origin: 'collect', keywords: ['sea'], $authors: ['authors/ana'] }),
  media('c', { $type: 'pdf', $origin: 'collect' }),
]
/**
 * Cuts off `p/`, which has two characters.
 */
const names = (files: FileRecord[]) => files.map(({ $path }) => $path.slice(2)).join('')

// Where types are prescribed, the chosen type does not count: `pdf` chosen with `image` allowed
// still shows a and b. `all` prescribes nothing.
test.each([
  [{}, undefined, 'abc'],
  [{ keyword: 'sea' }, undefined, 'ab'],
  [{ keyword: 'sea', origin: 'collect' }, undefined, 'b'],
  [{ type: 'pdf' }, undefined, 'c'],
  [{ type: 'pdf' }, 'all', 'c'],
  [{ type: 'pdf' }, 'image', 'ab'],
  [{}, ['pdf', 'text'], 'c'],
  [{ fav: true }, undefined, 'a'],
  [{ author: 'authors/ana' }, undefined, 'b'],
])('the filter %j, where %j are wanted, shows %s', (change, allowed, shown) => {
  const filter = useFilters({ medias: () => medias, allowed_types: () => allowed })
  filter.choose(change)
  expect(names(medias.filter(filter.isWanted))).toBe(shown)
})

test('choices tell how many medias they hold, whatever is filtered', () => {
  const filter = useFilters({ medias: () => medias, allowed_types: () => undefined })
  filter.choose({ type: 'pdf' })
  // Only c is wanted now and it has no keywords, yet a and b still count: one has `sun`, both have
  // `sea`.
  expect(filter.offered.value.keyword.map(({ text }) => text)).toEqual(['all_keywords', 'sun (1)', 'sea (2)'])
  expect(filter.offered.value.origin.filter(({ disabled }) => disabled).map(({ key }) => key)).toEqual([
    'make',
    'publish',
  ])
})

test('what somebody else removes is no longer selected', () => {
  // The list is replaced as a whole below, which is the change that a `shallowRef` notices.
  const files = shallowRef(medias)
  const selection = useSelection({ medias: () => files.value, starts_on: false })
  selection.set(medias.slice(0, 2), true)
  files.value = medias.slice(1)
  expect(names(selection.selected.value)).toBe('b')
  expect(selection.batch_mode.value).toBe(true)
  // Holds only if every media given is selected, and here just b is.
  expect(selection.areSelected(medias)).toBe(false)
})

test('medias keep the order in which they were ticked, and a group begins with its oldest', () => {
  const newest_first = ['e', 'd', 'c', 'b', 'a'].map((name) => media(name, {}))
  // `day` is b and a, newest first like the whole list.
  const [e, d, c, ...day] = newest_first as [FileRecord, FileRecord, FileRecord]
  const selection = useSelection({ medias: () => newest_first, starts_on: true })
  for (const ticked of [[d], day, [e], [c]]) selection.set(ticked, true)
  // The group b, a was ticked in one go and is turned round to a, b; the groups themselves stay in
  // the order of ticking.
  expect(names(selection.selected.value)).toBe('dabec')
  selection.selectOnly(newest_first)
  expect(names(selection.selected.value)).toBe('abcde')
})

let wrapper: ReturnType<typeof mount>
// Runs after tests that mount no `wrapper` too, hence the `?.`.
afterEach(() => wrapper?.unmount())

// In the third column `undefined` means that `change` is not called, and an empty string that it
// is called with `undefined`, which closes the media.
test.each([
  ['a', 'ArrowRight', 'b', 'first'],
  ['b', 'z', 'a', 'none'],
  ['c', 's', undefined, 'last'],
  ['b', 'Escape', '', 'none'],
])('with media %s open, %s leads to "%s"', (open, key, next, position) => {
  const change = vi.fn()
  let focus: ReturnType<typeof useFocus>
  // `useFocus` registers hooks for mounting and unmounting, so it has to be called in the setup of
  // a component.
  const library = defineComponent(() => {
    const element = ref<HTMLElement | null>(null)
    focus = useFocus({
      medias: ref(medias),
      shown: ref(medias),
      focused_name: () => open,
      change,
      library: element,
      rows: ref(null),
    })
    return () => h('div', { ref: element }, [h('input')])
  })
  // Events reach the listener on the document only from elements that are attached to it.
  wrapper = mount(library, { attachTo: document.body })
  expect(focus!.position_in_list.value).toBe(position)
  const press = (target: Element) => target.dispatchEvent(new KeyboardEvent('keyup', { key, bubbles: true }))
  // A key typed into a field belongs to that field and must not move the focus.
  press(wrapper.get('input').element)
  expect(change).not.toHaveBeenCalled()
  press(wrapper.element)
  if (next === undefined) expect(change).not.toHaveBeenCalled()
  else expect(change).toHaveBeenCalledExactlyOnceWith(next || undefined)
})

// If only some medias can be removed, the success is told but `removed` is not emitted, so the
// selection stays.
test.each([
  ['all of them', { success: ['a', 'b'], failed: [] }, ['media_removed'], 1],
  ['one of them', { success: ['a'], failed: [{ meta_filename: 'b', code: 'EBUSY' }] }, ['media_removed'], 0],
  ['none for want of a line', { code: 'ERR_NETWORK' }, ['couldnt_remove\nconnection_lost_in'], 0],
])('a selection ends once %s can be removed', async (_which, answer, messages, ends) => {
  // One array is shared by the whole module, so it is emptied in place.
  toasts.length = 0
  vi.spyOn(api, 'deleteItems').mockImplementation(async () => {
    // Only the lost connection has `code` at the top; in the partial failure it sits within
    // `failed`.
    if ('code' in answer) throw answer
    return answer
  })
  const RemoveMenu = defineComponent({ emits: ['remove'], render: () => h('i') })
  const stubs = { RemoveMenu, DuplicateMedia: true, 'b-icon': true }
  const bar = mount(SelectionBar, { props: { selected: medias.slice(0, 2) }, global: { stubs } })
  bar.findComponent(RemoveMenu).vm.$emit('remove')
  await flushPromises()
  expect(toasts.map(({ message }) => message)).toEqual(messages)
  expect(bar.emitted('removed') ?? []).toHaveLength(ends)
})
