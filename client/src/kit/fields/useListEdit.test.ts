/*
 * Checks that edits to the shown entries leave a filtered-out one alone.
 */
import { expect, test } from 'vitest'
import { ref } from 'vue'
import { useListEdit } from './useListEdit.ts'

test('entries that are not shown keep their places', () => {
  const list = ref(['a', 'hidden', 'b', 'c'])
  const { shown, add, remove, move } = useListEdit(list, (entry) => entry !== 'hidden')

  // Shown are a, b, c; the move makes them c, a, b, dealt out around slot 1.
  move(2, 0)
  expect(list.value).toEqual(['c', 'hidden', 'a', 'b'])

  add('d', 'a', 'd')
  expect(list.value).toEqual(['c', 'hidden', 'a', 'b', 'd'])

  remove('a')
  expect(shown.value).toEqual(['c', 'b', 'd'])
  expect(list.value).toContain('hidden')
})
