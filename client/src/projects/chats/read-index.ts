import type { ContentPath } from '#common/records.ts'
import { connected_as } from '@/core/rights.ts'

/** How many of a chat's messages the person has read, as a file of their account tells. */
export function getIndexFromChatPath(path: ContentPath): number {
  const file = connected_as.value?.$files?.find(({ $path }) => $path.includes('chat-read-index'))
  return file?.chat_read_indexes?.[path] ?? 0
}
