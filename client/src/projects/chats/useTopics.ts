import { computed } from 'vue'
import type { FolderRecord } from '#common/records.ts'
import { useLiveFolders } from '@/core/folders/live-folders.ts'
import { canLoggedinSeeFolder } from '@/core/rights.ts'

/** The topics that the person may see, the one that changed last first. */
export function useTopics(isWanted: (topic: FolderRecord) => boolean = () => true) {
  const { folders, is_loading } = useLiveFolders('chats')
  const topics = computed(() =>
    (folders.value ?? [])
      .filter((folder) => canLoggedinSeeFolder({ folder }) && isWanted(folder))
      .sort((a, b) => String(b.$date_modified).localeCompare(String(a.$date_modified))),
  )
  return { topics, is_loading }
}
