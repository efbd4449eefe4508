/*
 * Checks that a row with an open dialog survives changes of the list around it, typed words
 * included. The observer is a stub that never reports, so the list never grows past the rows it
 * draws at first.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import BaseModal2 from '../dialogs/BaseModal2.vue'
import { settle, show } from '../test-page.ts'
import PinnedNonpinnedFolder from './PinnedNonpinnedFolder.vue'

const folders = (...names: string[]) => names.map((name) => ({ $path: name }))
/**
 * With these in front, a stands at place 40, far beyond the 24 rows drawn at first, so only its
 * use can keep it on the page.
 */
const many = Array.from({ length: 40 }, (_, place) => `n${place}`)
const shown = ref(folders())

beforeEach(() => {
  shown.value = folders('a', 'b')
  const observer = { observe() {}, unobserve() {}, disconnect() {} }
  // A plain function, since an arrow function can't be called with new; the object it returns
  // becomes the result.
  vi.stubGlobal('IntersectionObserver', function () {
    return observer
  })
})

/** A card with a dialog of its own, in which somebody types. */
const Card = defineComponent({
  props: { name: { type: String, required: true } },
  setup(props) {
    const is_open = ref(false)
    return () => [
      h('button', { id: props.name, onClick: () => (is_open.value = !is_open.value) }),
      is_open.value && h(BaseModal2, () => h('input', { id: 'words' })),
    ]
  },
})

const words = () => document.querySelector<HTMLInputElement>('#words')
const card = (name: string) => document.getElementById(name)

test.each([
  ['others put 40 before it', [...many, 'a']],
  ['a filter hides it', many],
  ['nothing else is left', []],
])('a dialog keeps its words when %s, and its row goes after it', async (_what, names) => {
  const slots = { default: ({ item }: { item: { $path: string } }) => h(Card, { name: item.$path }) }
  await show(() => h(PinnedNonpinnedFolder, { folders: shown.value }, slots))
  card('a')!.click()
  await settle()
  words()!.value = 'once upon'
  shown.value = folders(...names)
  await settle()
  expect(words()?.value).toBe('once upon')

  // The button of the same card closes the dialog. Nothing holds the row then, and it goes in all
  // three cases.
  card('a')!.click()
  await settle()
  expect([words(), card('a')]).toEqual([null, null])
})
