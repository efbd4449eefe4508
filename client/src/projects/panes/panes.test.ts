/*
 * Tests the bar of panes, the dialog that hides panes and the publish pane by mounting them, and
 * `setItem` on its own. The bar takes its panes as a prop and answers a press or a hub message by
 * emitting `update:panes`, whose last value the tests compare. Timers are fake, except in the
 * dialog's test, so that the flash of a button can be timed exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { mount } from '@vue/test-utils'
import { nextTick } from 'vue'
import { hub } from '@/core/hub.ts'
import { app_infos } from '@/core/page/app-infos.ts'
import { root } from '@/core/root.ts'
import { kitComponents } from '@/kit/global-components.ts'
import { button, settle, show } from '@/kit/test-page.ts'
import PaneList2 from './PaneList2.vue'
import PaneListModal from './PaneListModal.vue'
import PublierPane from './PublierPane.vue'
import { setItem, type Pane, type PaneType } from './pane-list.ts'

const project = { $path: 'spaces/a/projects/b', title: 'B' }
/**
 * Equal shares of 100 percent: two panes get 50 each.
 */
const panes = (...types: PaneType[]): Pane[] => types.map((type) => ({ type, size: 100 / types.length }))

beforeEach(() => {
  root.mobile_breakpoint = 0
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  app_infos.instance_meta.enable_chats = false
})

function bar(open: Pane[], disabled_panes: string[] = []) {
  const props = { panes: open, project: { ...project, disabled_panes }, can_edit: true }
  const wrapper = mount(PaneList2, { props, global: { components: kitComponents } })
  return {
    wrapper,
    press: (name: string) => wrapper.get(`[aria-label="${name}"]`).trigger('click'),
    emitted: () => wrapper.emitted('update:panes')?.at(-1)?.[0],
  }
}

// Adding shares the width anew, closing leaves the others' sizes as they are, and a plain name
// opens that pane alone or closes it when it is open already. A disabled pane that is still open
// sorts before the offered ones. When the only pane left had size 0, it gets 20, or it would stay
// without any width.
test.each([
  ['add – make', panes('capture', 'publish'), [], panes('capture', 'make', 'publish')],
  [
    'close – make',
    panes('capture', 'make', 'publish'),
    [],
    panes('capture', 'make', 'publish').filter(({ type }) => type !== 'make'),
  ],
  ['make', panes('capture', 'publish'), [], panes('make')],
  ['capture', panes('capture', 'publish'), [], [{ type: 'publish', size: 50 }]],
  ['add – publish', panes('collect'), ['collect'], panes('collect', 'publish')],
  [
    'close – make',
    [
      { type: 'make', size: 50 },
      { type: 'publish', size: 0 },
    ],
    [],
    [{ type: 'publish', size: 20 }],
  ],
] as [string, Pane[], string[], Pane[]][])(
  'pressing "%s" with %j open',
  async (name, open, disabled, expected) => {
    const { press, emitted } = bar(open, disabled)
    await press(name)
    expect(emitted()).toEqual(expected)
  },
)

test('a pane asked for by another screen comes alone, with what is open in it', () => {
  const { emitted } = bar(panes('collect', 'publish'))
  hub.emit('pane.replacePane', { type: 'make', make: 'montage' })
  expect(emitted()).toEqual([{ type: 'make', make: 'montage', size: 100 }])
})

test('a button flashes for two seconds after the last thing that joined its pane', async () => {
  const { wrapper } = bar(panes('publish'))
  const count = () => wrapper.find('._count').exists()
  hub.emit('pane.animate', 'collect')
  vi.advanceTimersByTime(1500)
  hub.emit('pane.animate', 'collect')
  // This is 3400 ms after the first message but only 1900 after the second: the flash is still on,
  // so the second must have restarted the two seconds. The next 100 ms complete them.
  vi.advanceTimersByTime(1900)
  await nextTick()
  expect(count()).toBe(true)
  vi.advanceTimersByTime(100)
  await nextTick()
  expect(count()).toBe(false)
})

test.each([
  [{ focus: 'a' }, 'focus', 'a', {}],
  [{ focus: 'a' }, 'focus', 'b', { focus: 'b' }],
  [{ edit_graphics: true }, 'edit_graphics', false, {}],
])('%j given %s %s keeps %j', (open, key, value, kept) => {
  const pane: Pane = { type: 'collect', ...open }
  setItem(pane, key, value)
  expect(pane).toEqual({ type: 'collect', ...kept })
})

test('the options hide panes for everyone, in their own order', async () => {
  vi.useRealTimers()
  const wrapper = await show(PaneListModal, { project, disabled_panes: ['chats', 'make'], can_edit: true })
  const box = (place: number) => document.querySelectorAll<HTMLInputElement>('input[type=checkbox]')[place]!
  // Nothing has changed yet, so there is nothing to save.
  expect(button('save')!.disabled).toBe(true)
  box(0).click()
  await settle()
  button('save')!.click()
  // Box 0 is `capture`, the first of `allTypes`, and it comes before `make` in that order too.
  // `chats` drops out, since chats are not enabled here.
  expect(wrapper.emitted('updateDisabledPanes')).toEqual([[['capture', 'make']]])
})

test('Back from one publication to another shows the other', async () => {
  // It reads its publication once, when it opens.
  const PublicationOpen = {
    props: ['publication_slug'],
    // Destructuring reads the prop once, so this component would go on showing `bees` if Vue
    // reused it; only a fresh instance can show `ants`.
    setup({ publication_slug }: { publication_slug: string }) {
      return () => publication_slug
    },
  }
  const wrapper = mount(PublierPane, {
    props: { project, pane_infos: { type: 'publish', folder: 'bees' }, can_edit: true },
    global: { components: { PublicationOpen } },
  })
  await wrapper.setProps({ pane_infos: { type: 'publish', folder: 'ants' } })
  expect(wrapper.text()).toBe('ants')
})
