import { inTurn } from '#common/in-turn.ts'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { connected_as } from '@/core/rights.ts'
import { changeMeta } from '@/kit/saving/change-meta.ts'

type Indexes = Record<ContentPath, number>

/** Two windows that read at the same moment may have made two files: what either knows counts. */
const ownFiles = () =>
  (connected_as.value?.$files ?? []).filter(({ $path }) => $path.includes('chat-read-index'))
const indexIn = (file: FileRecord, path: ContentPath) => (file.chat_read_indexes as Indexes)?.[path] ?? 0

/** How many of a chat's messages the person has read, as a file of their account tells. */
export const getIndexFromChatPath = (path: ContentPath): number =>
  Math.max(0, ...ownFiles().map((file) => indexIn(file, path)))

/** Notes down that the person has seen this many messages; never fewer than before. Nobody hears of a failure. */
export function updateAuthorLastReadMessage({
  chat_path,
  chat_read_index,
}: {
  chat_path: ContentPath
  chat_read_index: number
}): Promise<void> {
  return inTurn('chat read index', async () => {
    const person = connected_as.value?.$path
    if (!person || chat_read_index <= getIndexFromChatPath(chat_path)) return
    const file = ownFiles()[0]
    try {
      if (file) await raise(file, chat_path, chat_read_index)
      else await create(person, { [chat_path]: chat_read_index })
    } catch (error) {
      console.warn('what was read could not be noted down', error)
    }
  })
}

const create = (path: ContentPath, chat_read_indexes: Indexes) =>
  api.uploadFile({
    path,
    additional_meta: { chat_read_indexes, requested_slug: 'chat-read-index' },
  })

const raise = ({ $path, chat_read_indexes }: FileRecord, chat_path: ContentPath, index: number) =>
  changeMeta({
    path: $path,
    known: { chat_read_indexes },
    change(stored) {
      const indexes = (stored.chat_read_indexes ?? {}) as Indexes
      if ((indexes[chat_path] ?? 0) >= index) return undefined
      return { chat_read_indexes: { ...indexes, [chat_path]: index } }
    },
  })
