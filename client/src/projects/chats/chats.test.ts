/*
 * Checks which stretch of a topic useMessages draws, how it moves when messages arrive, and that
 * the day headings of ChatMessages follow the shared clock in root.
 */
import { expect, test } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import type { FolderRecord } from '#common/records.ts'
import { root } from '@/core/root.ts'
import { show } from '@/kit/test-page.ts'
import ChatMessages from './ChatMessages.vue'
import { useMessages } from './useMessages.ts'

/**
 * Files come a minute apart, each message holding its own place as text; the first ones, as many
 * as others says, have no $content and so are no messages.
 */
const topic = (count: number, others = 0) =>
  ({
    $path: 'chats/a',
    $files_count: count + others,
    $files: Array.from({ length: count + others }, (_, place) => ({
      $path: `chats/a/${place}`,
      $date_uploaded: new Date(place * 60_000).toISOString(),
      $content: place < others ? undefined : `${place}`,
    })),
  }) as FolderRecord

// With 1000 of 5000 unread, the first unread is 4000; 25 before it are drawn too, so the stretch
// runs from 3975 up to 4025.
test.each([
  ['nothing unread shows the last', 5000, 0, [4950, 5000]],
  ['everything unread begins at the start', 5000, 5000, [0, 50]],
  ['the first unread has words before and after it', 5000, 1000, [3975, 4025]],
  ['a short talk is there as a whole', 30, 10, [0, 30]],
])('%s', (_what, count, unread, [from, to]) => {
  const { drawn } = useMessages(() => topic(count), unread)
  expect([drawn.value[0]!.$content, drawn.value.length]).toEqual([`${from}`, to! - from!])
})

test('new messages follow whoever reads the end, and stay away from who reads further up', async () => {
  const chat = shallowRef(topic(200))
  const at_end = useMessages(() => chat.value, 0)
  const further_up = useMessages(() => chat.value, 150)
  chat.value = topic(201)
  await nextTick()
  // The second reader's first unread is 200 - 150 = 50, so 25 to 74 are drawn and the new message
  // changes nothing.
  expect([at_end.drawn.value.at(-1)!.$content, further_up.drawn.value.at(-1)!.$content]).toEqual([
    '200',
    '74',
  ])
  further_up.drawLast()
  expect(further_up.drawn.value.at(-1)!.$content).toBe('200')
})

test('the separator counts files that are no messages as read', () => {
  // Of 12 files 8 are read; 2 of those are no messages, which leaves 6.
  expect(useMessages(() => topic(10, 2), 4).first_unread).toBe(6)
})

test('what was said today is of yesterday on a page that stays open over night', async () => {
  const moment = new Date(2026, 11, 31, 23, 59)
  const chat = { ...topic(1), $files: [{ ...topic(1).$files![0]!, $date_uploaded: moment.toISOString() }] }
  root.current_time = +moment
  const view = await show(ChatMessages, { chat, posted: 0 })
  const day = () => view.find('h4').text()
  expect(day()).toMatch(/today/i)
  // Two minutes later it is 1 January 2027.
  root.current_time += 120_000
  await nextTick()
  expect(day()).toContain('2026')
})
