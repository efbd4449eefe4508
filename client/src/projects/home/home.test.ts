/*
 * Shows the outline of spaces, projects and publications over a stubbed `getFolders`, and holds
 * `isDark` against a few colours.
 */
import { expect, test, vi } from 'vitest'
import type { FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { show } from '@/kit/test-page.ts'
import AllContent from './AllContent.vue'
import { isDark } from './is-dark.ts'

test('the outline of everything leaves out what a visitor may not see', async () => {
  // Keyed by the path that is asked for; a path without an entry is answered with `undefined`.
  const lists: Record<string, Partial<FolderRecord>[]> = {
    spaces: [{ $path: 'spaces/a', title: 'Atelier' }],
    'spaces/a/projects': [
      { $path: 'spaces/a/projects/sky', title: 'Sky' },
      { $path: 'spaces/a/projects/plan', title: 'Plan', $status: 'private' },
    ],
    'spaces/a/projects/sky/publications': [
      { $path: 'spaces/a/projects/sky/publications/rain', title: 'Rain' },
    ],
  }
  vi.spyOn(api, 'getFolders').mockImplementation(async ({ path }) => lists[path] as FolderRecord[])

  const outline = await show(AllContent)
  // Three levels deep are the publications, below space and project.
  expect(outline.findAll('li li li').map((item) => item.text())).toEqual(['Rain'])
  expect(outline.findAll('a').map((link) => link.text())).toEqual(['Atelier', 'Sky', 'Rain'])
})

test('only dark grounds get light letters', () => {
  // The limit of luminance is 0.179: `#c62828` comes to about 0.14 and is dark, `#52c5b9` to about
  // 0.45 and is not. What is no hex colour counts as not dark.
  const grounds = ['#000', '#1b2a59', '#c62828', '#52c5b9', '#ffffff', '', 'transparent']
  expect(grounds.filter(isDark)).toEqual(['#000', '#1b2a59', '#c62828'])
})
