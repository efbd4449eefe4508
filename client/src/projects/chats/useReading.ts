/*
 * Notes a topic's file count as read on opening, then after a pause when files arrive or the
 * window's visibility changes.
 */
import { onScopeDispose, watch } from 'vue'
import type { FolderRecord } from '#common/records.ts'
import { updateAuthorLastReadMessage } from './read-index.ts'

const PAUSE = 2000

/** While a topic is open in a visible window, its messages count as read. */
export function useReading(chat: () => FolderRecord) {
  let timer: ReturnType<typeof setTimeout> | undefined

  function note() {
    timer = undefined
    if (document.hidden) return
    const { $path, $files_count = 0 } = chat()
    void updateAuthorLastReadMessage({ chat_path: $path, chat_read_index: $files_count })
  }
  // A running timer is kept, so a burst of changes leads to one note.
  const noteSoon = () => (timer ??= setTimeout(note, PAUSE))

  note()
  watch(() => chat().$files_count, noteSoon)
  document.addEventListener('visibilitychange', noteSoon)
  // A note still waiting is made at once on leaving.
  onScopeDispose(() => {
    document.removeEventListener('visibilitychange', noteSoon)
    if (timer === undefined) return
    clearTimeout(timer)
    note()
  })
}
