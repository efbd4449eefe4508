import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import type { Fields, FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { wait } from '@/core/values/wait.ts'
import { without } from '../lists/order.ts'
import { settle } from '../test-page.ts'
import { changeMeta } from './change-meta.ts'
import { listField, useStepSave } from './useStepSave.ts'

/** A folder with a list that the server keeps; the screen hears of changes only by `notice`. */
function folder(names: string[]) {
  const server: Fields = { pins: names }
  const on_screen = shallowRef(names)
  const updateMeta = vi.spyOn(api, 'updateMeta').mockImplementation(async ({ new_meta, known }) => {
    if (JSON.stringify(known!.pins) !== JSON.stringify(server.pins)) throw { code: 'changed_meanwhile' }
    Object.assign(server, new_meta)
    return { status: 'ok', changed_data: new_meta }
  })
  vi.spyOn(api, 'getFolder').mockImplementation(async () => ({ ...server }) as FolderRecord)
  const list = effectScope().run(() =>
    useStepSave<readonly string[]>({
      path: () => 'spaces/a',
      ...listField(
        () => 'pins',
        () => on_screen.value,
      ),
    }),
  )!
  const notice = () => (on_screen.value = server.pins as string[])
  return { ...list, server, notice, updateMeta }
}

const add = (name: string) => (names: readonly string[]) => [...names, name]

beforeEach(() => (toasts.length = 0))

test('quick changes show at once and are saved one upon the other', async () => {
  const { value, saving, change, server, updateMeta } = folder(['a'])
  change(add('b'))
  change(add('c'))
  change(() => undefined)
  expect([value.value, saving.value]).toEqual([['a', 'b', 'c'], true])
  await settle()
  expect([server.pins, saving.value, updateMeta.mock.calls.length]).toEqual([['a', 'b', 'c'], false, 2])
})

test('a change joins what somebody else saved first', async () => {
  const { value, change, server, notice } = folder(['a'])
  server.pins = ['a', 'theirs']
  change(add('mine'))
  await settle()
  expect(server.pins).toEqual(['a', 'theirs', 'mine'])
  expect(value.value).toEqual(server.pins)

  server.pins = ['theirs']
  notice()
  await settle()
  expect(value.value).toEqual(['theirs'])
})

test('what others save before the answer comes stays on the screen', async () => {
  const { value, change, server, notice, updateMeta } = folder(['a'])
  updateMeta.mockImplementationOnce(async ({ new_meta }) => {
    server.pins = [...(new_meta.pins as string[]), 'theirs']
    notice()
    await settle()
    return { status: 'ok', changed_data: new_meta }
  })
  await change(add('mine'))
  expect(value.value).toEqual(['a', 'mine', 'theirs'])
})

test('a failed change goes from the screen, the others stay', async () => {
  const { value, change, server, updateMeta } = folder(['a'])
  updateMeta.mockRejectedValueOnce({ code: 'not_allowed' })
  change(add('b'))
  change(add('c'))
  await settle()
  expect([value.value, server.pins]).toEqual([
    ['a', 'c'],
    ['a', 'c'],
  ])
  expect(toasts.map(({ message }) => message)).toEqual(['couldntbesaved\naction_not_allowed'])
})

test('what is removed waits for no change that does, unless it is the one that brings it', async () => {
  const { value, change, server, notice, updateMeta } = folder(['a', 'b'])
  const save = updateMeta.getMockImplementation()!
  let line = Promise.resolve()
  updateMeta.mockImplementation((request) => line.then(() => save(request)).finally(notice))
  let mendLine = () => {}
  line = new Promise((resolve) => (mendLine = resolve))
  change(add('new'))
  await settle()
  line = Promise.resolve()
  for (const name of ['a', 'new']) change(without(name), { removes: true })
  await settle()
  expect([server.pins, value.value]).toEqual([['b'], ['b']])
  mendLine()
  await settle()
  expect([server.pins, value.value]).toEqual([['b'], ['b']])
})

test('a class that adds at once gets through without trying hundreds of times', async () => {
  const { server, updateMeta } = folder([])
  const save = updateMeta.getMockImplementation()!
  let turn = Promise.resolve()
  // one after the other, as the server does
  updateMeta.mockImplementation((request) => {
    const saved = turn.then(() => wait(3)).then(() => save(request))
    turn = saved.then(
      () => {},
      () => {},
    )
    return saved
  })
  const names = Array.from({ length: 30 }, (_, child) => `page ${child}`)
  const addTo = (name: string) => (stored: Fields) => ({ pins: [...(stored.pins as string[]), name] })
  await Promise.all(
    names.map((name) => changeMeta({ path: 'spaces/a', known: { pins: [] }, change: addTo(name) })),
  )
  expect((server.pins as string[]).toSorted()).toEqual(names.toSorted())
  expect(updateMeta.mock.calls.length).toBeLessThan(250)
})
