import type { Fields, FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { withProcessing } from './media-meta.ts'

/**
 * Leaves one item of two: by default the new file's, else the original's, which then shows the new file and keeps
 * everything that was said about it. The other goes to the bin with the original file. When that fails, both items
 * stay as they were.
 */
export async function replaceOriginalWithNewFile({
  original_media,
  new_file,
  processing_label,
  keep_original_path = false,
}: {
  original_media: FileRecord
  new_file: Pick<FileRecord, '$path' | '$media_filename' | '$type'>
  processing_label: string
  keep_original_path?: boolean
}): Promise<void> {
  // The store's records change with the requests.
  const { $path, $media_filename, $type, $processing } = original_media
  const file_now = { $media_filename: new_file.$media_filename, $type: new_file.$type }
  const dropped = keep_original_path ? new_file.$path : $path

  try {
    // The original can't be made again: it has a second item before its own shows the new file.
    if (keep_original_path) await change(dropped, { $media_filename })
    await change($path, {
      ...(keep_original_path && file_now),
      $processing: withProcessing($processing, processing_label),
    })
    await api.deleteItem({ path: dropped })
  } catch (error) {
    await change($path, { $media_filename, $type, $processing: $processing ?? null }).catch(() => {})
    if (keep_original_path) await change(dropped, file_now).catch(() => {})
    throw error
  }
}

const change = (path: string, new_meta: Fields) => api.updateMeta({ path, new_meta })
