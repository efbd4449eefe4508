/*
 * Tests the folder lists at two levels. The functions that sort, search and filter get plain
 * records made by `folder`, while the components are mounted with a router whose history lives in
 * memory. The page filters are checked through the address that they write, and the stored list
 * settings are cleared before each test of the whole list, as they would carry over to the next.
 */
import { mount } from '@vue/test-utils'
import { h, ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { beforeEach, describe, expect, it, test } from 'vitest'
import type { FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import BaseModal2 from '@/kit/dialogs/BaseModal2.vue'
import { kitComponents } from '@/kit/global-components.ts'
import { settle, show } from '@/kit/test-page.ts'
import FoldersList from './FoldersList.vue'
import FoldersListWithFilter from './FoldersListWithFilter.vue'
import { usePageFilters, type PageFilter } from './page-filters.ts'
import { passesFilter, searchedText, sortFolders } from './select-folders.ts'

const folder = (title: string, fields: object = {}): FolderRecord => ({
  $path: `f/${title}`,
  title,
  ...fields,
})

// Zoo is finished, so it leads both project lists, even by `$date_modified`, where it has no date
// at all. In a publication list the status doesn't count, and by creation date Zoo goes last as
// the oldest.
test.each([
  ['project', 'alphabetical', ['Zoo', 'Ant', 'bee']],
  ['publication', 'alphabetical', ['Ant', 'bee', 'Zoo']],
  ['publication', '$date_created', ['bee', 'Ant', 'Zoo']],
  ['project', '$date_modified', ['Zoo', 'Ant', 'bee']],
] as const)('a %s list in the order %s', (folder_type, order_key, titles) => {
  const folders = [
    folder('bee', { $date_created: '2025-03-01T00:00:00.000Z', $date_modified: '2025-03-01T00:00:00.000Z' }),
    folder('Ant', { $date_created: '2025-02-01T00:00:00.000Z', $date_modified: '2025-04-01T00:00:00.000Z' }),
    folder('Zoo', { $date_created: '2025-01-01T00:00:00.000Z', $status: 'finished' }),
  ]
  expect(sortFolders(folders, order_key, folder_type).map(({ title }) => title)).toEqual(titles)
})

test('a search reads what people wrote, not the markup around it', () => {
  // The closing tag and `&nbsp;` form one run that becomes a single space, so that `tres grand` is
  // found as two neighbouring words.
  const description = '<p>Un <strong>très</strong>&nbsp;grand pré</p>'
  const project = folder('Été', { description, keywords: ['Bois'], machines: 'none', materials: ['Fil'] })
  const text = searchedText(project, 'project')
  expect(['ete', 'tres grand', 'bois', 'fil'].every((words) => text.includes(words))).toBe(true)
  expect(text).not.toContain('strong')
  expect(searchedText(project, 'publication')).toBe('ete')
  expect(searchedText(folder('Odd', { description: ['a list'] }), 'project')).toContain('a list')
})

test('no description of somebody stops the search of all others', () => {
  const began = performance.now()
  // Each `<` could start a tag. The pattern gives up at the next `<`, so the time grows with the
  // length and not with its square.
  searchedText(folder('Arrows', { description: '<'.repeat(200_000) }), 'project')
  expect(performance.now() - began).toBeLessThan(2000)
})

test('a dialog opened from a card stays when others empty the list', async () => {
  const folders = ref([folder('a')])
  const card = () => h(BaseModal2, () => h('input', { id: 'words' }))
  await show(() => h(FoldersList, { folders: folders.value, empty_message: 'none' }, card))
  // Taken before the list empties: the very same input must still be in the document afterwards,
  // since a new one would have lost what was typed.
  const words = document.querySelector<HTMLInputElement>('#words')!
  folders.value = []
  await settle()
  expect(document.body.textContent).toContain('none')
  expect(words.isConnected).toBe(true)
})

test('filters test lists, texts and known people', () => {
  api.store.authors = [{ $path: 'authors/ana', name: 'Ana' }]
  const project = folder('a', {
    keywords: ['sun', 'moon'],
    level: 'beginner',
    $admins: ['authors/ana', 'authors/leo'],
  })
  // A list passes on a whole entry, so `su` doesn't match `sun`; a field that the folder lacks,
  // like `machines`, passes nothing.
  const passes = (filter_type: string, value: string) => passesFilter(project, { filter_type, value })
  expect(passes('keywords', 'sun')).toBe(true)
  expect(passes('keywords', 'su')).toBe(false)
  expect(passes('level', 'beginner')).toBe(true)
  expect(passes('machines', 'saw')).toBe(false)
  expect(passes('authors', 'authors/ana')).toBe(true)
  expect(passes('authors', 'authors/leo')).toBe(false) // nobody the client knows
})

const newRouter = () =>
  createRouter({ history: createMemoryHistory(), routes: [{ path: '/:any*', component: {} }] })

describe('the filters in the address', () => {
  async function open(address: string) {
    const router = newRouter()
    await router.push(address)
    // `usePageFilters` gets route and router by injection, which needs a component's setup.
    // Mounting runs that setup at once, so `page` is filled when `mount` returns.
    let page!: ReturnType<typeof usePageFilters>
    mount(
      { setup: () => void (page = usePageFilters()), render: () => null },
      { global: { plugins: [router] } },
    )
    return { page, route: router.currentRoute }
  }
  const sun: PageFilter = { filter_type: 'keywords', value: 'soleil levant' }

  it('come and go without touching the rest', async () => {
    const { page, route } = await open('/+s?other=1#event')
    await page.toggleFilter(sun)
    // The value is percent-encoded before the JSON is made, so its space arrives here as `%20`;
    // reading decodes it again.
    expect(route.value.query.pfilters).toBe('[{"filter_type":"keywords","value":"soleil%20levant"}]')
    await page.toggleFilter({ filter_type: '$status', value: 'finished' })
    expect(page.filters.value).toEqual([sun, { filter_type: '$status', value: 'finished' }])
    await page.toggleFilter(sun)
    await page.toggleFilter({ filter_type: '$status', value: 'finished' })
    // With the last filter gone `pfilters` itself leaves the address, while `other` and the hash
    // stay.
    expect(route.value.fullPath).toBe('/+s?other=1#event')
  })

  // These fail at different steps: no JSON, no list, entries without both texts, and a lone `%`,
  // at which `decodeURI` throws.
  it.each(['nonsense', '{}', '[null, 3, {"filter_type":"level"}]', '[{"filter_type":"level","value":"%"}]'])(
    'are none when they read %s',
    async (pfilters) => {
      const { page } = await open(`/?pfilters=${encodeURIComponent(pfilters)}`)
      expect(page.filters.value).toEqual([])
    },
  )
})

describe('the list', () => {
  beforeEach(() => localStorage.clear())

  async function list(folders: FolderRecord[], props: object = {}, address = '/') {
    const router = newRouter()
    await router.push(address)
    return mount(FoldersListWithFilter, {
      props: { folders, ...props },
      slots: { item: ({ item, view_mode }) => h('b', `${view_mode} ${item.title}`) },
      global: { plugins: [router], components: kitComponents },
    })
  }
  // Each card is a `b` with view mode and title, so one text tells both which folders are listed
  // and how.
  const shown = (page: Awaited<ReturnType<typeof list>>) => page.findAll('b').map((card) => card.text())

  it('is nothing but a sentence when there is no folder that the viewer may see', async () => {
    const page = await list([folder('secret', { $status: 'private' })], { empty_message: 'Nothing here' })
    expect(page.text()).toBe('Nothing here')
    expect(page.find('input, select, button').exists()).toBe(false)
  })

  it('is searched as one types, and next time looks as it was left', async () => {
    const folders = [folder('Élan'), folder('Loup')]
    const first = await list(folders)
    await first.get('input').setValue('ela')
    await first.get('[title=view_medium]').trigger('click')
    await expect.poll(() => shown(first)).toEqual(['medium Élan'])
    expect(shown(await list(folders))).toEqual(['medium Élan'])
    // Settings are stored per folder type, so a list of spaces starts with the default view and no
    // search.
    expect(shown(await list(folders, { folder_type: 'space' }))).toEqual(['tiny Élan', 'tiny Loup'])
  })

  it('offers a map when there is something to show on it', async () => {
    const offered = async (fields: object) =>
      (await list([folder('a'), folder('b', fields)])).find('[title=map]').exists()
    // Longitude 0 is a real place, so the number must not be taken for a missing one.
    expect(await offered({ $location: { longitude: 0, latitude: 48 } })).toBe(true)
    expect(await offered({ $location: {} })).toBe(false)
  })

  it('keeps to the event that the address names', async () => {
    const folders = [folder('a'), folder('b', { event_linked_slug: 'fete' })]
    expect(shown(await list(folders, {}, '/#fete'))).toEqual(['tiny b'])
  })

  it('shows a group of accounts for as long as the group exists', async () => {
    localStorage.setItem('folders_filter_by_group_author', '6B')
    const ana = { $path: 'authors/ana', title: 'Ana', group: ['6B'] }
    const leo = { $path: 'authors/leo', title: 'Leo' }
    expect(shown(await list([leo, ana], { folder_type: 'author' }))).toEqual(['tiny Ana'])
    // Nobody left is in `6B`. The remembered group must then be ignored, or the list would come
    // out empty.
    expect(shown(await list([leo], { folder_type: 'author' }))).toEqual(['tiny Leo'])
  })
})
