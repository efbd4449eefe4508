import { computed } from 'vue'
import { lastSegment } from '#common/paths.ts'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { useLiveFolder } from '@/core/folders/live-folders.ts'
import { getFirstThumbURLForMedia, makeMediaFilePath } from '@/core/medias/media-urls.ts'
import { useStepSave } from '@/kit/saving/useStepSave.ts'
import { readList, writeList, type Entry } from './images-list.ts'
import { queueOf } from './picture-queue.ts'

export interface Picture extends Entry {
  /** Absent while the picture is on its way. */
  file?: FileRecord
  /** The picture itself, until the server has it. */
  blob?: Blob
}

/** Where a picture is read from, in one of the sizes that animations have. */
export const sourceOf = ({ file, blob }: Picture, resolution: 240 | 1600): string | Blob =>
  blob ?? (getFirstThumbURLForMedia({ file, resolution }) || makeMediaFilePath(file!))

/** The pictures of an animation in their order, those on their way last; and the one way to change them. */
export function useAnimation(path: () => ContentPath) {
  const { folder, failure, is_loading } = useLiveFolder(path)
  const { value: entries, change } = useStepSave<readonly Entry[]>({
    path,
    stored: () => ({ images_list: folder.value?.images_list }),
    read: readList,
    write: writeList,
  })
  const queue = computed(() => queueOf(path()))

  const files = computed(
    () => new Map(folder.value?.$files?.map((file): [string, FileRecord] => [lastSegment(file.$path), file])),
  )
  /** The list may tell of a picture before the server answers whoever sent it. */
  const waiting = computed(() => {
    const { waiting, unlisted } = queue.value
    return entries.value.some(({ m }) => m === unlisted) ? waiting.slice(1) : waiting
  })
  const pictures = computed((): Picture[] => [
    // A picture whose file isn't there may still come: it stays in the list.
    ...entries.value.flatMap((entry) => {
      const file = files.value.get(entry.m)
      return file ? [{ ...entry, file }] : []
    }),
    ...waiting.value.map(({ file }) => ({ m: file.name, d: 1, blob: file })),
  ])

  return {
    pictures,
    queue,
    change,
    failure: computed(() => (queue.value.is_new ? undefined : failure.value)),
    is_loading,
  }
}
