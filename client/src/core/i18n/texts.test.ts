/*
 * Compares each catalogue with the English one after withSites has put an example address into the
 * texts. faults() returns the mismatches of one text, and the test gathers them over a whole
 * catalogue, so one run names every wrong key. Keys that a translation leaves out are not visited.
 * Further tests cover texts without site addresses, French spacing and the login label.
 */
import { expect, test } from 'vitest'
import { no_sites, type Sites } from '#common/app_infos.ts'
import { en } from './en/index.ts'
import { fr } from './fr/index.ts'
import { it } from './it/index.ts'
import { withSites } from './own-sites.ts'

const home = 'https://a.example/'
const sites: Sites = { program: home, maker: home, forum: home, source: home, versions: home }

const allowedMarkup =
  /<\/?(b|i|sup|ul|li)>|<br>|<a href="https:[^"<>]+" target="_blank"( title="[^"<>]+")?>|<\/a>|&nbsp;/g

const forms = (text: string) => text.split('|').length
/**
 * Order and repeats don't count: "{b} {a} {b}" gives {a}, {b}.
 */
const names = (text: string) => [...new Set(text.match(/\{\w+\}/g))].sort()
/**
 * search() ignores the lastIndex that a global pattern keeps; test() would start where the last
 * match ended.
 */
const hasMarkup = (text: string) => text.search(allowedMarkup) >= 0

/** What would break on screen: a value that stays out, a form never chosen, a tag read as text. */
function faults(key: string, text: string) {
  const text_of_en = en[key as keyof typeof en] as string | undefined
  if (text_of_en === undefined) return ['English lacks this key']
  const english = withSites(text_of_en, sites)
  // A translation of this key needs two forms and {count}, whatever English has; the English text
  // itself is compared as usual.
  const pluralElsewhere = key === 'hide_already_present_medias' && text !== english
  const found = []
  if (String(names(text)) !== String(pluralElsewhere ? ['{count}'] : names(english)))
    found.push('placeholders')
  if (forms(text) !== (pluralElsewhere ? 2 : forms(english)) || forms(text) > 3) found.push('plural forms')
  // Whatever is left after the allowed tags are cut out is a fault, such as an em tag or a link
  // without https.
  if (/[<>]|&\w+;/.test(text.replace(allowedMarkup, ''))) found.push('markup')
  if (hasMarkup(text) && !hasMarkup(english)) found.push('markup where English has none')
  return found
}

test.each([
  ['English', en],
  ['French', fr],
  ['Italian', it],
])('every %s text fits the screens that show it', (_language, catalogue) => {
  const wrong = Object.entries(catalogue).flatMap(([key, text]) =>
    faults(key, withSites(text, sites)).map((fault) => `${key}: ${fault}`),
  )
  expect(wrong).toEqual([])
})

test('where the settings name no site of the program, its words stand without a link', () => {
  const texts = [en, fr, it].flatMap((texts) => Object.values(texts)).filter((text) => text.includes('⟦'))
  expect(texts.map((text) => withSites(text, sites)).join()).not.toContain('⟦')
  expect(texts.map((text) => withSites(text, no_sites)).join()).not.toMatch(/⟦|<a|href|undefined/)
  const { check_out_deveruz: advice, about_tresk_txt: about } = en
  expect(withSites(advice, sites)).toContain(
    'Please go to <a href="https://a.example/" target="_blank">a.example</a>.',
  )
  expect(withSites(about, no_sites)).toMatch(/Vintral Works. .+ on the forum\.$/)
})

test('no line of French begins with one of its signs: the space before them is a fixed one', () => {
  // This finds ordinary spaces only; a fixed space before the sign passes.
  expect(Object.keys(fr).filter((key) => / [:;?!»]/.test(fr[key as keyof typeof fr]))).toEqual([])
})

test.each([en, fr, it])(
  'the welcome page names the login button as the button does ($current_lang_name)',
  (catalogue) => {
    expect(catalogue.admins_edit_text_here).toContain(`<i>${catalogue.login}</i>`)
  },
)
