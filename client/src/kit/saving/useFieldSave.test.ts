import { beforeEach, describe, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref, type EffectScope } from 'vue'
import type { FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { settle } from '../test-page.ts'
import { useFieldSave, type FieldSaveOptions } from './useFieldSave.ts'

let scope: EffectScope

/** A folder with one field, stored by a server that answers when it is told to. */
function field(options: Partial<FieldSaveOptions<string>> = {}) {
  const stored = ref('old')
  const requests: {
    value: string
    known?: unknown
    succeed: () => Promise<void>
    fail: (code: string) => Promise<void>
  }[] = []
  vi.spyOn(api, 'updateMeta').mockImplementation(
    ({ new_meta, known }) =>
      new Promise((resolve, reject) => {
        const value = new_meta.title as string
        requests.push({
          value,
          known: known?.title,
          succeed() {
            stored.value = value
            resolve({ status: 'ok', changed_data: new_meta })
            return settle()
          },
          fail(code) {
            reject({ code })
            return settle()
          },
        })
      }),
  )
  const save = scope.run(() =>
    useFieldSave({
      stored: () => stored.value,
      path: () => 'spaces/a',
      fields: (title) => ({ title }),
      ...options,
    }),
  )!
  return { stored, requests, ...save }
}

beforeEach(() => {
  scope = effectScope()
  toasts.length = 0
  return () => scope.stop()
})

describe('a value that arrives from elsewhere', () => {
  test('replaces an untouched draft, spares a touched one, and is never sent', async () => {
    const { stored, draft, touched, cancel, requests } = field()
    stored.value = 'from a neighbour'
    await nextTick()
    expect(draft.value).toBe('from a neighbour')

    draft.value = 'half typ'
    stored.value = 'from another'
    await nextTick()
    expect([draft.value, touched.value]).toEqual(['half typ', true])

    cancel()
    expect([draft.value, touched.value]).toEqual(['from another', false])
    expect(requests).toEqual([])
  })
})

describe('saving', () => {
  test('sends quick changes one after the other and keeps showing the last', async () => {
    const { stored, draft, saving, save, requests } = field()
    save('first')
    save('second')
    await settle()
    expect(requests.map(({ value }) => value)).toEqual(['first'])

    await requests[0]!.succeed()
    expect([draft.value, saving.value]).toEqual(['second', true])
    await requests[1]!.succeed()
    expect([draft.value, saving.value, stored.value]).toEqual(['second', false, 'second'])

    stored.value = 'later'
    await nextTick()
    expect(draft.value).toBe('later')
  })

  test('leaves the editor open for whoever typed on while the answer was under way', async () => {
    const { draft, is_editing, edit, save, touched, requests } = field()
    edit()
    save('new')
    await settle()
    draft.value = 'new and more'
    await requests[0]!.succeed()
    expect([draft.value, is_editing.value, touched.value]).toEqual(['new and more', true, true])
    save()
    await settle()
    await requests[1]!.succeed()
    expect(is_editing.value).toBe(false)
  })

  test('shows what the server made of the value', async () => {
    const { stored, draft, touched, save, requests } = field()
    save('  new ')
    await settle()
    requests[0]!.succeed()
    stored.value = 'new'
    await settle()
    expect([draft.value, touched.value]).toEqual(['new', false])
  })

  test('asks before it replaces what somebody else wrote since the dialog opened, each time anew', async () => {
    const { stored, draft, theirs, is_editing, edit, save, requests } = field({ keep_draft: true })
    const read = vi.spyOn(api, 'getFolder')
    edit()
    draft.value = 'mine'
    for (const written of ['theirs', 'theirs again']) {
      stored.value = written
      read.mockResolvedValue({ $path: 'spaces/a', title: written } as FolderRecord)
      const is_stored = save()
      await settle()
      await requests.at(-1)!.fail('changed_meanwhile')
      expect([await is_stored, theirs.value, draft.value]).toEqual([false, written, 'mine'])
    }
    expect(requests.map(({ known }) => known)).toEqual(['old', 'theirs'])
    expect([is_editing.value, toasts]).toEqual([true, []])

    save()
    await settle()
    await requests.at(-1)!.succeed()
    expect([requests.length, stored.value, is_editing.value, theirs.value]).toEqual([3, 'mine', false, ''])
  })

  test('asks nothing where nobody wrote anything, or the same', async () => {
    const { draft, edit, save, requests } = field({ stored: () => 'Untitled' })
    for (const title of ['', 'mine']) {
      vi.spyOn(api, 'getFolder').mockResolvedValue({ $path: 'spaces/a', title } as FolderRecord)
      edit()
      draft.value = 'mine'
      const is_stored = save()
      await settle()
      await requests.at(-1)!.fail('changed_meanwhile')
      await requests.at(-1)!.succeed()
      expect(await is_stored).toBe(true)
    }
  })

  test('knows what is stored behind what it shows', async () => {
    api.store['spaces/a'] = { $path: 'spaces/a', title: 'custom' } as FolderRecord
    const { edit, save, requests } = field({ stored: () => 'The words of an older field' })
    edit()
    save('mine')
    await settle()
    await requests[0]!.succeed()
    delete api.store['spaces/a']
    expect(requests.map(({ known }) => known)).toEqual(['custom'])
  })

  test.each([
    [{}, 'old', false, ['couldntbesaved\nname_taken']],
    [{ keep_draft: true, explain: () => 'Taken' }, 'new', true, ['Taken']],
  ])('says that it failed: %o', async (options, shown, still_editing, messages) => {
    const { draft, is_editing, edit, save, requests } = field(options)
    edit()
    const is_stored = save('new')
    await settle()
    await requests[0]!.fail('unique_field_taken')
    expect(await is_stored).toBe(false)
    expect([draft.value, is_editing.value]).toEqual([shown, still_editing])
    expect(toasts.map(({ message }) => message)).toEqual(messages)
  })
})

test('the browser asks before it leaves a half-written value, or one on its way', async () => {
  const asks = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  const { draft, edit, save, requests } = field()
  edit()
  expect(asks()).toBe(false)
  draft.value = 'half typ'
  expect(asks()).toBe(true)
  save()
  await settle()
  expect(asks()).toBe(true)
  await requests[0]!.succeed()
  expect(asks()).toBe(false)
})
