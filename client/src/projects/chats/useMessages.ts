import { computed, ref } from 'vue'
import type { FileRecord, FolderRecord } from '#common/records.ts'

/** A page with thousands of messages would take seconds: this many are drawn, then as many more in a direction. */
const PORTION = 50

/** The messages of a topic, of which a stretch is drawn: around the first unread one, or else the last ones. */
export function useMessages(chat: () => FolderRecord, unread: number) {
  const messages = computed(() =>
    (chat().$files ?? [])
      .filter(({ $content }) => $content !== undefined)
      .sort((a, b) => dateOf(a).localeCompare(dateOf(b))),
  )

  /** Counts speak of files; the separator stands before a message. */
  const read = [...(chat().$files ?? [])]
    .sort((a, b) => dateOf(a).localeCompare(dateOf(b)))
    .slice(0, Math.max(0, (chat().$files_count ?? 0) - unread))
  const first_unread = unread ? read.filter(({ $content }) => $content !== undefined).length : undefined

  const from = ref(Math.max(0, (first_unread ?? messages.value.length) - (unread ? PORTION / 2 : PORTION)))
  /** Nothing while the newest are drawn, as they come. */
  const to = ref(messages.value.length - from.value > PORTION ? from.value + PORTION : undefined)

  const drawn = computed(() => messages.value.slice(from.value, to.value))
  const has_older = computed(() => from.value > 0)
  const has_newer = computed(() => to.value !== undefined && to.value < messages.value.length)

  function drawOlder() {
    from.value = Math.max(0, from.value - PORTION)
  }
  function drawNewer() {
    const next = (to.value ?? 0) + PORTION
    to.value = next < messages.value.length ? next : undefined
  }
  function drawLast() {
    if (to.value === undefined) return
    to.value = undefined
    from.value = Math.max(0, messages.value.length - PORTION)
  }

  return { messages, drawn, from, first_unread, has_older, has_newer, drawOlder, drawNewer, drawLast }
}

export const dateOf = ({ $date_uploaded }: FileRecord) => String($date_uploaded ?? '')
