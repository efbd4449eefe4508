/*
 * Tests the two composables of the bar inside a bare component, as they need a component's setup
 * and mounting. Folding is driven by made-up scroll positions, the count of unread messages by
 * chats and read indexes put into the store.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { app_infos } from '@/core/page/app-infos.ts'
import { useFolding } from './useFolding.ts'
import { useUnreadChats } from './useUnreadChats.ts'

const mounted = <T>(use: () => T) => {
  let result!: T
  mount({ setup: () => void (result = use()), render: () => null })
  return result
}

afterEach(() => vi.restoreAllMocks())

it('folds on the way down, and comes back after a determined scroll up, but not where the page gets shorter', () => {
  const { is_folded } = mounted(useFolding)
  const height = vi.spyOn(document.documentElement, 'scrollHeight', 'get').mockReturnValue(5000)
  const folded = [40, 60, 30, 8, 200, 170, 140, 900, 300, 240].map((top) => {
    // For this one event the page ends exactly at the bottom of the window, as if it had become
    // shorter.
    if (top === 300) height.mockReturnValueOnce(window.innerHeight + top)
    vi.spyOn(window, 'scrollY', 'get').mockReturnValue(top)
    window.dispatchEvent(new Event('scroll'))
    return is_folded.value
  })
  // Going up from 60 by 30 and then 22 makes 52, more than the 50 needed, so the bar is back at 8.
  // The jump from 900 to 300 is ignored as the end of the page, and the 60 up to 240 are enough on
  // their own.
  expect(folded).toEqual([false, true, true, false, true, true, false, true, true, false])
})

it('counts the new messages of the chats that the person reads', async () => {
  app_infos.instance_meta.enable_chats = true
  const chat = (name: string, $files_count: number, more = {}) => ({
    $path: `chats/${name}`,
    $files_count,
    ...more,
  })
  const chats = [chat('a', 12), chat('b', 5), chat('c', 7), chat('d', 9, { $status: 'private', $admins: [] })]
  const read = { 'chats/a': 9, 'chats/b': 5, 'chats/c': 0, 'chats/d': 1 }
  api.tokenpath.token_path = 'authors/ana'
  api.store['authors/ana'] = {
    $path: 'authors/ana',
    $files: [{ $path: 'authors/ana/chat-read-index-1.meta.txt', chat_read_indexes: read }],
  }
  vi.spyOn(api, 'getFolders').mockResolvedValue(chats)
  const { chats_total_unread } = mounted(useUnreadChats)
  // Only a counts, with 12 - 9 = 3: b is read to its end, c was never read, and d is private with
  // no administrators.
  await expect.poll(() => chats_total_unread.value).toBe(3)
})
