/*
 * Derives one number from the live chats, the rights of whoever is logged in and their read
 * indexes, and follows changes in any of them.
 */
import { computed } from 'vue'
import { useLiveFolders } from '@/core/folders/live-folders.ts'
import { canLoggedinSeeFolder, connected_as } from '@/core/rights.ts'
import { root } from '@/core/root.ts'
import { getIndexFromChatPath } from '@/projects/chats/read-index.ts'

/** How many messages the person has not read, in the chats that they did read before. */
export function useUnreadChats() {
  const { folders: chats } = useLiveFolders(() =>
    connected_as.value && root.app_infos.instance_meta.enable_chats ? 'chats' : undefined,
  )

  const chats_total_unread = computed(() =>
    (chats.value ?? [])
      .filter((folder) => canLoggedinSeeFolder({ folder }))
      .map(({ $path, $files_count = 0 }) => {
        const index = getIndexFromChatPath($path)
        // No index, or 0, means a chat never read, which adds nothing. An index of 8 with 5 files
        // left gives 0 and not -3.
        return index ? Math.max(0, $files_count - index) : 0
      })
      .reduce((sum, unread) => sum + unread, 0),
  )

  return { chats_total_unread }
}
