/*
 * Runs the translation tool for Italian on made-up texts, which replace the search for missing
 * translations while the rest of the i18n module stays real. `openTool` mounts it and returns
 * helpers to press buttons and read the listed keys. The drafts go through the browser's real
 * storage, which is cleared before each test.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import TranslationTool from './TranslationTool.vue'

/**
 * `vi.mock` is moved above the imports, so what its factory uses must be hoisted too. Tests
 * replace `value` and keep the object.
 */
const texts = vi.hoisted(() => ({ value: {} as Record<string, Record<string, string>> }))
vi.mock('@/core/i18n/index.ts', async (original) => ({
  ...(await original<object>()),
  findMissingTranslations: async () => texts.value,
}))

/** While no catalogue is loaded, every text shows as its key. */
async function openTool() {
  const tool = mount(TranslationTool, {
    props: { code: 'it' },
    global: { stubs: { teleport: true, transition: false, BIcon: true } },
  })
  await flushPromises()
  const press = async (text: string) => {
    await tool
      .findAll('button')
      .find((button) => button.text() === text)!
      .trigger('click')
    await flushPromises()
  }
  const keys = () => tool.findAll('._entries > li > strong').map((key) => key.text())
  return { tool, press, keys }
}

beforeEach(() => {
  localStorage.clear()
  texts.value = Object.fromEntries(
    Array.from({ length: 120 }, (_, number) => [`key_${number}`, { fr: 'oui', en: 'yes' }]),
  )
})

test('lists what the language lacks in pages of 50; an empty text counts as there', async () => {
  // An empty Italian text is still a text: 120 of the 121 keys are lacking, which leaves 20 for
  // the third page.
  texts.value.empty = { en: '', it: '' }
  const { press, keys } = await openTool()
  expect(keys()).toHaveLength(50)
  await press('3')
  expect(keys()).toEqual(Array.from({ length: 20 }, (_, number) => `key_${100 + number}`))
})

test('a draft leaves the list, stays on this device and comes back to be changed', async () => {
  texts.value = { hello: { en: 'Hello' } }
  // Stored drafts that can't be parsed count as none, and the next draft overwrites them.
  localStorage.setItem('translations_to_share', 'not JSON')
  const { tool, press, keys } = await openTool()
  await press('translate')
  const field = tool.get('[role=dialog] input')
  // The spaces around the word are gone once it is stored.
  await field.setValue(' Ciao ')
  await field.trigger('keydown', { key: 'Enter' })
  expect(keys()).toEqual([])
  expect(JSON.parse(localStorage.getItem('translations_to_share')!)).toEqual({ it: { hello: 'Ciao' } })

  // With the box unticked, the drafted key can be opened again, and its field starts with the
  // draft.
  await tool.get('input[type=checkbox]').setValue(false)
  await press('edit_translation')
  expect((tool.get('[role=dialog] input').element as HTMLInputElement).value).toBe('Ciao')
})
