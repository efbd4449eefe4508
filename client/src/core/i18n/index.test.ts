/*
 * Checks how the program picks its first language, finds and fills in texts, and behaves when a
 * language can't be loaded. Each test calls visit for a fresh module, then loads a language
 * through i18n or changeLocale before reading texts.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'

/** Each test visits the page anew: the module keeps its language and catalogues for a whole visit. */
async function visit({ stored, browser = 'en-GB' }: { stored?: string; browser?: string } = {}) {
  // Without this, the import below would return the module already loaded, with the previous
  // test's language.
  vi.resetModules()
  localStorage.clear()
  if (stored) localStorage.setItem('language', stored)
  vi.spyOn(navigator, 'language', 'get').mockReturnValue(browser)
  return import('./index.ts')
}

beforeEach(() => void vi.restoreAllMocks())

// An unsupported stored language gives way to the browser's, of which the part before the hyphen
// counts: "fr-BE" starts in French. Capital "FR" isn't recognised and ends in English.
test.each([
  { stored: 'it', browser: 'fr-FR', starts: 'it' },
  { stored: 'de', browser: 'fr-BE', starts: 'fr' },
  { browser: 'it-IT', starts: 'it' },
  { browser: 'es-ES', starts: 'en' },
  { browser: 'FR', starts: 'en' },
])('stored $stored, browser $browser: starts in $starts', async ({ starts, ...visitor }) => {
  const { i18n, language } = await visit(visitor)
  await i18n()
  expect([language.value, localStorage.getItem('language'), document.documentElement.lang]).toEqual([
    starts,
    starts,
    starts,
  ])
})

describe('texts', () => {
  test('change with the language, fall back to English, else show their key', async () => {
    const { changeLocale, t, tValue } = await visit()
    // No catalogue is loaded yet, so the key itself comes back.
    expect(t('remove')).toBe('remove')
    await changeLocale('it')
    expect(t('remove')).toBe('Elimina')
    expect(t('today')).toBe('Today')
    expect(t('hero_image_instr')).toBe('')
    expect(tValue('math', 'di_')).toBe('Matematica')
    expect(tValue('carreau')).toBe('carreau')
    // Every object inherits a "constructor"; the lookup must accept a catalogue's own keys alone.
    expect(tValue('constructor')).toBe('constructor')
  })

  // Zero has its own form where a text offers three, and otherwise takes the plural.
  test.each([
    [0, 'No image', '0 messages', 'Pinned topics'],
    [1, '1 image', '1 message', 'Pinned topic'],
    [5, '5 images', '5 messages', 'Pinned topics'],
  ])('take the form for %i', async (count, images, messages, pinned) => {
    const { changeLocale, t } = await visit()
    await changeLocale('en')
    expect(t('x_images', { count })).toBe(images)
    expect(t('message_count', { count })).toBe(messages)
    expect(t('topics_pinned', { count })).toBe(pinned)
  })

  test('shown as markup keep their own tags and escape what is put into them', async () => {
    const { changeLocale, tMarkup } = await visit()
    await changeLocale('en')
    // The second value looks like a placeholder, to prove that inserted values aren't filled in
    // again.
    const text = tMarkup('recovery_mail_sent_to', { account_name: '<img src=x>', email: '{account_name}' })
    expect(text).toContain('<b>&#60;img src=x&#62;</b>')
    expect(text).toContain('<b>{account_name}</b>')
    expect(tMarkup('<script>')).toBe('&#60;script&#62;')
  })
})

test('a language whose texts do not load changes nothing', async () => {
  const { changeLocale, findMissingTranslations, language, t } = await visit()
  await changeLocale('en')
  vi.doMock('./it/index.ts', () => {
    throw new Error('offline')
  })
  await expect(changeLocale('it')).rejects.toThrow()
  expect([language.value, localStorage.getItem('language'), t('remove')]).toEqual(['en', 'en', 'Delete'])
  const found = await findMissingTranslations()
  // Italian failed to load and is left out, without losing the others.
  expect(Object.keys(found.remove!)).toEqual(['fr', 'en'])
  // Restoring spies doesn't undo a module mock, so it is removed here.
  vi.doUnmock('./it/index.ts')
})
