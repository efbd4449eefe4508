import { computed, onBeforeUnmount, shallowRef } from 'vue'
import type { FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { canLoggedinSeeFolder, connected_as } from '@/core/rights.ts'
import { root } from '@/core/root.ts'
import { getIndexFromChatPath } from '@/projects/chats/read-index.ts'

/** How many messages the person has not read, in the chats that they did read before. */
export function useUnreadChats() {
  const chats = shallowRef<FolderRecord[]>([])

  const chats_total_unread = computed(() =>
    chats.value
      .filter((folder) => canLoggedinSeeFolder({ folder }))
      .map(({ $path, $files_count = 0 }) => {
        const index = getIndexFromChatPath($path)
        return index ? Math.max(0, $files_count - index) : 0
      })
      .reduce((sum, unread) => sum + unread, 0),
  )

  if (connected_as.value && root.app_infos.instance_meta.enable_chats) {
    const room = { room: 'chats' }
    onBeforeUnmount(() => api.leave(room))
    api
      .join(room)
      .then(() => api.getFolders({ path: 'chats' }))
      .then((list) => (chats.value = list))
      .catch(() => console.warn('the chats are not known'))
  }

  return { chats_total_unread }
}
